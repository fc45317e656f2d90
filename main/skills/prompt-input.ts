import type { AiTaskHandler, PromptInput } from '@shared/ai/handler'
import { FULL_REVIEW_SKILL_TASKS, isRangeReviewCacheTask } from '@shared/ai/task-kinds'
import type { KnowledgeContext } from '@shared/ai/types'
import { formatRetrievedKnowledge } from '@shared/knowledge/knowledge-block'
import {
  buildCapabilityPreamble,
  resolveCapabilities,
  shouldDisableBeatPoolKnowledge,
} from '@shared/skills/capabilities'
import { formatMountedSkills } from '@shared/skills/mounted-block'
import type { PickedSkill, SkillTask } from '@shared/skills/types'
import { isOneOf } from '@shared/values'

// The evidence rules and the scoring contract stand in the later half of these files, past the usual excerpt.
const REVIEW_REFERENCE_LIMITS = {
  'references/review-standards.md': 8000,
  'references/episode-quality-gate.md': 4000,
  'references/dialogue-rules.md': 8000,
}

// One name for all specialties of a range review keeps their prompt prefix equal, and so in the provider's cache.
const RANGE_REVIEW_IDENTITY = 'short-drama-review-range-specialty'

export function buildPromptInput(
  request: SkillTask,
  skills: PickedSkill[],
  knowledgeContext: KnowledgeContext | undefined,
  handler: Pick<AiTaskHandler, 'defaultCapabilities'>,
): PromptInput {
  const { task, context } = request
  const capabilities = resolveCapabilities(context, handler.defaultCapabilities)
  const referenceCharLimits = isOneOf(task, FULL_REVIEW_SKILL_TASKS) ? REVIEW_REFERENCE_LIMITS : undefined
  return {
    context,
    skills,
    knowledgeContext,
    capabilityPreamble: buildCapabilityPreamble(
      capabilities,
      isRangeReviewCacheTask(task) ? RANGE_REVIEW_IDENTITY : task,
    ),
    skillsBlock: formatMountedSkills(skills, { referenceCharLimits }),
    knowledgeBlock: formatRetrievedKnowledge(knowledgeContext?.usedKnowledge ?? [], {
      disableBeatPool: shouldDisableBeatPoolKnowledge(request),
    }),
  }
}
