import type { AiTaskContext } from '@shared/ai/types'
import { normalizeStoryboardOptions } from '@shared/storyboard/options'
import {
  isStoryboardSegmentRepairTask,
  resolveStoryboardFocusedPhase,
  SCRIPT_SPLIT_TASK,
} from '@shared/storyboard/split-profiles'
import type { StoryboardOptions } from '@shared/storyboard/types'

export type SplitContext = AiTaskContext<typeof SCRIPT_SPLIT_TASK>

/** "document" stands for every call that delivers a document, or a stretch of one, in the skill's own order. */
export type SplitStep = 'document' | 'plan' | 'batch' | 'repair'

export function resolveSplitStep(context: SplitContext): SplitStep {
  const request = { task: SCRIPT_SPLIT_TASK, context }
  return isStoryboardSegmentRepairTask(request) ? 'repair' : (resolveStoryboardFocusedPhase(request) ?? 'document')
}

/** Only an automatic storyboard has options. Throws a message for the user at the first that is not allowed. */
export function readSplitOptions(context: SplitContext): StoryboardOptions | undefined {
  const isStoryboard = context.scriptSplitStoryboardSourceMode === 'screenplay' || context.scriptSplitStoryboardDuration
  return isStoryboard ? normalizeStoryboardOptions(context) : undefined
}
