// A novel comes back from its author's word processor with chapters inserted, dropped, renamed and rewritten.
import { ownNameOf, uniquePairs } from '@shared/chapters/reimport'
import { unitNumberOf } from '@shared/outline/next-number'
import type { UnitWords } from '@shared/text/unit-words'
import { inOneScript } from './known-chapters'

interface Titled {
  id: string
  title: string
}

/** A chapter with its plain text. */
export interface TextChapter extends Titled {
  content: string
  /** The file has no heading, so its text may be more than a chapter. */
  isHeadless?: true
}

const sentencesOf = (text: string) =>
  inOneScript(text)
    .split(/[\s。！？!?；;…]+/)
    .filter((sentence) => sentence.length > 1)
const lengthOf = (sentences: readonly string[]) => sentences.reduce((sum, { length }) => sum + length, 0)

/** Imported id → held id, for the chapters that have most of their words in common. */
function matchByText(held: readonly TextChapter[], imported: readonly TextChapter[]): Map<string, string> {
  const lengths = new Map<string, number>()
  /** What several chapters say tells none of them. */
  const homes = new Map<string, string>()
  for (const { id, content } of held) {
    const sentences = sentencesOf(content)
    lengths.set(id, lengthOf(sentences))
    for (const sentence of sentences) homes.set(sentence, (homes.get(sentence) ?? id) === id ? id : '')
  }
  const twins = imported.flatMap(({ id, content }) => {
    const sentences = sentencesOf(content)
    const shared = new Map<string, number>()
    for (const sentence of sentences) {
      const home = homes.get(sentence)
      if (home) shared.set(home, (shared.get(home) ?? 0) + sentence.length)
    }
    const isTwin = ([home, length]: readonly [string, number]) =>
      length > Math.min(lengthOf(sentences), lengths.get(home) ?? 0) / 2
    return [...shared].filter(isTwin).map(([home, length]) => ({ id, home, length }))
  })
  const matches = new Map<string, string>()
  const taken = new Set<string>()
  for (const { id, home } of twins.sort((a, b) => b.length - a.length)) {
    if (matches.has(id) || taken.has(home)) continue
    matches.set(id, home)
    taken.add(home)
  }
  return matches
}

/** What is left, between the same neighbours: by its name there, or by its number, which has moved as theirs have. */
function matchByNeighbours(held: readonly Titled[], imported: readonly Titled[], matches: Map<string, string>): void {
  const places = new Map(held.map(({ id }, place) => [id, place]))
  const taken = new Set(matches.values())
  const placeOf = ({ id }: Titled) => places.get(matches.get(id) ?? '')
  const nextPlaces: (number | undefined)[] = []
  for (const chapter of imported.toReversed()) nextPlaces.unshift(placeOf(chapter) ?? nextPlaces[0])
  let before: { place: number; moved: number } = { place: -1, moved: 0 }
  for (const [at, chapter] of imported.entries()) {
    const number = unitNumberOf(chapter.title)
    const free = held.slice(before.place + 1, nextPlaces[at]).filter(({ id }) => !taken.has(id))
    const name = ownNameOf(chapter)
    const twin =
      placeOf(chapter) === undefined &&
      (free.find((other) => name && ownNameOf(other) === name) ??
        free.find(({ title }) => number && (unitNumberOf(title) ?? Number.NaN) + before.moved === number))
    if (twin) {
      matches.set(chapter.id, twin.id)
      taken.add(twin.id)
    }
    const place = placeOf(chapter)
    if (place === undefined) continue
    const moved = (number ?? 0) - (unitNumberOf(held[place]?.title ?? '') ?? 0)
    before = { place, moved }
  }
}

/**
 * Imported id → id in the book, where the book knows most of the file's chapters by their text or their name. Nothing for
 * any other file: among the next chapters of a book, 第30章 重逢 is not 第3章 重逢.
 */
export function matchRevision(
  held: readonly TextChapter[],
  arriving: readonly TextChapter[],
): Map<string, string> | undefined {
  const imported = arriving.filter(({ isHeadless }) => !isHeadless)
  const matches = matchByText(held, imported)
  const isKnownByText = matches.size > 0
  const taken = new Set(matches.values())
  const free = held.filter(({ id }) => !taken.has(id))
  const unmatched = imported.filter(({ id }) => !matches.has(id))
  for (const [chapter, twin] of uniquePairs(unmatched, free, ownNameOf, ownNameOf)) matches.set(chapter.id, twin.id)
  if (matches.size <= imported.length / 2 || (imported.length === 1 && !isKnownByText)) return undefined
  matchByNeighbours(held, imported, matches)
  return matches
}

const MAX_NAMED = 5

export function listTitles(chapters: readonly Titled[], counter: string): string {
  const names = chapters.slice(0, MAX_NAMED).map(({ title }) => `“${title}”`)
  return names.join('、') + (chapters.length > MAX_NAMED ? `等 ${chapters.length} ${counter}` : '')
}

/**
 * What the author should know before a revision is imported: the chapters that only the file or only the book has. Those
 * before and behind the chapters of the file were not left out of it.
 */
export function describeRevision(
  held: readonly Titled[],
  imported: readonly Titled[],
  matches: ReadonlyMap<string, string>,
  { unit, counter }: Pick<UnitWords, 'unit' | 'counter'>,
): string {
  const replaced = new Set(matches.values())
  const isReplaced = ({ id }: Titled) => replaced.has(id)
  const covered = held.slice(held.findIndex(isReplaced), held.findLastIndex(isReplaced))
  const added = imported.filter(({ id }) => !matches.has(id))
  const left = covered.filter((chapter) => !isReplaced(chapter))
  return [
    `文件是书里正文的修订稿，认出了 ${matches.size} ${counter}。`,
    added.length > 0 && `${listTitles(added, counter)}在书里没有对应的${unit}，会按文件里的位置加入。`,
    left.length > 0 && `文件里没有${listTitles(left, counter)}，仍保留在原处。`,
  ]
    .filter(Boolean)
    .join('')
}

/** What was planned and not written gets the text of its number, which the titles don't tell. */
export const describePlanned = (filled: readonly Titled[], { counter }: Pick<UnitWords, 'counter'>): string =>
  filled.length > 0 ? `${listTitles(filled, counter)}只有计划，还没有写，会用上文件里对应的正文。` : ''
