// How much of a text's wording another one has.

/** How many characters two texts share at their beginning, and how many more at their end. */
export function sharedEnds(one: string, other: string) {
  const shorter = Math.min(one.length, other.length)
  let start = 0
  while (start < shorter && one[start] === other[start]) start++
  let end = 0
  while (end < shorter - start && one.at(-1 - end) === other.at(-1 - end)) end++
  return { start, end }
}

/** Every two characters that stand side by side. */
export const pairsOf = (characters: readonly string[]) =>
  new Set(characters.slice(1).map((second, at) => `${characters[at]}${second}`))

const MIN_WEIGHED_LENGTH = 20
const spoken = (text: string) => [...text.replace(/[\s\p{P}]/gu, '')]

/** Whether less than half of a text goes on in the next. One of a few words is nothing to weigh. */
export function losesMost(text: string, next: string): boolean {
  const characters = spoken(text)
  if (characters.length < MIN_WEIGHED_LENGTH) return false
  const [held, kept] = [pairsOf(characters), pairsOf(spoken(next))]
  return [...held].filter((pair) => kept.has(pair)).length < held.size / 2
}
