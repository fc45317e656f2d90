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

/** Two neighbouring characters as one number: whatever a plan has is sought among millions of them. */
const pairAt = (text: string, at: number) => (text.charCodeAt(at) << 16) | text.charCodeAt(at + 1)

const CHARACTERS = 1 << 16
/** 江请 of 宋江请他 stands in a long book, too, and is no word. A word's characters stand together far oftener than by chance. */
const BY_CHANCE = 10

export type Telling = (text: string) => number

/** Some three of 800 chapters have one such pair, or a dozen two. */
export const TELLS = 2 / 3

/**
 * How much a text tells of what a plan speaks of: 1 for each pair of characters that a single chapter has, next to nothing for
 * one that many have. This says which letter or wound is meant, where a dictionary knows neither 蓝布遗信 nor a name.
 */
export function createTelling(plan: string, chapters: readonly string[]): Telling {
  const weights = new Map<number, number>()
  const begins = new Uint8Array(CHARACTERS)
  for (const [run] of plan.matchAll(/\p{L}{2,}/gu)) {
    for (let at = 0; at + 1 < run.length; at++) {
      weights.set(pairAt(run, at), 1)
      begins[run.charCodeAt(at)] = 1
    }
  }
  function pairsIn(text: string): number[] {
    const found: number[] = []
    for (let at = 0; at + 1 < text.length; at++) {
      if (begins[text.charCodeAt(at)] && weights.has(pairAt(text, at))) found.push(pairAt(text, at))
    }
    return found
  }

  const characters = new Uint32Array(CHARACTERS)
  const [times, places] = [new Map<number, number>(), new Map<number, number>()]
  const count = (counts: Map<number, number>, pair: number) => counts.set(pair, (counts.get(pair) ?? 0) + 1)
  let length = 0
  for (const chapter of chapters) {
    length += chapter.length
    for (let at = 0; at < chapter.length; at++) characters[chapter.charCodeAt(at)]!++
    const pairs = pairsIn(chapter)
    for (const pair of pairs) count(times, pair)
    for (const pair of new Set(pairs)) count(places, pair)
  }
  for (const [pair, found] of times) {
    const byChance = (characters[pair >>> 16]! * characters[pair & (CHARACTERS - 1)]!) / length
    const told = places.get(pair) ?? 1
    const rarity = 1 - Math.log(told) / Math.log(chapters.length + 1)
    // Where a letter matters, it is spoken of more than once.
    weights.set(pair, found < BY_CHANCE * byChance ? 0 : rarity ** 2 * Math.min(1, found / told / 2))
  }
  return (text) => [...new Set(pairsIn(text))].reduce((sum, pair) => sum + (weights.get(pair) ?? 0), 0)
}
