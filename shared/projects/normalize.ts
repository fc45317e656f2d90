import { normalizeNovelWorkflowStages } from '@shared/outline/workflow-stages'
import { parseStoryboardCreativeConfig } from '@shared/storyboard/creative-config'
import {
  asRecord,
  asText,
  dropUndefined,
  isRecord,
  scalarTextList,
  storedId,
  trimmedText,
  type UnknownRecord,
} from '@shared/values'
import { normalizeCoverHistory } from './cover-history'
import { normalizeDramaMode, normalizeNovelLength, normalizeProjectKind } from './options'
import { normalizeChapterAssistantTemplates, normalizeProjectSkills } from './skills'
import type { ProjectRecord } from './types'

export const DEFAULT_PROJECT_COVER = 'linear-gradient(135deg, #d4fc79 0%, #96e6a1 100%)'
export const DEFAULT_WRITING_STYLE_PRESET_ID = 'cinematic-cool'
const UNCOUNTED_WORD_COUNT = '待统计'

function commonFields(project: UnknownRecord) {
  return {
    id: storedId(project.id, 'project'),
    projectKind: normalizeProjectKind(project.projectKind),
    novelLength: normalizeNovelLength(project.novelLength),
    lastEdited: asText(project.lastEdited),
    dramaMode: normalizeDramaMode(project.dramaMode),
    dramaLanguage: 'zh-CN',
    selectedReferenceWorkIds: scalarTextList(project.selectedReferenceWorkIds),
    storyboardCreative: project.storyboardCreative
      ? (parseStoryboardCreativeConfig(project.storyboardCreative) ?? undefined)
      : undefined,
    formerIds: project.formerIds ? scalarTextList(project.formerIds) : undefined,
  }
}

/** The host only stores these lists; the pages own the rules of their entries. */
function listAsStored<T>(value: unknown): T[] {
  return Array.isArray(value) ? value.filter((entry): boolean => isRecord(entry)) : []
}

/** The project as the host stores it: exactly the known fields, with defaults. */
export function normalizeProjectRecord(value: unknown): ProjectRecord {
  const project = asRecord(value)
  return dropUndefined<ProjectRecord>({
    ...commonFields(project),
    title: asText(project.title) || '未命名作品',
    genre: asText(project.genre) || '未分类',
    wordCount: asText(project.wordCount) || UNCOUNTED_WORD_COUNT,
    cover: asText(project.cover) || DEFAULT_PROJECT_COVER,
    targetPlatform: asText(project.targetPlatform),
    coverHistory: listAsStored(project.coverHistory),
    writingStylePresetId: asText(project.writingStylePresetId) || DEFAULT_WRITING_STYLE_PRESET_ID,
    writingStylePrompt: asText(project.writingStylePrompt),
    novelWorkflowStages: listAsStored(project.novelWorkflowStages),
    projectSkills: listAsStored(project.projectSkills),
    chapterAssistantTemplates: listAsStored(project.chapterAssistantTemplates),
  })
}

/** The project as pages hold it: its lists are normalized, and unknown members pass. */
export function normalizeProjectSummary(value: unknown): ProjectRecord {
  const project = asRecord(value)
  return dropUndefined<ProjectRecord>({
    ...project,
    ...commonFields(project),
    title: asText(project.title),
    genre: asText(project.genre),
    wordCount: trimmedText(project.wordCount) || UNCOUNTED_WORD_COUNT,
    cover: asText(project.cover),
    targetPlatform: trimmedText(project.targetPlatform),
    coverHistory: normalizeCoverHistory(project.coverHistory),
    writingStylePresetId: trimmedText(project.writingStylePresetId) || DEFAULT_WRITING_STYLE_PRESET_ID,
    writingStylePrompt: trimmedText(project.writingStylePrompt),
    novelWorkflowStages: normalizeNovelWorkflowStages(project.novelWorkflowStages),
    projectSkills: normalizeProjectSkills(project.projectSkills),
    chapterAssistantTemplates: normalizeChapterAssistantTemplates(project.chapterAssistantTemplates),
  })
}
