import type { AiRequest } from '@renderer/ai/client'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { CLOUD_PROVIDER } from '@shared/settings/cloud-lines'
import { extractNextSegmentContinuityHead, extractPreviousSegmentContinuityTail } from '@shared/storyboard/continuity'
import { resolveStoryboardSegmentRepairScope } from '@shared/storyboard/repair-scope'
import { extractStoryboardVideoBlock } from '@shared/storyboard/segment-blocks'
import type { ScriptSplitPhaseContext } from '@shared/storyboard/split-context'
import {
  SCRIPT_SPLIT_TASK,
  STORYBOARD_FOCUSED_EXECUTION_PROFILE,
  STORYBOARD_SEGMENT_REPAIR_PHASE,
} from '@shared/storyboard/split-profiles'
import type {
  StoryboardOptions,
  StoryboardSoftCheckIssue,
  StoryboardSoftCheckPhase,
} from '@shared/storyboard/types'
import type { StoryboardCheckStart } from './soft-check'

/** What a model is told of the segment that it writes anew, and of its two neighbours. */
function segmentRepairContext(
  text: string,
  issues: StoryboardSoftCheckIssue[],
  userInstruction: string,
  { storyboardSegmentPlans }: ChapterParallelDocument,
  options: StoryboardOptions,
  videoNumber: number,
): ScriptSplitPhaseContext {
  const blockOf = (video: number) => extractStoryboardVideoBlock(text, video)?.block ?? ''
  const target = blockOf(videoNumber)
  return {
    scriptSplitPhase: STORYBOARD_SEGMENT_REPAIR_PHASE,
    scriptSplitExecutionProfile: STORYBOARD_FOCUSED_EXECUTION_PROFILE,
    scriptSplitSegmentRepairScope: resolveStoryboardSegmentRepairScope(
      options,
      target,
      issues,
      userInstruction,
      storyboardSegmentPlans,
      videoNumber,
    ),
    scriptSplitSegmentRepairTarget: {
      videoNumber,
      currentSegmentMarkdown: target,
      segmentIssues: issues,
      userInstruction,
    },
    scriptSplitFocusedPreviousTail: extractPreviousSegmentContinuityTail(blockOf(videoNumber - 1)),
    scriptSplitSegmentNextHead: extractNextSegmentContinuityHead(text, videoNumber),
  }
}

export function buildSoftCheckRequest(
  { context, modelKey, skill, issue, segmentVideo }: StoryboardCheckStart,
  document: ChapterParallelDocument,
  options: StoryboardOptions,
  runKey: string,
  phase: StoryboardSoftCheckPhase,
  text: string,
  issues: StoryboardSoftCheckIssue[],
  timeLimitMs: number,
): AiRequest<typeof SCRIPT_SPLIT_TASK> {
  const phaseContext: ScriptSplitPhaseContext =
    segmentVideo === undefined
      ? {
          scriptSplitPhase: `storyboard-soft-${phase}`,
          scriptSplitSoftCheckPhase: phase,
          ...(issue && { scriptSplitSoftCheckWindowed: true }),
        }
      : segmentRepairContext(text, issues, context.scriptSplitUserPrompt ?? '', document, options, segmentVideo)
  return {
    task: SCRIPT_SPLIT_TASK,
    clientKey: `storyboard-soft-check:${runKey}`,
    skillExecutionPolicy: { mode: 'required', requiredSkillIds: [skill.id] },
    settings: {
      provider: CLOUD_PROVIDER,
      model: modelKey,
      modelSelectionMode: 'manual',
      aiTimeoutSeconds: timeLimitMs / 1000,
    },
    context: {
      ...context,
      scriptSplitMode: 'skill-native',
      scriptSplitSoftCheckOutput: text,
      scriptSplitSoftCheckIssues: issues,
      scriptSplitSoftCheckTimeoutMs: timeLimitMs,
      ...phaseContext,
    },
    failureText: '后台软校验启动失败。',
  }
}
