import { inVolumeOrder } from '@shared/outline/items'
import { unitNumberOf, unitNumbers } from '@shared/outline/next-number'
import type { OutlineItem } from '@shared/outline/types'
import type { ProjectKind } from '@shared/projects/types'
import { isStandIn } from '@shared/stand-ins/texts'
import { cleanEpisodeTitleBody, hasOwnName } from '@shared/text/episode-titles'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { formatNumberLike } from '@shared/text/unit-numbers'
import { normalizeLookupKey, readUnitTitle, withNumber } from '@shared/text/unit-titles'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { bookOf } from './book'
import { buildStarterChapter, createChapterVersion, normalizeChapterDraft } from './normalize'
import { insertByOutline } from './outline-place'
import { isPlaceholderSummary, plannedRange } from './outline-summary'
import { storedMark } from './source-mark'
import type { ChapterRecord } from './types'

export interface ChapterContext {
  projectKind: ProjectKind
  /** The character count that storage holds for a chapter. A body that is not loaded has an empty `content`. */
  storedCharacterCount: (chapterId: string) => number
}

export function hasWrittenContent(chapter: ChapterRecord, { storedCharacterCount }: ChapterContext): boolean {
  return (
    storedCharacterCount(chapter.id) > 0 ||
    getChapterCharacterCount(chapter.content) > 0 ||
    getChapterCharacterCount(chapter.humanizedContent) > 0
  )
}

/** The chapter with which a novel begins, while it is the only one and nothing is written in it. It holds the premise. */
export function findBlankStarter(chapters: readonly ChapterRecord[], context: ChapterContext) {
  const [only, ...others] = chapters
  if (!only || others.length > 0 || only.title !== buildStarterChapter('').title) return undefined
  return only.outlineItemId || hasWrittenContent(only, context) ? undefined : only
}

export type ChapterSource = Pick<OutlineItem, 'id' | 'volumeId' | 'title' | 'summary' | 'wordTarget'>

/**
 * What the next chapter of an item is made from. Where the item tells several, the title is the next number, and the
 * summary is left to the author: each chapter tells a part only.
 */
export function nextChapterOf<Source extends ChapterSource>(item: Source, chapters: readonly ChapterRecord[]): Source {
  const range = plannedRange(item)
  if (!range) return item
  const own = chapters.filter(({ volumeId }) => volumeId === item.volumeId)
  const told = own.filter(({ outlineItemId }) => outlineItemId === item.id)
  const number = Math.max(range.first - 1, ...unitNumbers(told)) + 1
  const neighbours = [...own.toReversed(), item].flatMap(({ title }) => readUnitTitle(title) ?? [])
  const { token = '1', unit = '章' } = neighbours[0] ?? {}
  return { ...item, title: `第${formatNumberLike(number, token)}${unit}：新章节`, summary: '' }
}

export function createChapterDraftFromOutlineItem(item: ChapterSource, kind: ProjectKind): ChapterRecord {
  const { id: outlineItemId, volumeId, wordTarget } = item
  const title = item.title.trim() || (kind === 'short-drama' ? '新分集' : '新章节')
  return normalizeChapterDraft({ outlineItemId, volumeId, title, summary: item.summary.trim(), wordTarget }, kind)
}

/**
 * The chapter with which a novel begins is that of the plan's first item, though nothing in their titles says so. Once it
 * is written, the plan begins behind it.
 */
export function withStarterOfPlan<Workspace extends Outline>(workspace: Workspace, context: ChapterContext): Workspace {
  const { chapters, outlineItems, outlineVolumes } = workspace
  const starter = findBlankStarter(chapters, context)
  const [first] = inVolumeOrder(outlineItems, outlineVolumes)
  if (!starter || !first) return workspace
  const { title, outlineItemId, volumeId, wordTarget } = createChapterDraftFromOutlineItem(
    nextChapterOf(first, []),
    context.projectKind,
  )
  return { ...workspace, chapters: [{ ...starter, title, outlineItemId, volumeId, wordTarget }] }
}

/** A blank chapter lets its plot go when that is deleted, and waits for the next one with its number. */
function withoutPlot(chapter: ChapterRecord, plot: OutlineItem): ChapterRecord {
  // What its author has planned or named himself stays. Without a number, it waits for the next one with its name.
  if (!isStandIn(chapter.summary) && chapter.summary !== plot.summary.trim()) return chapter
  const { label, name } = readUnitTitle(chapter.title) ?? {}
  const isPlots = !hasOwnName(chapter.title) || name === cleanEpisodeTitleBody(plot.title)
  const waiting = label && isPlots && { outlineItemId: '', title: `${label}：新章节` }
  return normalizeChapterDraft({ ...chapter, ...waiting, summary: '' })
}

const FROM_ITEM = ['title', 'summary', 'wordTarget'] as const

/**
 * What an unwritten chapter of a novel still has from its item changes with that; of a written one, the plot that nobody has
 * replaced by what its text tells. In a short drama the chapter is the item's anyway.
 */
export function withValuesOfItems<Workspace extends Outline>(
  workspace: Workspace,
  former: readonly OutlineItem[],
  context: ChapterContext,
): Workspace {
  const books = [former, workspace.outlineItems].map((outlineItems) => bookOf({ ...workspace, outlineItems }))
  const chapters = workspace.chapters.map((chapter) => {
    const [before, item] = books.map(({ itemOf }) => itemOf(chapter))
    if (!before || item === before) return chapter
    const isWritten = hasWrittenContent(chapter, context)
    if (!item) return isWritten ? chapter : withoutPlot(chapter, before)
    const number = unitNumberOf(chapter.title)
    // Behind an inserted chapter, the text counts one more than the plan.
    const valueIn = (source: OutlineItem, field: (typeof FROM_ITEM)[number]) =>
      field === 'title' && number && number !== unitNumberOf(before.title)
        ? withNumber(source.title, number)
        : source[field]
    const followed = FROM_ITEM.filter(
      (field) =>
        valueIn(item, field) !== valueIn(before, field) &&
        chapter[field] === valueIn(before, field) &&
        (!isWritten || (field === 'summary' && !storedMark(chapter.summarySource))),
    )
    return followed.length > 0
      ? { ...chapter, ...Object.fromEntries(followed.map((field) => [field, valueIn(item, field)])) }
      : chapter
  })
  return { ...workspace, chapters }
}

/** Binds the chapter to the item. A written chapter keeps its title, and its summary unless the item `isRetold`. */
export function mergeOutlineIntoChapter(
  chapter: ChapterRecord,
  item: OutlineItem,
  context: ChapterContext,
  isRetold = false,
): ChapterRecord {
  const title = item.title.trim() || chapter.title
  const summary = isPlaceholderSummary(item.summary) ? chapter.summary : item.summary.trim()
  const differs = title !== chapter.title || summary !== chapter.summary
  return normalizeChapterDraft(
    {
      ...chapter,
      ...(differs && !hasWrittenContent(chapter, context) && { title, summary }),
      ...(isRetold && summary !== chapter.summary && { summary, summarySource: undefined }),
      outlineItemId: item.id,
      volumeId: item.volumeId,
      wordTarget: item.wordTarget || chapter.wordTarget,
    },
    context.projectKind,
  )
}

function isEmptyChapterOfSameUnit(chapter: ChapterRecord, item: OutlineItem, context: ChapterContext): boolean {
  const number = unitNumberOf(item.title)
  return !!number && number === unitNumberOf(chapter.title) && !hasWrittenContent(chapter, context)
}

export function canRecycleEmptyUnboundChapterForOutline(
  chapter: ChapterRecord,
  item: OutlineItem,
  context: ChapterContext,
): boolean {
  const isUnboundEpisode = context.projectKind === 'short-drama' && !chapter.outlineItemId
  return isUnboundEpisode && isEmptyChapterOfSameUnit(chapter, item, context)
}

function findFittingChapter(
  free: readonly ChapterRecord[],
  item: OutlineItem,
  volumeIds: ReadonlySet<string>,
  context: ChapterContext,
): ChapterRecord | undefined {
  const inVolume = (chapter: ChapterRecord) => chapter.volumeId === item.volumeId
  const key = normalizeLookupKey(item.title)
  return (
    free.find((chapter) => key !== '' && inVolume(chapter) && normalizeLookupKey(chapter.title) === key) ??
    free.find((chapter) => inVolume(chapter) && isEmptyChapterOfSameUnit(chapter, item, context)) ??
    free.find((chapter) => canRecycleEmptyUnboundChapterForOutline(chapter, item, context)) ??
    free.find((chapter) => !volumeIds.has(chapter.volumeId) && isEmptyChapterOfSameUnit(chapter, item, context))
  )
}

type Outline = Pick<ProjectWorkspace, 'chapters' | 'chapterVersions' | 'outlineVolumes' | 'outlineItems'>

/**
 * Gives every item its chapter: an existing one where one fits, else a new one. Written text is never touched, but a plot
 * that an item tells otherwise than its `former` self is that of its own episode, too. What only that one told stays as a
 * version, without the text.
 */
export function syncOutlineItemsToChapters<Workspace extends Outline>(
  workspace: Workspace,
  items: readonly OutlineItem[],
  context: ChapterContext,
  former = items,
): Workspace {
  if (items.length === 0) return workspace
  const plots = new Map(former.map(({ id, summary }) => [id, summary]))
  const volumeIds = new Set(workspace.outlineVolumes.map(({ id }) => id))
  const itemIds = new Set(workspace.outlineItems.map(({ id }) => id))
  const free = [...workspace.chapters]
  const { ownItemOf } = bookOf(workspace)
  let { chapters, chapterVersions } = workspace
  for (const item of items) {
    // Titles and numbers repeat, and a new item must not take over the episode that another one has.
    const ownerless = free.filter(({ outlineItemId }) => !itemIds.has(outlineItemId))
    const own = free.filter(({ outlineItemId }) => outlineItemId === item.id)
    const found =
      own.find(({ volumeId }) => volumeId === item.volumeId) ??
      own[0] ??
      findFittingChapter(ownerless, item, volumeIds, context)
    if (found) {
      free.splice(free.indexOf(found), 1)
      const plot = plots.get(item.id)
      // An item that comes without a plot has its title there.
      const isRetold = !!ownItemOf({ id: found.id, outlineItemId: item.id }) && (plot ?? item.title) !== item.summary
      const next = mergeOutlineIntoChapter(found, item, context, isRetold)
      const isLost = ![next.summary, plot].includes(found.summary) && !isPlaceholderSummary(found.summary)
      if (isLost && plot !== item.summary)
        chapterVersions = [createChapterVersion({ ...found, content: '' }), ...chapterVersions]
      chapters = chapters.with(chapters.indexOf(found), next)
    } else {
      const created = createChapterDraftFromOutlineItem(item, context.projectKind)
      chapters = insertByOutline(chapters, created, workspace.outlineItems)
    }
  }
  return { ...workspace, chapterVersions, chapters: inVolumeOrder(chapters, workspace.outlineVolumes) }
}
