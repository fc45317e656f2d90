import { createDefaultNovelWorkflowStages } from '@shared/outline/workflow-stages'
import { DEFAULT_PROJECT_COVER, normalizeProjectSummary } from '@shared/projects/normalize'
import { normalizeDramaMode } from '@shared/projects/options'
import { normalizeChapterAssistantTemplates } from '@shared/projects/skills'
import type { ProjectRecord } from '@shared/projects/types'
import { dramaModeOfPlatform } from '@shared/short-drama/drama-mode'
import { parseStoryboardCreativeConfig } from '@shared/storyboard/creative-config'
import { dropUndefined, nowIso } from '@shared/values'

export type ProjectChanges = Partial<Omit<ProjectRecord, 'id' | 'wordCount' | 'storyboardCreative'>> & {
  /** Null removes it. */
  storyboardCreative?: ProjectRecord['storyboardCreative'] | null
}

export const DRAMA_LANGUAGE = 'zh-CN'

export function newProjectSummary(fields: Partial<ProjectRecord> & { id: string }): ProjectRecord {
  return normalizeProjectSummary({
    ...fields,
    lastEdited: nowIso(),
    cover: fields.cover || DEFAULT_PROJECT_COVER,
    novelWorkflowStages: fields.novelWorkflowStages ?? createDefaultNovelWorkflowStages(),
    storyboardCreative: parseStoryboardCreativeConfig(fields.storyboardCreative),
    dramaLanguage: DRAMA_LANGUAGE,
  })
}

/**
 * A blank title, genre, style preset or cover keeps the old one. Whoever moves a drama to another platform writes for its
 * market. Every change stamps the project as edited.
 */
export function changedProjectSummary(project: ProjectRecord, changes: ProjectChanges): ProjectRecord {
  const { chapterAssistantTemplates: templates, storyboardCreative } = changes
  const targetPlatform = changes.targetPlatform?.trim() ?? project.targetPlatform
  const moved = targetPlatform === project.targetPlatform ? undefined : dramaModeOfPlatform(targetPlatform)
  return dropUndefined<ProjectRecord>({
    ...project,
    title: changes.title?.trim() || project.title,
    genre: changes.genre?.trim() || project.genre,
    writingStylePresetId: changes.writingStylePresetId?.trim() || project.writingStylePresetId,
    cover: changes.cover || project.cover,
    projectKind: changes.projectKind ?? project.projectKind,
    novelLength: changes.novelLength ?? project.novelLength,
    novelWorkflowStages: changes.novelWorkflowStages ?? project.novelWorkflowStages,
    projectSkills: changes.projectSkills ?? project.projectSkills,
    selectedReferenceWorkIds: changes.selectedReferenceWorkIds ?? project.selectedReferenceWorkIds,
    coverHistory: changes.coverHistory ?? project.coverHistory,
    lastEdited: changes.lastEdited?.trim() || nowIso(),
    writingStylePrompt: changes.writingStylePrompt?.trim() ?? project.writingStylePrompt,
    targetPlatform,
    chapterAssistantTemplates: templates
      ? normalizeChapterAssistantTemplates(templates)
      : project.chapterAssistantTemplates,
    storyboardCreative:
      storyboardCreative === undefined
        ? project.storyboardCreative
        : (parseStoryboardCreativeConfig(storyboardCreative) ?? undefined),
    dramaMode: normalizeDramaMode(changes.dramaMode ?? moved ?? project.dramaMode),
    dramaLanguage: DRAMA_LANGUAGE,
  })
}
