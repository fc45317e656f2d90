import { normalizeShortDramaEpisodeTitle } from '@shared/chapters/episode-titles'
import { readChapter } from '@shared/chapters/normalize'
import { normalizeLookupKey } from '@shared/chapters/outline-sync'
import type { ChapterRecord } from '@shared/chapters/types'
import { cloneCharacters } from '@shared/characters/normalize'
import { SHORT_DRAMA_DEFAULT_CHAPTER_SUMMARY } from '@shared/outline/placeholders'
import type { OutlineItem, WorkflowDocument } from '@shared/outline/types'
import { createDefaultWorkflowDocuments } from '@shared/outline/workflow-documents'
import { nowIso, trimmedText, uniqueBy } from '@shared/values'
import {
  normalizeCharacterRelationships,
  normalizeOrganizations,
  normalizePlotThreads,
} from '@shared/workspace/story-records'
import {
  isShortDrama,
  resolveGeneratedChapterWordTarget,
  seedChaptersFromOutline,
  seedOutlineItem,
  seedProject,
  seedVolume,
  seedWorldviewEntries,
} from './seed-records'
import type { OpeningChapter, ProjectWorkspaceSeed, StoryOpeningResult, WizardValues } from './types'

// What the opening tasks put into missing fields. It is a novel's wording.
const NOVEL_PLACEHOLDERS = {
  volumeTitle: ['故事开端'],
  volumeWordTarget: ['预估 5万字', '预估 10万字', '预估 3万字'],
  outlineTitle: ['剧情节点', '章节草稿'],
  chapterTitle: ['章节草稿', '剧情节点'],
  chapterSummary: ['待补充章节摘要。', '待补充章节摘要'],
}
type PlaceholderKind = keyof typeof NOVEL_PLACEHOLDERS

export function cleanShortDramaOpeningFallback(value: unknown, kind: PlaceholderKind): string {
  const text = trimmedText(value)
  return NOVEL_PLACEHOLDERS[kind].includes(text) ? '' : text
}

function ownText(values: WizardValues, value: unknown, kind: PlaceholderKind): string {
  return isShortDrama(values) ? cleanShortDramaOpeningFallback(value, kind) : trimmedText(value)
}

/** A model repeats a title with other blanks, case or width of punctuation. */
function normalizeKey(title: unknown): string {
  return normalizeLookupKey(trimmedText(title))
}

/** Finds records by the title they have now, or by the one the opening gave them before they were renumbered. */
function titleLookup<T extends { title: string }>(records: T[], originals: { title: string }[]) {
  const keys = records.map((record, index) => [normalizeKey(record.title), normalizeKey(originals[index]?.title)])
  return (title: unknown): T[] => {
    const key = normalizeKey(title)
    return key ? records.filter((_, index) => keys[index]?.includes(key)) : []
  }
}

export function createWorkflowDocumentsFromOpening(
  { workflowDocuments }: Pick<StoryOpeningResult, 'workflowDocuments'>,
  updatedAt: string,
): WorkflowDocument[] {
  return createDefaultWorkflowDocuments().map((document) => {
    const content = trimmedText(workflowDocuments[document.key])
    return content ? { ...document, content, updatedAt } : document
  })
}

function seedOutline(values: WizardValues, result: StoryOpeningResult, createdAt: string) {
  const [first = seedVolume(values, {}, 0), ...others] = result.outlineVolumes.map((volume, index) => {
    const title = ownText(values, volume.title, 'volumeTitle')
    const wordTarget = ownText(values, volume.wordTarget, 'volumeWordTarget')
    return seedVolume(values, { ...volume, title, wordTarget }, index)
  })
  const outlineVolumes = [
    { ...first, workflowDocuments: createWorkflowDocumentsFromOpening(result, createdAt) },
    ...others,
  ]
  const volumesTitled = titleLookup(outlineVolumes, result.outlineVolumes)
  const outlineItems = result.outlineItems.map((item, index) => {
    const [volume = first] = volumesTitled(item.volumeTitle)
    return seedOutlineItem(values, { ...item, title: ownText(values, item.title, 'outlineTitle') }, index, volume.id)
  })
  return { outlineVolumes, outlineItems, firstVolumeId: first.id }
}

function chapterTitle(values: WizardValues, chapter: OpeningChapter, index: number, item?: OutlineItem): string {
  const title = ownText(values, chapter.title, 'chapterTitle')
  if (!title && item) return item.title
  if (isShortDrama(values)) return normalizeShortDramaEpisodeTitle(title, index + 1, '开篇')
  return title || (values.novelLength === 'short' ? `第${index + 1}节` : `第${index + 1}章：开篇`)
}

function seedChapters(
  values: WizardValues,
  result: StoryOpeningResult,
  items: OutlineItem[],
  firstVolumeId: string,
): ChapterRecord[] {
  if (result.chapters.length === 0) return seedChaptersFromOutline(values, items, firstVolumeId)
  const itemsTitled = titleLookup(items, result.outlineItems)
  const fallbackSummary = isShortDrama(values) ? SHORT_DRAMA_DEFAULT_CHAPTER_SUMMARY : '待补充章节摘要。'
  const bound = new Set<OutlineItem | undefined>()
  // Items of the same title go to their chapters in order.
  const freeItemTitled = (title: string) => {
    const matches = itemsTitled(title)
    return matches.find((match) => !bound.has(match)) ?? matches[0]
  }

  return result.chapters.map((chapter, index) => {
    const item = freeItemTitled(chapter.outlineTitle) ?? freeItemTitled(chapter.title)
    bound.add(item)
    return readChapter({
      outlineItemId: item?.id,
      volumeId: item?.volumeId ?? firstVolumeId,
      title: chapterTitle(values, chapter, index, item),
      summary: ownText(values, chapter.summary, 'chapterSummary') || item?.summary || fallbackSummary,
      wordTarget: resolveGeneratedChapterWordTarget(values, item?.wordTarget),
    })
  })
}

/** A relationship that names someone outside the cast is left out. */
function seedCast(result: StoryOpeningResult, createdAt: string) {
  const named = result.characters.filter(({ name }) => normalizeKey(name))
  const characters = cloneCharacters(
    uniqueBy(named, ({ name }) => normalizeKey(name)).map(({ name, role, description, tags }) => ({
      name: name.trim(),
      role,
      description,
      tags,
    })),
  )
  const ids = new Map(characters.map(({ id, name }) => [normalizeKey(name), id]))
  const relationships = result.characterRelationships.flatMap(({ fromName, toName, type, description, intensity }) => {
    const fromCharacterId = ids.get(normalizeKey(fromName))
    const toCharacterId = ids.get(normalizeKey(toName))
    if (!fromCharacterId || !toCharacterId || fromCharacterId === toCharacterId) return []
    return { fromCharacterId, toCharacterId, type, description, intensity, createdAt }
  })
  const organizations = result.organizations
    .filter(({ name }) => normalizeKey(name))
    .map(({ name, type, description, motto }) => ({ name: name.trim(), type, description, motto, createdAt }))
  return {
    characters,
    characterRelationships: normalizeCharacterRelationships(relationships),
    organizations: normalizeOrganizations(organizations),
  }
}

/** Gives an opening's records ids, and turns the names and titles by which they refer to each other into those ids. */
export function createProjectWorkspaceSeedFromStoryOpening(values: WizardValues, result: StoryOpeningResult) {
  const createdAt = nowIso()
  const { outlineVolumes, outlineItems, firstVolumeId } = seedOutline(values, result, createdAt)
  const chapters = seedChapters(values, result, outlineItems, firstVolumeId)
  const chaptersTitled = titleLookup(chapters, result.chapters.length > 0 ? result.chapters : result.outlineItems)
  const plotThreads = result.plotThreads.map(({ title, description, tags, openedInChapterTitle }) => {
    const [openedIn] = chaptersTitled(openedInChapterTitle)
    return { title, description, tags, openedInChapterId: openedIn?.id, createdAt }
  })
  return {
    project: seedProject(values),
    worldviewEntries: seedWorldviewEntries(result.worldviewEntries, createdAt),
    ...seedCast(result, createdAt),
    outlineVolumes,
    outlineItems,
    chapters,
    plotThreads: normalizePlotThreads(plotThreads),
  } satisfies ProjectWorkspaceSeed
}
