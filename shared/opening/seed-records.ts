// The records that a blank project and one from an opening build alike.

import type { WorldviewDraft } from '@shared/ai/tasks/story'
import { buildStarterChapter, readChapter } from '@shared/chapters/normalize'
import type { ChapterRecord } from '@shared/chapters/types'
import type { OutlineItem, OutlineVolume } from '@shared/outline/types'
import { createOutlineVolume } from '@shared/outline/volumes'
import {
  DEFAULT_SHORT_DRAMA_CHAPTER_WORD_TARGET,
  DEFAULT_SHORT_DRAMA_VOLUME_WORD_TARGET,
} from '@shared/outline/word-targets'
import { DEFAULT_PROJECT_COVER, DEFAULT_WRITING_STYLE_PRESET_ID } from '@shared/projects/normalize'
import { normalizeDramaMode, normalizeNovelLength, normalizeProjectKind } from '@shared/projects/options'
import type { NovelLength } from '@shared/projects/types'
import {
  DEFAULT_PLOT_SUMMARY,
  DEFAULT_VOLUME_TITLE,
  FIRST_VOLUME_SUMMARIES,
  normalizeShortDramaVolumeTitle,
  resolveFallbackChapterSummary,
  SHORT_DRAMA_DEFAULT_CHAPTER_SUMMARY,
  SHORT_DRAMA_DEFAULT_VOLUME_SUMMARY,
} from '@shared/stand-ins/outline'
import { normalizeShortDramaEpisodeTitle } from '@shared/text/episode-titles'
import { trimmedText, uniqueId } from '@shared/values'
import type { WorldviewEntry } from '@shared/workspace/types'
import type { OpeningOutlineItem, OpeningVolume, ProjectWorkspaceSeed, WizardValues } from './types'

interface NovelLengthPreset {
  volumeWordTarget: string
  chapterWordTarget: string
  volumeSummary: string
}

const NOVEL_LENGTH_PRESETS: Record<NovelLength, NovelLengthPreset> = {
  short: {
    volumeWordTarget: '预估 3万字',
    chapterWordTarget: '预估 2000字',
    volumeSummary: FIRST_VOLUME_SUMMARIES.short,
  },
  long: {
    volumeWordTarget: '预估 10万字',
    chapterWordTarget: '预估 3000字',
    volumeSummary: FIRST_VOLUME_SUMMARIES.long,
  },
}

const SHORT_DRAMA_PRESET: NovelLengthPreset = {
  volumeWordTarget: DEFAULT_SHORT_DRAMA_VOLUME_WORD_TARGET,
  chapterWordTarget: DEFAULT_SHORT_DRAMA_CHAPTER_WORD_TARGET,
  volumeSummary: SHORT_DRAMA_DEFAULT_VOLUME_SUMMARY,
}

export const isShortDrama = (values: WizardValues): boolean => values.projectKind === 'short-drama'

function resolveNovelLengthPreset(length: unknown): NovelLengthPreset {
  return NOVEL_LENGTH_PRESETS[normalizeNovelLength(length)]
}

function presetOf(values: WizardValues): NovelLengthPreset {
  if (!isShortDrama(values)) return resolveNovelLengthPreset(values.novelLength)
  const { dramaEpisodeCount: count, dramaWordTarget: chapterWordTarget } = values
  return {
    ...SHORT_DRAMA_PRESET,
    ...(count && { volumeWordTarget: `${count}集` }),
    ...(chapterWordTarget && { chapterWordTarget }),
  }
}

/** All episodes have the same target, whatever was proposed. */
export function resolveGeneratedChapterWordTarget(values: WizardValues, proposed?: string): string {
  return (!isShortDrama(values) && trimmedText(proposed)) || presetOf(values).chapterWordTarget
}

export function seedProject(values: WizardValues): ProjectWorkspaceSeed['project'] {
  return {
    title: values.title.trim(),
    genre: values.genre.trim(),
    projectKind: normalizeProjectKind(values.projectKind),
    novelLength: normalizeNovelLength(values.novelLength),
    cover: DEFAULT_PROJECT_COVER,
    writingStylePresetId: DEFAULT_WRITING_STYLE_PRESET_ID,
    writingStylePrompt: '',
    chapterAssistantTemplates: [],
    dramaMode: normalizeDramaMode(values.dramaMode),
    dramaLanguage: 'zh-CN',
    targetPlatform: values.targetPlatform ?? '',
    selectedReferenceWorkIds: values.selectedReferenceWorkIds ?? [],
  }
}

function fallbackVolumeTitle(values: WizardValues, index: number): string {
  if (isShortDrama(values)) return normalizeShortDramaVolumeTitle('', index)
  return index === 0 ? DEFAULT_VOLUME_TITLE : `第${index + 1}卷`
}

/** The premise sums up the first volume when that has no summary of its own. */
export function seedVolume(values: WizardValues, volume: Partial<OpeningVolume>, index: number): OutlineVolume {
  const preset = presetOf(values)
  return createOutlineVolume({
    title: trimmedText(volume.title) || fallbackVolumeTitle(values, index),
    wordTarget: trimmedText(volume.wordTarget) || preset.volumeWordTarget,
    summary: trimmedText(volume.summary) || (index === 0 ? values.premise.trim() || preset.volumeSummary : ''),
  })
}

export function seedOutlineItem(
  values: WizardValues,
  item: Partial<OpeningOutlineItem>,
  index: number,
  volumeId: string,
): OutlineItem {
  const isDrama = isShortDrama(values)
  return {
    id: uniqueId('outline'),
    volumeId,
    title: isDrama
      ? normalizeShortDramaEpisodeTitle(item.title, index + 1, '剧情节点')
      : trimmedText(item.title) || `第${index + 1}章：剧情节点`,
    wordTarget: resolveGeneratedChapterWordTarget(values, item.wordTarget),
    conflict: trimmedText(item.conflict) || '新的冲突正在酝酿。',
    summary: trimmedText(item.summary) || (isDrama ? SHORT_DRAMA_DEFAULT_CHAPTER_SUMMARY : DEFAULT_PLOT_SUMMARY),
    status: 'planned',
    sortOrder: index,
  }
}

export function seedWorldviewEntries(entries: Partial<WorldviewDraft>[], createdAt: string): WorldviewEntry[] {
  return entries.map((entry, index) => ({
    id: uniqueId('world'),
    type: trimmedText(entry.type) || '地理',
    title: trimmedText(entry.title) || `设定条目 ${index + 1}`,
    content: trimmedText(entry.content) || '待补充设定内容。',
    sortOrder: index,
    createdAt,
    updatedAt: createdAt,
  }))
}

export function buildBlankStarterChapter(values: WizardValues, volumeId: string): ChapterRecord {
  return {
    ...buildStarterChapter(volumeId, values.projectKind),
    // The premise is the volume's: a chapter that has it for its plot is written as the whole book.
    summary: resolveFallbackChapterSummary(values.projectKind),
    wordTarget: resolveGeneratedChapterWordTarget(values),
  }
}

/** One empty chapter per outline item, or the starter chapter when there is no outline. */
export function seedChaptersFromOutline(values: WizardValues, items: OutlineItem[], volumeId: string): ChapterRecord[] {
  if (items.length === 0) return [buildBlankStarterChapter(values, volumeId)]
  return items.map(({ id, volumeId, title, summary, wordTarget }) =>
    readChapter({ outlineItemId: id, volumeId, title, summary, wordTarget }),
  )
}
