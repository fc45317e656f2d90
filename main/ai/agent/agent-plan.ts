import { isDraftTask, isScriptSplitTask } from '@shared/ai/task-kinds'
import type { AiTaskPayload } from '@shared/ai/types'
import { resolveStoryboardSoftCheckPhase } from '@shared/storyboard/soft-check-report'
import { SCRIPT_SPLIT_TASK } from '@shared/storyboard/split-profiles'
import type { StoryboardSoftCheckPhase } from '@shared/storyboard/types'
import { asList } from '@shared/values'
import { type AgentToolGroup, selectToolGroups } from './tool-groups'

/** What kind of agent run a request is. The prompt, the tools and the checks afterwards all follow from it. */
export interface AgentPlan {
  isStreamed: boolean
  isDraft: boolean
  isScriptSplit: boolean
  isShortDrama: boolean
  softCheckPhase?: StoryboardSoftCheckPhase
  /** The author chose images to go with a split. */
  takesImages: boolean
  requiredSkillIds: string[]
  /** The host lays the skills into the prompt; otherwise the model opens them with tools. */
  preloadsSkills: boolean
  toolGroups: AgentToolGroup[]
}

interface PlanInput {
  request: AiTaskPayload
  /** Whether the model's line takes tools. */
  takesTools: boolean
  isStreamed: boolean
  requiredSkillIds: string[]
  /** The skill's references follow from the task's options, so no tool could pick them. */
  hasSelectedReferences: boolean
  toolGroups: readonly AgentToolGroup[]
}

export function planAgentRun(input: PlanInput): AgentPlan {
  const { request, takesTools, isStreamed, requiredSkillIds, toolGroups } = input
  const { task, context } = request
  const isDraft = isDraftTask(task)
  const isScriptSplit = isScriptSplitTask(task)
  const softCheckPhase = task === SCRIPT_SPLIT_TASK ? resolveStoryboardSoftCheckPhase(context) : undefined
  const takesImages = task === SCRIPT_SPLIT_TASK && !softCheckPhase && asList(context.scriptSplitAssetKeys).length > 0
  // A split in stages would pay for loading its skill again in every stage.
  const isStaged = Boolean(softCheckPhase || context.scriptSplitExecutionProfile)
  const hostLoadsSkill = isScriptSplit && (isStaged || takesImages || input.hasSelectedReferences)
  const offered =
    takesTools && !hostLoadsSkill
      ? selectToolGroups(toolGroups, request, { isStreamed, hasRequiredSkills: requiredSkillIds.length > 0 })
      : []
  return {
    isStreamed,
    isDraft,
    isScriptSplit,
    isShortDrama: context.projectKind === 'short-drama',
    softCheckPhase,
    takesImages,
    requiredSkillIds,
    preloadsSkills: isDraft || !offered.some((group) => group.id === 'skills'),
    toolGroups: offered,
  }
}
