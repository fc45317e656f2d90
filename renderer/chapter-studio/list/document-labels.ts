import type { ChapterParallelDocument } from '@shared/chapters/types'

const SKILL_LABELS = new Map([
  ['fine-storyboard-v1', '精细分镜'],
  ['industrial-shotlist-seedance-v1', '工业镜头表'],
])

export function parallelDocumentSkillLabel({ skillId, skillName, title }: ChapterParallelDocument): string {
  return skillName.trim() || SKILL_LABELS.get(skillId) || title.trim() || '未命名 Skill'
}

/** The length of its segments and the model that wrote it, as far as they were recorded. */
export function parallelDocumentTags({ storyboardDuration, modelKey }: ChapterParallelDocument): string[] {
  const model = modelKey.trim().split('::').at(-1)
  return [storyboardDuration && `${storyboardDuration}秒`, model].flatMap((tag) => tag || [])
}
