// How much of a text's wording another one has.
import { toSimplified } from './script'

/** How many characters two texts share at their beginning, and how many more at their end. */
export function sharedEnds(one: string, other: string) {
  const shorter = Math.min(one.length, other.length)
  let start = 0
  while (start < shorter && one[start] === other[start]) start++
  let end = 0
  while (end < shorter - start && one.at(-1 - end) === other.at(-1 - end)) end++
  return { start, end }
}

/** What is left of a text when only its words are compared, in whichever script. */
export const lettersOf = (text: string): string => toSimplified(text).replace(/[^\p{L}\p{N}]+/gu, '')

/** Every two characters that stand side by side. */
export const pairsOf = (text: string): Set<string> =>
  new Set(Array.from({ length: text.length - 1 }, (_, at) => text.slice(at, at + 2)))

/** How much of a piece stands in another one. */
export function shareOfPairs(piece: string, other: string): number {
  const [wanted, given] = [pairsOf(piece), pairsOf(other)]
  return [...wanted].filter((pair) => given.has(pair)).length / wanted.size
}

const MIN_WEIGHED_LENGTH = 20

/** Whether less than half of a text goes on in the next. One of a few words is nothing to weigh. */
export function losesMost(text: string, next: string): boolean {
  const letters = lettersOf(text)
  return letters.length >= MIN_WEIGHED_LENGTH && shareOfPairs(letters, lettersOf(next)) < 1 / 2
}
