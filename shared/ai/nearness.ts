// Of a long book a prompt takes a part only. What the work at hand speaks of belongs to it.
import { normalizeSearchValue } from '@shared/text/search'
import { hasParticle } from '@shared/text/words'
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

const CHINESE = /\p{Script=Han}{2,}/gu
const WORDS = /(?:(?!\p{Script=Han})[\p{L}\p{N}]){2,}/gu

/** Two neighbouring characters as one number: whatever a plan has is sought among millions of them. */
const pairAt = (text: string, at: number) => (text.charCodeAt(at) << 16) | text.charCodeAt(at + 1)

/** By pairs, as of 蓝布遗信 a dictionary makes four words, and none of a name. */
function thingsOf(plan: string): (text: string) => Set<number | string> {
  const words = [...new Set(plan.match(WORDS))]
  const pairs = new Set<number>()
  for (const [run] of plan.matchAll(CHINESE)) {
    for (let at = 0; at + 2 <= run.length; at++) if (!hasParticle(run.slice(at, at + 2))) pairs.add(pairAt(run, at))
  }
  return (text) => {
    const found = new Set<number | string>(words.filter((word) => text.includes(word)))
    for (let at = 0; at + 2 <= text.length; at++) {
      const pair = pairAt(text, at)
      if (pairs.has(pair)) found.add(pair)
    }
    return found
  }
}

export type Telling = (text: string) => number

/** Some seven of 800 chapters have one such thing, or two of twenty. */
export const TELLS = 1 / 2

/**
 * How much a text tells of what a plan speaks of: 1 for each thing that a single chapter has, next to nothing for one that
 * many have. This says which letter or wound is meant.
 */
export function createTelling(plan: string, chapters: readonly string[]): Telling {
  const thingsIn = thingsOf(plan)
  const counts = new Map<number | string, number>()
  for (const chapter of chapters) for (const thing of thingsIn(chapter)) counts.set(thing, (counts.get(thing) ?? 0) + 1)
  const most = Math.log(chapters.length + 1)
  const weightOf = (thing: number | string) => (1 - Math.log(counts.get(thing) ?? 1) / most) ** 2
  return (text) => [...thingsIn(text)].reduce<number>((sum, thing) => sum + weightOf(thing), 0)
}
