import type { AiTaskHandler } from '@shared/ai/handler'
import { isOmitted } from '@shared/ai/left-out'
import { withPlainLabels } from '@shared/markdown/lines'
import { inStoryboardForm } from '@shared/storyboard/heading-forms'
import { resolveStoryboardSoftCheckPhase } from '@shared/storyboard/soft-check-report'
import { SCRIPT_SPLIT_TASK } from '@shared/storyboard/split-profiles'
import { withoutSplitBlockTags } from '@shared/storyboard/split-prompt'
import { DOCUMENT_REPLY } from '../../text-reply'
import { assertStoryboardDelivery, withSelfCheck } from './delivery'
import { buildSplitPrompt } from './prompt'
import { readSplitOptions, resolveSplitStep } from './step'

/** Turns an episode into a production document under the one cloud skill that the author chose. */
export const scriptSplitHandler: AiTaskHandler<typeof SCRIPT_SPLIT_TASK> = {
  ...DOCUMENT_REPLY,
  name: SCRIPT_SPLIT_TASK,
  maxSkills: 1,
  defaultCapabilities: ['project-skills'],
  buildPrompt: buildSplitPrompt,
  finalizeWithInput(result, { context }) {
    const options = resolveStoryboardSoftCheckPhase(context) ? undefined : readSplitOptions(context)
    // Pages have a message of their own for an empty reply, and ask again.
    if (!options || !result.content) return result
    const step = resolveSplitStep(context)
    const reply = withoutSplitBlockTags(result.content).trim()
    const content = step === 'plan' ? withPlainLabels(reply) : inStoryboardForm(reply)
    assertStoryboardDelivery(content, options, step, context)
    const delivered = { ...result, content: withSelfCheck(content, options, step) }
    return content.split('\n').some(isOmitted) ? { ...delivered, truncated: true } : delivered
  },
}
