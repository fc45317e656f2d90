import { bookOf } from '@shared/chapters/book'
import { readChapter } from '@shared/chapters/normalize'
import type { ChapterRecord } from '@shared/chapters/types'
import { cloneCharacters } from '@shared/characters/normalize'
import { findVolume } from '@shared/outline/find-volume'
import type { OutlineItem, WorkflowDocument } from '@shared/outline/types'
import { createDefaultWorkflowDocuments } from '@shared/outline/workflow-documents'
import { normalizeProjectKind } from '@shared/projects/options'
import { SHORT_DRAMA_DEFAULT_CHAPTER_SUMMARY } from '@shared/stand-ins/outline'
import { normalizeShortDramaEpisodeTitle } from '@shared/text/episode-titles'
import { nowIso, trimmedText, uniqueBy } from '@shared/values'
import {
  normalizeCharacterRelationships,
  normalizeOrganizations,
  normalizePlotThreads,
} from '@shared/workspace/story-records'
import {
  bindRelationships,
  findOpeningChapter,
  itemsOfChapters,
  lacksNumber,
  namesApart,
  type OpenEnds,
  titleKey,
  titleLookup,
} from './references'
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

export function createWorkflowDocumentsFromOpening(
  { workflowDocuments }: Pick<StoryOpeningResult, 'workflowDocuments'>,
  updatedAt: string,
): WorkflowDocument[] {
  return createDefaultWorkflowDocuments().map((document) => {
    const content = trimmedText(workflowDocuments[document.key])
    return content ? { ...document, content, updatedAt } : document
  })
}

/** The author's own words stand above what a model has made of them. */
function withPremise(
  { workflowDocuments: texts }: StoryOpeningResult,
  { premise }: WizardValues,
): StoryOpeningResult['workflowDocuments'] {
  const words = premise.trim()
  const overview = trimmedText(texts.current_status)
  if (overview.includes(words)) return texts
  return { ...texts, current_status: ['# 项目概况', words, overview.replace(/^# .*\s*/, '')].join('\n\n').trim() }
}

function seedOutline(values: WizardValues, result: StoryOpeningResult, createdAt: string) {
  const projectKind = normalizeProjectKind(values.projectKind)
  // The author has said how many episodes a drama has, and a model says so only of its groups.
  const isCounted = values.dramaEpisodeCount && result.outlineVolumes.length === 1
  const [first = seedVolume(values, {}, 0), ...others] = result.outlineVolumes.map((volume, index) => {
    const title = ownText(values, volume.title, 'volumeTitle')
    const wordTarget = isCounted ? '' : ownText(values, volume.wordTarget, 'volumeWordTarget')
    return seedVolume(values, { ...volume, title, wordTarget }, index)
  })
  const workflowDocuments = withPremise(result, values)
  const outlineVolumes = [
    { ...first, workflowDocuments: createWorkflowDocumentsFromOpening({ workflowDocuments }, createdAt) },
    ...others,
  ]
  const volumesTitled = titleLookup(outlineVolumes, result.outlineVolumes)
  const astray: string[] = []
  const outlineItems = result.outlineItems.map((item, index) => {
    const volume = volumesTitled(item.volumeTitle)[0] ?? findVolume(outlineVolumes, item.volumeTitle, projectKind)
    if (!volume && item.volumeTitle) astray.push(item.title)
    const title = ownText(values, item.title, 'outlineTitle')
    return seedOutlineItem(values, { ...item, title }, index, (volume ?? first).id)
  })
  return { outlineVolumes, outlineItems, firstVolumeId: first.id, astray }
}

function chapterTitle(values: WizardValues, chapter: OpeningChapter, index: number, item?: OutlineItem): string {
  const title = ownText(values, chapter.title, 'chapterTitle')
  if (item && (!title || lacksNumber(title, item.title))) return item.title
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
  const itemOf = itemsOfChapters(result.chapters, itemsTitled)
  const chapters = result.chapters.map((chapter, index) => {
    const item = itemOf[index]
    return readChapter({
      outlineItemId: item?.id,
      volumeId: item?.volumeId ?? firstVolumeId,
      title: chapterTitle(values, chapter, index, item),
      summary: ownText(values, chapter.summary, 'chapterSummary') || fallbackSummary,
      wordTarget: resolveGeneratedChapterWordTarget(values, item?.wordTarget),
    })
  })
  // One that tells an item alone has its plot, and follows that. Of two, each has its own part.
  const { plotOf } = bookOf({ chapters, outlineItems: items })
  return chapters.map((chapter) => ({ ...chapter, summary: plotOf(chapter) || chapter.summary }))
}

function seedCast(result: StoryOpeningResult, createdAt: string) {
  const named = namesApart(result.characters, result.characterRelationships).filter(({ name }) => titleKey(name))
  const characters = cloneCharacters(
    uniqueBy(named, ({ name }) => titleKey(name)).map(({ name, role, description, tags }) => ({
      name: name.trim(),
      role,
      description,
      tags,
    })),
  )
  const { bound, open } = bindRelationships(result.characterRelationships, characters)
  const organizations = result.organizations
    .filter(({ name }) => titleKey(name))
    .map(({ name, type, description, motto }) => ({ name: name.trim(), type, description, motto, createdAt }))
  const cast = {
    characters,
    characterRelationships: normalizeCharacterRelationships(bound.map((tie) => ({ ...tie, createdAt }))),
    organizations: normalizeOrganizations(organizations),
  }
  return { cast, open }
}

/** Gives an opening's records ids, and turns the names and titles by which they refer to each other into those ids. */
export function createProjectWorkspaceSeedFromStoryOpening(values: WizardValues, result: StoryOpeningResult) {
  const createdAt = nowIso()
  const { outlineVolumes, outlineItems, firstVolumeId, astray } = seedOutline(values, result, createdAt)
  const chapters = seedChapters(values, result, outlineItems, firstVolumeId)
  const told = result.chapters.length > 0 ? result.chapters : result.outlineItems
  const plotThreads = result.plotThreads.map(({ title, description, tags, openedInChapterTitle }) => {
    const openedIn = findOpeningChapter(openedInChapterTitle, told, chapters)
    return { title, description, tags, openedInChapterId: openedIn?.id, createdAt }
  })
  const { cast, open } = seedCast(result, createdAt)
  const seed = {
    project: seedProject(values),
    worldviewEntries: seedWorldviewEntries(result.worldviewEntries, createdAt),
    ...cast,
    outlineVolumes,
    outlineItems,
    chapters,
    plotThreads: normalizePlotThreads(plotThreads),
  } satisfies ProjectWorkspaceSeed
  const openEnds: OpenEnds = { relationships: open, outlineItems: astray }
  return { seed, openEnds }
}
