/** The entries nearest to `place` that fit into so many characters of JSON, in their order. */
export function nearestWithin<Entry>(entries: readonly Entry[], place: number, characters: number): Entry[] {
  const distances = entries.map((entry, index) => ({ entry, distance: Math.abs(index - place) }))
  const kept = new Set<Entry>()
  let room = characters
  for (const { entry } of distances.sort((a, b) => a.distance - b.distance)) {
    room -= JSON.stringify(entry).length
    if (room < 0) break
    kept.add(entry)
  }
  return entries.filter((entry) => kept.has(entry))
}

/** A long chapter's beginning, and more of its end, where the writing goes on. */
export function chapterWithin(text: string, characters: number): string {
  if (text.length <= characters) return text
  const opening = Math.round(characters / 4)
  const [head, tail] = [text.slice(0, opening), text.slice(opening - characters)]
  return `${head}\n\n（中间约 ${text.length - characters} 字没有列出）\n\n${tail}`
}
