// Which chapters of a file the book holds already, whatever they and their people are called there.
import { textFingerprint } from '@shared/text/fingerprint'
import { toSimplified } from '@shared/text/script'

interface WithText {
  id: string
  content: string
}

/**
 * Between any two signs: a script names somebody on each line, and a revision may have changed all names. The names
 * themselves, like the places, stand in any other episode as well. A book may come back in the other script, too.
 */
const clausesOf = (text: string) =>
  toSimplified(text)
    .split(/[\p{P}\p{S}\s]+/u)
    .filter(({ length }) => length > 3)
const linesOf = (text: string) =>
  toSimplified(text)
    .replace(/[“”‘’「」『』]/g, '')
    .split('\n')
    .flatMap((line) => line.trim() || [])

const lengthOf = (clauses: readonly string[]) => clauses.reduce((sum, { length }) => sum + length, 0)

/** Of what a single chapter says. Two of one book have next to nothing of that in common, however much is polished. */
const LEAST_SHARED = 0.3
/** Of the longer one: 第二天早上 stands in many chapters, and may be all that one of the book has so far. */
const LEAST_OF_LONGER = 0.05

/** Each imported chapter with the held ones that tell the same, and how much of it. */
export function findTwins(held: readonly WithText[], imported: readonly WithText[]) {
  const lengths = new Map<string, number>()
  /** What several chapters say tells none of them. */
  const homes = new Map<string, string>()
  /** After an export from before a chapter was split has come back, the part stands there beside the whole. */
  const wholes = new Map<string, string>()
  for (const { id, content } of held) {
    const clauses = clausesOf(content)
    lengths.set(id, lengthOf(clauses))
    wholes.set(textFingerprint(clauses.join()), id)
    for (const clause of clauses) homes.set(clause, (homes.get(clause) ?? id) === id ? id : '')
  }
  return imported.flatMap(({ id, content }) => {
    const clauses = clausesOf(content)
    const shared = new Map<string, number>()
    for (const clause of clauses) {
      const home = homes.get(clause)
      if (home) shared.set(home, (shared.get(home) ?? 0) + clause.length)
    }
    const same = wholes.get(textFingerprint(clauses.join()))
    if (same && clauses.length > 0) shared.set(same, lengthOf(clauses))
    const isTwin = ([home, length]: readonly [string, number]) => {
      const both = [lengthOf(clauses), lengths.get(home) ?? 0]
      return length > Math.max(Math.min(...both) * LEAST_SHARED, Math.max(...both) * LEAST_OF_LONGER)
    }
    return [...shared].filter(isTwin).map(([home, length]) => ({ id, home, length }))
  })
}

/** The ids of the imported chapters that the book holds, be it several times. */
export function findKnownChapters(
  held: readonly WithText[],
  imported: readonly WithText[],
  twins = findTwins(held, imported),
): Set<string> {
  const known = new Set(twins.map(({ id }) => id))
  const others = imported.filter(({ id }) => !known.has(id))
  const lines = new Set(others.length > 0 ? held.flatMap(({ content }) => linesOf(content)) : [])
  for (const { id, content } of others) {
    const own = linesOf(content)
    if (lengthOf(own.filter((line) => lines.has(line))) > lengthOf(own) / 2) known.add(id)
  }
  return known
}
