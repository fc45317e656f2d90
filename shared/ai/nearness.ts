// Of a long book a prompt takes a part only. What the work at hand speaks of belongs to it.
import { normalizeSearchValue } from '@shared/text/search'
import { highestFirst } from './context-budget'

/** The nearest first: what the author asks and edits, then what stands around it. */
export type WorkTexts = readonly (string | null | undefined)[]

/** By the first text that counts any, then by how many. 0 when none does. */
export function nearnessOf<Text>(texts: readonly Text[], countIn: (text: Text) => number): number {
  for (const [index, text] of texts.entries()) {
    const count = countIn(text)
    if (count > 0) return texts.length - index - 1 / (count + 1)
  }
  return 0
}

/** How near a record of that name is. */
export function nearnessIn(work: WorkTexts): (name: string) => number {
  const texts = work.map((text) => normalizeSearchValue(text ?? ''))
  return (name) => {
    const called = normalizeSearchValue(name)
    return called ? nearnessOf(texts, (text) => text.split(called).length - 1) : 0
  }
}

/** Where a request has room for so many entries: first those that the work names, then the author's order. */
export function nearestEntries<Entry extends { title: string }>(
  entries: readonly Entry[],
  work: WorkTexts,
  count: number,
): Entry[] {
  const nearness = nearnessIn(work)
  return highestFirst(entries, ({ title }) => nearness(title)).slice(0, count)
}
