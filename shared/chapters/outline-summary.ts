import { numberOf } from '@shared/outline/next-number'
import type { OutlineItem } from '@shared/outline/types'
import { isStandIn } from '@shared/stand-ins/texts'
import { readUnitTitle } from '@shared/text/unit-titles'
import { cachedFor, trimmedText } from '@shared/values'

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

/** A plan without what requests say beside it, which a model copies along. */
export const withoutAsides = (summary: string): string =>
  summary.replace(/^(?:（(?:原计划，正文可能已改|正文中是“.*?”)）)+|（正文结尾：.*）$/gm, '')

/** As later chapters hear it: what was planned may never have come to pass. */
export function toldSummary({ summary, isPlan }: { summary?: unknown; isPlan?: unknown }): string {
  const text = trimmedText(summary)
  return isPlan === true && text ? `（原计划，正文可能已改）${text}` : text
}
