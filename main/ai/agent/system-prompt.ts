/*
 * Puts together the system prompt of an agent run from the task's own system text, its required
 * skills, the transport block for the current stage and the host's rules. The plan decides which
 * rules stand, and each is written as a condition followed by its text, so that a failed condition
 * simply drops out in the join. A focused batch has its parts arranged by the storyboard's
 * composer, while other runs get them in a fixed order. Besides returning the text, the build may
 * record on the run which references were loaded.
 */
import type { SkillsPort } from '@main/ports/skills'
import { CONVERSATION_TASKS, ONE_SHOT_AGENT_TASKS } from '@shared/ai/task-kinds'
import { composeFocusedStoryboardSystemPrompt } from '@shared/storyboard/focused-prompt'
import { storyboardContextKnowledge } from '@shared/storyboard/routing/context-knowledge'
import { isOneOf } from '@shared/values'
import type { PreparedTask, TaskRun } from '../runner/task-run'
import type { AgentPlan } from './agent-plan'
import { DOCUMENTS_IN_TEXT_RULES, DOCUMENTS_WITHOUT_TOOLS_RULES } from './documents-in-text'
import {
  buildAgentBehaviorRules,
  buildChapterToolsBlock,
  buildContextModulesBlock,
  buildDraftRules,
  buildSoftCheckDeliveryBlock,
  CONVERSATION_WITHOUT_TOOLS,
  GLOBAL_ASSISTANT_RULES,
  SAVE_DOCUMENTS_RULES,
  SETTING_PROPOSAL_RULES,
  TOOL_BOUNDARY_BLOCK,
} from './prompt-blocks'
import { buildScriptSplitStageTransportBlock, isFocusedBatch } from './stage-transport'
import type { ToolGroupId } from './tool-groups'

/**
 * Drops false, undefined and empty strings alike, so ['a', false, '', 'b'] becomes two lines with
 * no gap between them.
 */
const joinBlocks = (blocks: (string | false | undefined)[]) => blocks.filter(Boolean).join('\n')

/** A block that speaks of tools stands only when those tools are offered. */
async function buildHostRules(skills: SkillsPort, run: TaskRun, prepared: PreparedTask, plan: AgentPlan) {
  const { request, projectId } = run
  const { isDraft, isScriptSplit, isShortDrama, softCheckPhase, preloadsSkills } = plan
  const offers = (id: ToolGroupId) => plan.toolGroups.some((group) => group.id === id)
  const requiredSkillIds = new Set(plan.requiredSkillIds)
  // The index lists only these, because required skills are announced by their own rules or laid
  // in whole.
  const optionalSkillIds = prepared.skills.map(({ id }) => id).filter((id) => !requiredSkillIds.has(id))
  const hintsAtSkills = !preloadsSkills && !isScriptSplit && requiredSkillIds.size === 0

  // The order of this list is the order in the prompt.
  return joinBlocks([
    isDraft && skills.buildDraftSkillPreloadBlock(prepared.skills, { requiredSkillIds }).block,
    !isDraft && offers('chapter') && buildChapterToolsBlock(isShortDrama, run.chapterId !== ''),
    !isScriptSplit && buildContextModulesBlock(request.context.enabledContextModules),
    !preloadsSkills && skills.buildSkillIndex(projectId, optionalSkillIds),
    !isScriptSplit && buildAgentBehaviorRules(),
    !plan.isStreamed && offers('knowledge') && SAVE_DOCUMENTS_RULES,
    isOneOf(request.task, ONE_SHOT_AGENT_TASKS) &&
      (offers('knowledge') ? DOCUMENTS_WITHOUT_TOOLS_RULES : DOCUMENTS_IN_TEXT_RULES),
    request.task === 'global-assistant' && GLOBAL_ASSISTANT_RULES,
    !preloadsSkills && skills.buildRequiredSkillRules(request),
    offers('setting-proposal') && SETTING_PROPOSAL_RULES,
    isOneOf(request.task, CONVERSATION_TASKS) && plan.toolGroups.length === 0 && CONVERSATION_WITHOUT_TOOLS,
    isDraft && buildDraftRules(isShortDrama),
    // The task goes on as well without the hint.
    hintsAtSkills && (await skills.buildSkillUsageHint(projectId).catch(() => '')),
    softCheckPhase && buildSoftCheckDeliveryBlock(softCheckPhase),
  ])
}

export async function buildAgentSystemPrompt(
  skills: SkillsPort,
  run: TaskRun,
  prepared: PreparedTask,
  plan: AgentPlan,
): Promise<string> {
  const { request, projectId } = run
  const { system } = prepared.prompt
  // A draft is left out here because buildHostRules already lays in its skills through the preload
  // block; otherwise they could stand in the prompt twice.
  const laysInRequiredSkills = plan.preloadsSkills && !plan.isDraft && plan.requiredSkillIds.length > 0
  const requiredSkills = laysInRequiredSkills
    ? await skills.buildRequiredSkillAuthorityBlock(request, projectId, (diagnostic) => {
        // Assigns rather than appends: a further diagnostic would replace the references of the
        // one before.
        run.loadedReferences = storyboardContextKnowledge([diagnostic])
      })
    : ''
  const transport = buildScriptSplitStageTransportBlock(request)
  const hostRules = await buildHostRules(skills, run, prepared, plan)

  const composed = isFocusedBatch(request)
    ? composeFocusedStoryboardSystemPrompt(system, hostRules, requiredSkills, transport)
    : joinBlocks([system, requiredSkills, transport, hostRules])
  // Added after either way of composing, so the tool boundary stays the last word of the prompt.
  return joinBlocks([composed, plan.isScriptSplit && plan.preloadsSkills && TOOL_BOUNDARY_BLOCK])
}
