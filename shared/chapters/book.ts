// A book is stored as two lists, its chapters and the items of its plan. Whoever asks what one says of the other asks here.
import type { OutlineItem } from '@shared/outline/types'
import { writtenText } from '@shared/stand-ins/texts'
import { cachedFor, groupBy, trimmedText } from '@shared/values'
import { chaptersOfBook } from './conflict-copy'
import { isPlaceholderSummary, plannedRange, type ToldPlot } from './outline-summary'
import { isOfText, type Renamed, storedMark } from './source-mark'
import type { ChapterRecord } from './types'

type Tied = Pick<ChapterRecord, 'id' | 'outlineItemId'>

function firstWritten(...records: ({ summary: string } | undefined)[]): string {
  const summaries = records.map((record) => trimmedText(record?.summary))
  return summaries.find((summary) => !isPlaceholderSummary(summary)) ?? summaries.find(Boolean) ?? ''
}

// A list is replaced, never changed, so each is read once. Whoever builds one asks when it is done.
const itemsById = cachedFor((items: readonly OutlineItem[]) => new Map(items.map((item) => [item.id, item])))
const chaptersByItem = cachedFor((chapters: readonly ChapterRecord[]) =>
  groupBy(chaptersOfBook(chapters), ({ outlineItemId }) => outlineItemId),
)

interface Lists {
  chapters: readonly ChapterRecord[]
  outlineItems: readonly OutlineItem[]
}

/** Of the store, or of any workspace. The copy of a deleted chapter may ask, but is never an answer. */
export function bookOf({ chapters, outlineItems }: Lists) {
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

  return { itemOf, nearestItemOf, ownItemOf, chapterOf, tellersOf, nameInText, summaryOf, plotOf, toldPlotOf }
}
