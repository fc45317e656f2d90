// Which skills a request asks for by name.
import { asRecord, scalarTextList } from '@shared/values'
import type { SkillExecutionPolicy, SkillTask } from './types'

const cleanIds = (value: unknown) => [...new Set(scalarTextList(value))]

export function normalizeSkillExecutionPolicy(value: unknown): SkillExecutionPolicy {
  const { mode, allowedSkillIds, requiredSkillIds } = asRecord(value)
  if (!value || mode === 'disabled') return { mode: 'disabled' }
  if (mode !== 'auto') return { mode: 'required', requiredSkillIds: cleanIds(requiredSkillIds) }
  return Array.isArray(allowedSkillIds) ? { mode, allowedSkillIds: cleanIds(allowedSkillIds) } : { mode }
}

/** These are checked before and after the run. */
export function requiredSkillIds(request: SkillTask): string[] {
  const policy = normalizeSkillExecutionPolicy(request.skillExecutionPolicy)
  return policy.mode === 'required' ? policy.requiredSkillIds : []
}

/** These are mounted whatever the project's list says. */
export function forcedSkillIds(request: SkillTask): Set<string> {
  return new Set([...scalarTextList(request.context.forcedSkillIds), ...requiredSkillIds(request)])
}
