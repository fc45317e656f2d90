// What the tool calls of an agent run say about its skills.
import type { AgentToolCall } from '@shared/ai/tools'
import { asRecord, scalarText } from '@shared/values'

export const calledSkillId = (call: AgentToolCall): string => scalarText(asRecord(call.args).skill_id)
export const isSkillLoad = (call: AgentToolCall): boolean => call.tool === 'skill_load'
export const isSuccessfulSkillLoad = (call: AgentToolCall): boolean => isSkillLoad(call) && call.status === 'ok'

function idsAmong(allIds: string[], preloadedIds: string[], calls: AgentToolCall[]): string[] {
  const found = new Set([...preloadedIds, ...calls.map(calledSkillId)])
  return [...new Set(allIds)].filter((id) => found.has(id))
}

/** The skills that were in the prompt or that the model reached for, with success or not. */
export function collectActuallyUsedSkillIds(allIds: string[], preloadedIds: string[], calls: AgentToolCall[] = []) {
  const skillCalls = calls.filter((call) => call.tool.startsWith('skill_'))
  return idsAmong(allIds, preloadedIds, skillCalls)
}

/** The skills whose text the model has really seen. */
export function collectSkillKnowledgeIds(allIds: string[], preloadedIds: string[], calls: AgentToolCall[] = []) {
  return idsAmong(allIds, preloadedIds, calls.filter(isSuccessfulSkillLoad))
}
