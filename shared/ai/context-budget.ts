type Rank<Entry> = (entry: Entry, index: number) => number

export function highestFirst<Entry>(entries: readonly Entry[], rank: Rank<Entry>): Entry[] {
  const ranked = entries.map((entry, index) => ({ entry, rank: rank(entry, index) }))
  return ranked.sort((a, b) => b.rank - a.rank).map(({ entry }) => entry)
}

/** The highest entries that fit into so many characters of JSON, in their order. One that is longer hides none of the others. */
export function highestWithin<Entry>(entries: readonly Entry[], rank: Rank<Entry>, characters: number): Entry[] {
  const kept = new Set<Entry>()
  let room = characters
  for (const entry of highestFirst(entries, rank)) {
    const { length } = JSON.stringify(entry)
    if (length > characters) continue
    room -= length
    if (room < 0) break
    kept.add(entry)
  }
  return entries.filter((entry) => kept.has(entry))
}

/** The same of those nearest to `place`. */
export const nearestWithin = <Entry>(entries: readonly Entry[], place: number, characters: number): Entry[] =>
  highestWithin(entries, (_, index) => -Math.abs(index - place), characters)

/** A long chapter's beginning, and more of its end, where the writing goes on. */
export function chapterWithin(text: string, characters: number): string {
  if (text.length <= characters) return text
  const opening = Math.round(characters / 4)
  const [head, tail] = [text.slice(0, opening), text.slice(opening - characters)]
  return `${head}\n\n（中间约 ${text.length - characters} 字没有列出）\n\n${tail}`
}
