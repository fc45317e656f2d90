import type { AgentToolCall } from '@shared/ai/tools'
import type { SkillDefinition, SkillManifest } from '@shared/skills/types'

/** A built-in skill that is switched on and fits no task. */
export function aSkill(
  id: string,
  manifest: Partial<SkillManifest> = {},
  fields: Partial<SkillDefinition> = {},
): SkillDefinition {
  return {
    id,
    name: id,
    version: '',
    path: `skills/${id}`,
    scope: 'builtin',
    rootDir: `/skills/${id}`,
    description: '',
    source: '',
    manifest: {
      category: 'writing',
      tasks: [],
      stages: [],
      triggers: [],
      priority: 0,
      references: [],
      required: false,
      invocationMode: 'auto',
      ...manifest,
    },
    compatibility: 'native',
    compatibilityNote: '',
    enabled: true,
    referencesCount: 0,
    referenceFiles: [],
    linkedReferenceFiles: [],
    legacyReferenceFiles: [],
    content: '',
    ...fields,
  }
}

export function aSkillCall(
  skillId: string,
  status: AgentToolCall['status'] = 'ok',
  tool = 'skill_load',
): AgentToolCall {
  return { tool, args: { skill_id: skillId }, durationMs: 1, status }
}
