// A book is stored as two lists, its chapters and the items of its plan. Whoever asks what one says of the other asks here.
// Which chapters stand beside one, `neighboursOf` tells: a copy may stand between them.
import { hasLowerNumber, numberOf, unitNumbers, volumesCountOn } from '@shared/outline/next-number'
import type { OutlineItem } from '@shared/outline/types'
import { writtenText } from '@shared/stand-ins/texts'
import { hasOwnName } from '@shared/text/episode-titles'
import { stripImportedLinePrefix } from '@shared/text/headings'
import { isEpilogue } from '@shared/text/unit-names'
import { withNumber, withUnitRange } from '@shared/text/unit-titles'
import { cachedFor, groupBy, trimmedText, uniqueTrimmedList } from '@shared/values'
import { chaptersOfBook } from './conflict-copy'
import { isPlaceholderSummary, plannedRange, type ToldPlot, toldSummary } from './outline-summary'
import { isOfText, type Renamed, storedMark } from './source-mark'
import type { ChapterRecord } from './types'

type Tied = Pick<ChapterRecord, 'id' | 'outlineItemId'>
type Plot = Pick<OutlineItem, 'id' | 'title' | 'conflict' | 'summary'>

function firstWritten(...records: ({ summary: string } | undefined)[]): string {
  const summaries = records.map((record) => trimmedText(record?.summary))
  return summaries.find((summary) => !isPlaceholderSummary(summary)) ?? summaries.find(Boolean) ?? ''
}

// A list is replaced, never changed, so each is read once. Whoever builds one asks when it is done.
const itemsById = cachedFor((items: readonly OutlineItem[]) => new Map(items.map((item) => [item.id, item])))
const chaptersByItem = cachedFor((chapters: readonly ChapterRecord[]) =>
  groupBy(chaptersOfBook(chapters), ({ outlineItemId }) => outlineItemId),
)

export interface Book {
  chapters: readonly ChapterRecord[]
  outlineItems: readonly OutlineItem[]
}

/** Of the store, or of any workspace. The copy of a deleted chapter may ask, but is never an answer. */
export function bookOf({ chapters, outlineItems }: Book) {
  /** The item that the chapter tells. Its id alone says so: `linkNewcomers` has found it when one of the two came in. */
  const itemOf = (chapter?: Pick<Tied, 'outlineItemId'>) => itemsById(outlineItems).get(chapter?.outlineItemId ?? '')

  /** The chapters that tell the item, in the order of the book. */
  function tellersOf(itemId: string, exceptId?: string): ChapterRecord[] {
    const tellers = itemId ? chaptersByItem(chapters).get(itemId) : undefined
    return tellers?.filter(({ id }) => id !== exceptId) ?? []
  }

  /** The chapter that tells the item: the first of several. */
  const chapterOf = (itemId: string) => tellersOf(itemId)[0]

  /** What an author calls an item whose chapter has another title: 第5章：对质 may tell 第4章：对质 of the plan. */
  function nameInText({ id, title }: Pick<OutlineItem, 'id' | 'title'>): string {
    const names = tellersOf(id).map((chapter) => chapter.title)
    return names.every((name) => name === title) ? '' : `正文中是“${names.join('、')}”`
  }

  /** Those that no item has planned. */
  const unplannedChapters = () => chaptersOfBook(chapters).filter((chapter) => !itemOf(chapter))

  /** The chapter's own item, else that of the nearest chapter before it in its volume. */
  function nearestItemOf(chapter?: ChapterRecord): OutlineItem | undefined {
    const book = chaptersOfBook(chapters, chapter?.id)
    const upToIt = book.slice(0, book.findIndex(({ id }) => id === chapter?.id) + 1)
    return itemOf(upToIt.findLast((each) => each.volumeId === chapter?.volumeId && itemOf(each)))
  }

  /** The item that tells this chapter alone, so that both have one summary. */
  function ownItemOf(chapter: Tied): OutlineItem | undefined {
    const item = itemOf(chapter)
    return item && !plannedRange(item) && tellersOf(item.id, chapter.id).length === 0 ? item : undefined
  }

  /** As its author reads it: the summary of its own item, else the chapter's, else that of an item that it shares. */
  function summaryOf(chapter: ChapterRecord): string {
    const item = itemOf(chapter)
    // Of 第11-20章 each chapter would tell what happens in all of them.
    return firstWritten(ownItemOf(chapter), chapter, item && !plannedRange(item) ? item : undefined)
  }

  /** The summary as a prompt may tell it: a model would take an import's note, or the studio's stand-in, for what happens. */
  const plotOf = (chapter: ChapterRecord): string => writtenText(summaryOf(chapter))

  /**
   * What happens in the chapter, for those who write on from it: the summary of its text as it is, else what was planned.
   * In the place of a text that is not at hand stands what is known of it. Whoever knows nothing takes a summary of it for one
   * of today.
   */
  function toldPlotOf(chapter: ChapterRecord, text?: string | { hasOldSummary: boolean }, renamed?: Renamed): ToldPlot {
    const mark = storedMark(chapter.summarySource)
    const isOld = typeof text === 'string' ? !isOfText(mark, text, renamed) : text?.hasOldSummary
    const own = mark && !isOld ? writtenText(chapter.summary) : ''
    if (own) return { summary: own }
    const summary = plotOf(chapter)
    return { summary, ...(summary && text && { isPlan: true }) }
  }

  /**
   * The plan under the names and numbers that its chapters bear today: the text may count one more by now. What has no chapter
   * yet counts on with them, and behind all that is told also with what nobody has planned. Where volumes count anew, each does
   * so alone.
   */
  function presentPlan(): OutlineItem[] {
    const isOneCount = [outlineItems, chapters].every(volumesCountOn)
    const countOf = ({ volumeId }: Pick<OutlineItem, 'volumeId'>) => (isOneCount ? '' : volumeId)
    return [...groupBy(outlineItems, countOf)].flatMap(([count, listed]) => {
      const taken = new Set(unitNumbers(chapters.filter((chapter) => countOf(chapter) === count)))
      const lastTold = listed.findLastIndex(({ id }) => chapterOf(id))
      let [planned, present] = [0, 0]
      return listed.map((item, at) => {
        const { first = 0, last = first } = plannedRange(item) ?? { first: numberOf(item) }
        if (!first) return item
        const tellers = tellersOf(item.id)
        const own = unitNumbers(tellers)
        // Whoever has numbered the rest of his plan anew has counted the inserted ones already.
        // One that was put off still bears a number that the text has given to another.
        const isNext = first >= planned || (taken.has(first) && own.length === 0)
        const counted = isNext ? Math.max(first + Math.min(0, present - planned), present + 1) : first
        // Of a range, the first chapters may not be there yet.
        let start = last > first ? Math.min(counted, ...own) : (own[0] ?? counted)
        const until = own[0] ?? (lastTold >= 0 && at > lastTold ? Number.POSITIVE_INFINITY : 0)
        while (start < until && taken.has(start)) start++
        const end = Math.max(start + last - first, ...own)
        planned = Math.max(planned, last)
        present = Math.max(present, end)
        const named = own.length === 1 && tellers.find((chapter) => numberOf(chapter) && hasOwnName(chapter.title))
        const title = last > first ? withUnitRange(item.title, start, end) : withNumber((named || item).title, start)
        return title === item.title ? item : { ...item, title }
      })
    })
  }

  const presentItem = (itemId: string) => presentPlan().find(({ id }) => id === itemId)

  /** The plan as the text tells it: chapters may have been moved. What has none yet stays behind what was planned before it. */
  function inOrderOfText(items: readonly OutlineItem[] = presentPlan()): OutlineItem[] {
    const told = new Map(chaptersOfBook(chapters).map(({ outlineItemId }, at) => [outlineItemId, at]))
    let last = -1
    const places = items.map((item) => {
      const place = told.get(item.id) ?? last
      last = Math.max(last, place)
      return { item, place }
    })
    return places.sort((a, b) => a.place - b.place).map(({ item }) => item)
  }

  /** Prompts print six items: those around the chapter. From the volume before its own, only what is still to be written. */
  function planAround(chapter: ChapterRecord | undefined, plan: readonly OutlineItem[] = presentPlan()) {
    if (!chapter) return plan.slice(0, 6)
    const isEnd = isEpilogue(chapter.title)
    const homeOf = (one: ChapterRecord) => (itemOf(one) ?? one).volumeId
    const upToIt = isEnd ? chapters.slice(0, chapters.findIndex(({ id }) => id === chapter.id) + 1) : []
    // Where its volume has no plan, it ends what was told before it: others may be planned behind it.
    const volumeId = upToIt.map(homeOf).findLast((id) => plan.some((item) => item.volumeId === id)) ?? homeOf(chapter)
    const items = inOrderOfText(plan.filter((item) => item.volumeId === volumeId))
    const book = bookOf({ chapters, outlineItems: items })
    const nearest = isEnd && !itemOf(chapter) ? items.at(-1) : book.nearestItemOf(chapter)
    const own = chaptersOfBook(chapters, chapter.id).filter((each) => each.volumeId === chapter.volumeId)
    const place = own.findIndex(({ id }) => id === chapter.id)
    const position = Math.max(0, nearest ? items.indexOf(nearest) : Math.min(place, items.length - 1))
    const numbers = new Set(own.map(numberOf))
    // What nobody has written before it has happened only if it is ticked off, or its number was left free, to be written later.
    const isFree = (item: OutlineItem) =>
      (isEnd || hasLowerNumber(item.title, nearest?.title ?? '')) && !numbers.has(numberOf(item))
    const hasHappened = (item: OutlineItem) => !nearest || chapterOf(item.id) || item.status === 'done' || isFree(item)
    const behind = plan.slice(plan.findLastIndex((item) => item.volumeId === volumeId) + 1)
    const ahead = plan.slice(0, nearest ? plan.findIndex((item) => item.volumeId === volumeId) : 0)
    const before = [...ahead.filter(({ id }) => !chapterOf(id)), ...items.slice(0, position)].filter(hasHappened)
    // What has no chapter is told nowhere else: two may have been joined.
    const isNeeded = (item: OutlineItem) => item === before.at(-1) || !chapterOf(item.id)
    const told = new Set(before.toSorted((a, b) => Number(isNeeded(a)) - Number(isNeeded(b))).slice(-3))
    return [...before.filter((item) => told.has(item)), ...[...items.slice(position), ...behind].slice(0, 3)]
  }

  /** Items as they have come to pass: `toldOf` says what happens in a chapter, if that is written. */
  function withOutcomes<Item extends Plot>(
    items: readonly Item[],
    toldOf: (chapter: ChapterRecord) => ToldPlot | undefined,
  ): Item[] {
    return items.map((item) => {
      // Of one that was split, each part tells its own.
      const told = plannedRange(item) ? [] : tellersOf(item.id).map(toldOf)
      // An imported node has its first sentence for a conflict, which would be told twice.
      const conflict = stripImportedLinePrefix(item.summary).startsWith(item.conflict) ? '' : item.conflict
      if (!told.some((part) => part?.summary)) return { ...item, conflict }
      const summaries = told.map((part) => (part?.summary ? toldSummary(part) : writtenText(item.summary)))
      const isPast = told.every((part) => part?.summary && !part.isPlan)
      // Few authors tick off what they have written.
      const status = told.every((part) => part?.summary) && { status: 'done' }
      return { ...item, ...status, summary: uniqueTrimmedList(summaries).join('\n'), conflict: isPast ? '' : conflict }
    })
  }

  return {
    ...{ itemOf, nearestItemOf, ownItemOf, chapterOf, tellersOf, unplannedChapters, summaryOf, plotOf, toldPlotOf },
    ...{ presentPlan, presentItem, inOrderOfText, planAround, withOutcomes, nameInText },
  }
}
