import { isDraftTask, isScriptSplitTask } from '@shared/ai/task-kinds'
import type { AiTaskPayload, AiTaskSettings } from '@shared/ai/types'
import { resolveStoryboardSoftCheckPhase } from '@shared/storyboard/soft-check-report'
import { type AgentToolGroup, selectToolGroups } from './tool-groups'

/** What kind of agent run a request is. The prompt, the tools and the checks afterwards all follow from it. */
export interface AgentPlan {
  isStreamed: boolean
  isDraft: boolean
  isScriptSplit: boolean
  isShortDrama: boolean
  softCheckPhase?: string
  requiredSkillIds: string[]
  /** The host lays the skills into the prompt; otherwise the model opens them with tools. */
  preloadsSkills: boolean
  toolGroups: AgentToolGroup[]
}

interface PlanInput {
  request: AiTaskPayload
  settings: AiTaskSettings
  isStreamed: boolean
  requiredSkillIds: string[]
  toolGroups: readonly AgentToolGroup[]
}

export function planAgentRun({ request, settings, isStreamed, requiredSkillIds, toolGroups }: PlanInput): AgentPlan {
  const { task, context } = request
  const isDraft = isDraftTask(task)
  const isScriptSplit = isScriptSplitTask(task)
  const softCheckPhase = task === 'short-drama-script-split' ? resolveStoryboardSoftCheckPhase(context) : undefined
  // A split in stages would pay for loading its skill again in every stage.
  const isStagedSplit = isScriptSplit && Boolean(softCheckPhase || context.scriptSplitExecutionProfile)
  const offersTools = !isStagedSplit && settings.writingRuntime?.supportsTools !== false
  const offered = offersTools
    ? selectToolGroups(toolGroups, request, { isStreamed, hasRequiredSkills: requiredSkillIds.length > 0 })
    : []
  return {
    isStreamed,
    isDraft,
    isScriptSplit,
    isShortDrama: context.projectKind === 'short-drama',
    softCheckPhase,
    requiredSkillIds,
    preloadsSkills: isDraft || !offered.some((group) => group.id === 'skills'),
    toolGroups: offered,
  }
}
