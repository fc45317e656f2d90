import { NOVEL_WORKFLOW_STAGE_IDS } from '@shared/outline/types'
import { SKILL_CATEGORIES, SKILL_SCOPES } from '@shared/skills/types'
import { choice, dropUndefined, idText, numberInRange, recordList, trimmedText } from '@shared/values'
import { type ChapterAssistantTemplate, type ProjectSkill, SKILL_COMPATIBILITIES } from './types'

export function normalizeProjectSkills(value: unknown): ProjectSkill[] {
  return recordList(value).map((skill) =>
    dropUndefined<ProjectSkill>({
      ...skill,
      id: idText(skill.id),
      name: trimmedText(skill.name) || '未命名 Skill',
      version: trimmedText(skill.version),
      path: trimmedText(skill.path),
      scope: choice(skill.scope, SKILL_SCOPES, 'project'),
      description: trimmedText(skill.description),
      category: choice(skill.category, SKILL_CATEGORIES, 'writing'),
      compatibility: choice(skill.compatibility, SKILL_COMPATIBILITIES, 'partial'),
      compatibilityNote: trimmedText(skill.compatibilityNote),
      source: '',
      referencesCount: numberInRange(skill.referencesCount, 0) ?? 0,
      enabled: Boolean(skill.enabled),
      required: Boolean(skill.required),
      stageIds: [...(Array.isArray(skill.stageIds) ? skill.stageIds : NOVEL_WORKFLOW_STAGE_IDS)],
      cloudVersion: trimmedText(skill.cloudVersion) || undefined,
      cloudChannel: choice(skill.cloudChannel, ['canary', 'stable'], undefined),
      cloudError: trimmedText(skill.cloudError) || undefined,
    }),
  )
}

export function normalizeChapterAssistantTemplates(value: unknown): ChapterAssistantTemplate[] {
  return recordList(value).map((template) => ({
    ...template,
    id: idText(template.id),
    label: trimmedText(template.label) || '未命名模板',
    prompt: trimmedText(template.prompt),
    requiresSelection: Boolean(template.requiresSelection),
  }))
}
