// Where the chapters or outline items that a file brings stand among those of a book.
import { insertIntoVolumeSection } from '@shared/outline/items'
import type { InVolume } from '@shared/outline/volumes'
import { groupBy } from '@shared/values'

/** Each new entry stands behind the one before it in the file, else before the next one there that the book has. */
export function placeAsInFile<T extends InVolume>(held: readonly T[], inFile: readonly T[]): T[] {
  let entries = [...held]
  for (const [at, entry] of inFile.entries()) {
    if (held.includes(entry)) continue
    const isBeside = ({ volumeId }: T) => volumeId === entry.volumeId
    const before = inFile.slice(0, at).findLast(isBeside)
    const next = before ? undefined : inFile.slice(at + 1).find((other) => isBeside(other) && held.includes(other))
    if (before) entries.splice(entries.indexOf(before) + 1, 0, entry)
    else if (next) entries.splice(entries.indexOf(next), 0, entry)
    else entries = insertIntoVolumeSection(entries, entry)
  }
  return entries
}

/**
 * Those whose key the file has change places among each other until they stand as it has them in their volumes. The
 * others stay.
 */
export function inFileOrder<T extends InVolume>(
  entries: readonly T[],
  keys: readonly string[],
  keyOf: (entry: T) => string,
): T[] {
  const places = new Map(keys.map((key, place) => [key, place]))
  const placeOf = (entry: T) => places.get(keyOf(entry)) ?? -1
  const known = entries.filter((entry) => placeOf(entry) >= 0).sort((a, b) => placeOf(a) - placeOf(b))
  const byVolume = groupBy(known, ({ volumeId }) => volumeId)
  return entries.map((entry) => (placeOf(entry) >= 0 && byVolume.get(entry.volumeId)?.shift()) || entry)
}
