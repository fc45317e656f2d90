import { numberOf } from '@shared/outline/next-number'
import type { OutlineItem } from '@shared/outline/types'
import { isStandIn, writtenText } from '@shared/stand-ins/texts'
import { readUnitTitle } from '@shared/text/unit-titles'
import { cachedFor, trimmedText, uniqueTrimmedList } from '@shared/values'
import { chaptersOfBook } from './conflict-copy'
import { isOfText, type Renamed, storedMark } from './source-mark'
import type { ChapterRecord } from './types'

type Titled = Pick<OutlineItem, 'id' | 'title'>
type Telling = Pick<ChapterRecord, 'id' | 'outlineItemId' | 'title'>
type Summarized = { summary?: string } | null | undefined

/** The whole text: 暂无证据，沈砚只能… tells what happens. */
const SAYS_NOTHING = /^(?:待\s*(?:AI\s*)?生成|暂无|无)(?:(?:章节|分集|剧情)?(?:内容|摘要|集纲|章纲|大纲|梗概))?[。.…]*$/

/** Whether a summary gives a writer nothing to work from. It may be the author's: only `isStandIn` may be replaced. */
export function isPlaceholderSummary(summary: unknown): boolean {
  const text = trimmedText(summary)
  return isStandIn(text) || SAYS_NOTHING.test(text)
}

/** The item that the chapter tells. Its id alone says so: `linkNewcomers` has found it when one of the two came in. */
export function resolveChapterOutlineItem<Item extends Titled>(
  chapter: Pick<ChapterRecord, 'outlineItemId'> | null | undefined,
  outlineItems: readonly Item[],
): Item | null {
  return outlineItems.find(({ id }) => id === chapter?.outlineItemId) ?? null
}

/** The chapter that tells the item: the first of several. */
export const chapterTelling = <Chapter extends Pick<ChapterRecord, 'outlineItemId' | 'title'>>(
  itemId: string,
  chapters: readonly Chapter[],
): Chapter | undefined => chaptersOfBook(chapters.filter(({ outlineItemId }) => itemId && outlineItemId === itemId))[0]

/** The same for many items. */
export function linkChapters(chapters: readonly ChapterRecord[]) {
  const linked = new Map(
    chaptersOfBook(chapters)
      .toReversed()
      .map((chapter) => [chapter.outlineItemId, chapter]),
  )
  return ({ id }: Pick<OutlineItem, 'id'>) => linked.get(id)
}

/** The numbers of the chapters that an item tells together, as 第11-20章 and 11-20章 do. */
export const plannedRange = cachedFor(({ title }: Pick<Titled, 'title'>) => {
  const { number, last } = readUnitTitle(title) ?? readUnitTitle(`第${title.trim()}`) ?? {}
  return number && last ? { first: number, last } : undefined
})

export const tellsNumber = (item: Pick<Titled, 'title'>, number: number): boolean => {
  const range = plannedRange(item)
  return range ? number >= range.first && number <= range.last : numberOf(item) === number
}

function firstWritten(...records: Summarized[]): string {
  const summaries = records.map((record) => trimmedText(record?.summary))
  return summaries.find((summary) => !isPlaceholderSummary(summary)) ?? summaries.find(Boolean) ?? ''
}

export const othersTelling = (itemId: string, chapterId: string, chapters: readonly Telling[]): Telling[] =>
  chaptersOfBook(chapters.filter(({ id, outlineItemId }) => outlineItemId === itemId && id !== chapterId))

/**
 * Whether the item tells this chapter alone, so that both have one summary. One that is split over several chapters
 * tells all of them.
 */
export function tellsChapterAlone(
  item: Titled | null | undefined,
  chapter: Pick<ChapterRecord, 'id' | 'outlineItemId'>,
  chapters: readonly Telling[],
): boolean {
  if (!item || item.id !== chapter.outlineItemId || plannedRange(item)) return false
  return othersTelling(item.id, chapter.id, chapters).length === 0
}

export function resolveChapterOutlineSummaryFromItems(
  chapter: ChapterRecord | null | undefined,
  outlineItems: readonly (Titled & Pick<OutlineItem, 'summary'>)[],
  chapters: readonly Telling[],
): string {
  const item = resolveChapterOutlineItem(chapter, outlineItems)
  // Else each of its chapters would tell what happens in all of them.
  if (item && plannedRange(item)) return firstWritten(chapter)
  return chapter && tellsChapterAlone(item, chapter, chapters)
    ? firstWritten(item, chapter)
    : firstWritten(chapter, item)
}

/** The summary as a prompt may tell it: a model would take an import's note, or the studio's stand-in, for what happens. */
export const resolveChapterPlot = (...place: Parameters<typeof resolveChapterOutlineSummaryFromItems>): string =>
  writtenText(resolveChapterOutlineSummaryFromItems(...place))

export interface ToldPlot {
  summary: string
  /** Of a written chapter that may have left it. */
  isPlan?: true
}

/**
 * What happens in the chapter, for those who write on from it: the summary of its text as it is, else what was planned.
 * In the place of a text that is not at hand stands what is known of it. Whoever knows nothing takes a summary of it for one
 * of today.
 */
export function resolveToldPlot(
  chapter: ChapterRecord,
  outlineItems: Parameters<typeof resolveChapterPlot>[1],
  chapters: Parameters<typeof resolveChapterPlot>[2],
  text?: string | { hasOldSummary: boolean },
  renamed?: Renamed,
): ToldPlot {
  const mark = storedMark(chapter.summarySource)
  const isOld = typeof text === 'string' ? !isOfText(mark, text, renamed) : text?.hasOldSummary
  const own = mark && !isOld ? writtenText(chapter.summary) : ''
  if (own) return { summary: own }
  const summary = resolveChapterPlot(chapter, outlineItems, chapters)
  return { summary, ...(summary && text && { isPlan: true }) }
}

/** As later chapters hear it: what was planned may never have come to pass. */
export function toldSummary({ summary, isPlan }: { summary?: unknown; isPlan?: unknown }): string {
  const text = trimmedText(summary)
  return isPlan === true && text ? `（原计划，正文可能已改）${text}` : text
}

/** An imported node has its first sentence for a conflict, which would be told twice. */
const conflictBeside = ({ conflict, summary }: Pick<OutlineItem, 'conflict' | 'summary'>) =>
  summary.startsWith(conflict) ? '' : conflict

/** The plan as it has come to pass: of an item whose chapter is written, `toldOf` says what happens there. */
export function withOutcomes<Item extends OutlineItem>(
  items: readonly Item[],
  chapters: readonly ChapterRecord[],
  toldOf: (chapter: ChapterRecord) => ToldPlot | undefined,
): Item[] {
  return items.map((item) => {
    // Of one that was split, each part tells its own.
    const parts = plannedRange(item) ? [] : chapters.filter(({ outlineItemId }) => outlineItemId === item.id)
    const told = parts.map(toldOf)
    const conflict = conflictBeside(item)
    if (!told.some((part) => part?.summary)) return { ...item, conflict }
    const summaries = told.map((part) => (part?.summary ? toldSummary(part) : writtenText(item.summary)))
    const isPast = told.every((part) => part?.summary && !part.isPlan)
    return { ...item, summary: uniqueTrimmedList(summaries).join('\n'), conflict: isPast ? '' : conflict }
  })
}
