import { numberOf } from '@shared/outline/next-number'
import type { OutlineItem } from '@shared/outline/types'
import { isStandIn, writtenText } from '@shared/stand-ins/texts'
import { readUnitTitle } from '@shared/text/unit-titles'
import { cachedFor, trimmedText, uniqueTrimmedList } from '@shared/values'
import type { ChapterRecord } from './types'

type Titled = Pick<OutlineItem, 'id' | 'title'>

/** The whole text: 暂无证据，沈砚只能… tells what happens. */
const SAYS_NOTHING = /^(?:待\s*(?:AI\s*)?生成|暂无|无)(?:(?:章节|分集|剧情)?(?:内容|摘要|集纲|章纲|大纲|梗概))?[。.…]*$/

/** Whether a summary gives a writer nothing to work from. It may be the author's: only `isStandIn` may be replaced. */
export function isPlaceholderSummary(summary: unknown): boolean {
  const text = trimmedText(summary)
  return isStandIn(text) || SAYS_NOTHING.test(text)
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

export interface ToldPlot {
  summary: string
  /** Of a written chapter that may have left it. */
  isPlan?: true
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
