import type { DocumentCollector } from '@main/ports/knowledge'
import { CONVERSATION_TASKS, isScriptSplitTask } from '@shared/ai/task-kinds'
import type { AgentTool, AgentToolCall, TaskStreamHandlers } from '@shared/ai/tools'
import type { AiTaskPayload, RetrievedKnowledgeItem } from '@shared/ai/types'
import type { GlobalAssistantProposal } from '@shared/assistant/types'
import { isOneOf } from '@shared/values'

/** In the order in which the model is offered them. */
const TOOL_GROUP_IDS = ['skills', 'knowledge', 'chapter', 'project-data', 'setting-proposal'] as const
export type ToolGroupId = (typeof TOOL_GROUP_IDS)[number]

/** What the tools of one run work on, and where they leave what they produce. */
export interface AgentToolScope extends Pick<TaskStreamHandlers, 'onEditProposed' | 'onEditApplied' | 'approveScript'> {
  request: AiTaskPayload
  projectId: string
  /** Empty when the task names no chapter. */
  chapterId: string
  projectKind: 'novel' | 'short-drama'
  defaultSourceLabel: string
  collectDocument: DocumentCollector['collectDocument']
  /** Filled by the proposal tools. */
  settingProposal: Partial<GlobalAssistantProposal>
}

export interface AgentToolGroup {
  id: ToolGroupId
  createTools(scope: AgentToolScope): AgentTool[]
  /** Adds to the run's record what the model read through these tools. */
  extendUsedKnowledge?(used: RetrievedKnowledgeItem[], toolCalls: AgentToolCall[]): RetrievedKnowledgeItem[]
}

function wantedGroups({ task }: AiTaskPayload, hasRequiredSkills: boolean, isStreamed: boolean): ToolGroupId[] {
  if (isScriptSplitTask(task)) return ['skills']
  // Without a stream there is nobody to review an edit or a proposal.
  if (!isStreamed) return ['skills', 'knowledge']
  if (hasRequiredSkills) return ['skills', 'project-data']
  return TOOL_GROUP_IDS.filter((id) => task === 'global-assistant' || id !== 'setting-proposal')
}

export function selectToolGroups(
  groups: readonly AgentToolGroup[],
  request: AiTaskPayload,
  { hasRequiredSkills, isStreamed }: { hasRequiredSkills: boolean; isStreamed: boolean },
): AgentToolGroup[] {
  return wantedGroups(request, hasRequiredSkills, isStreamed).flatMap((id) => groups.filter((group) => group.id === id))
}

export function createAgentTools(groups: AgentToolGroup[], scope: AgentToolScope, hasRequiredSkills: boolean) {
  const runsScripts = scope.approveScript !== undefined && !hasRequiredSkills
  const withheld: string[] = []
  if (!runsScripts) withheld.push('skill_run_script')
  // Nobody else takes an edit: a draft that the model handed over like this would be lost.
  if (!isOneOf(scope.request.task, CONVERSATION_TASKS)) withheld.push('edit_chapter')
  return groups
    .flatMap((group) => group.createTools(scope))
    .filter(({ definition }) => !withheld.includes(definition.name))
}
