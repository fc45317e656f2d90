import { clamp } from '../values'

/** In tokens: the rooms of prompts are written for such a window. */
const ORDINARY_WINDOW = 128_000
/** For the rules, the skills, the tools and the answer, which are as long on every line. */
const FIXED_TOKENS = 16_000
const LEAST_SHARE = 0.1

/** Of a long book's hundreds, a prompt prints the cards of the nearest. */
export const MAX_TOLD_CHARACTERS = 8

/** Characters as a line with this window has them. A larger one takes no more: it would be paid for each time. */
export function roomIn(contextWindow = ORDINARY_WINDOW, characters: number): number {
  const share = (contextWindow - FIXED_TOKENS) / (ORDINARY_WINDOW - FIXED_TOKENS)
  return Math.floor(characters * clamp(share, LEAST_SHARE, 1))
}

/** The same for a text that a request holds little else than. */
export const textRoomIn = (contextWindow = ORDINARY_WINDOW, characters: number): number =>
  clamp(contextWindow - FIXED_TOKENS, FIXED_TOKENS / 4, characters)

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

/** To what length texts that share a room must be cut. The short ones leave theirs to the others. */
export function evenLimit(texts: readonly string[], characters: number): number {
  const lengths = texts.map(({ length }) => length).sort((a, b) => a - b)
  let room = characters
  for (const [index, length] of lengths.entries()) {
    const share = Math.floor(room / (lengths.length - index))
    if (length > share) return share
    room -= length
  }
  return Number.POSITIVE_INFINITY
}

const LEFT_OUT = /（中间约 (\d+) 字没有列出）/g

/** A text may come here cut already. */
function withoutMiddle(text: string, head: string, tail: string): string {
  const middle = text.slice(head.length, text.length - tail.length)
  const earlier = [...middle.matchAll(LEFT_OUT)].reduce((sum, [, count]) => sum + Number(count), 0)
  return `${head}\n\n（中间约 ${middle.length + earlier} 字没有列出）\n\n${tail}`
}

/** A long chapter's beginning, and more of its end, where the writing goes on. */
export function chapterWithin(text: string, characters: number): string {
  if (text.length <= characters) return text
  const opening = Math.round(characters / 4)
  return withoutMiddle(text, text.slice(0, opening), text.slice(opening - characters))
}

const LONGEST_LINE = 200

/** A long note's beginning and end, in whole lines: what is new stands at its end. */
export function noteWithin(text: string, characters: number): string {
  if (text.length <= characters) return text
  const half = Math.max(1, Math.floor(characters / 2))
  const head = text.slice(0, half).replace(new RegExp(`\\n[^\\n]{0,${LONGEST_LINE}}$`), '')
  const tail = text.slice(-half).replace(new RegExp(`^[^\\n]{0,${LONGEST_LINE}}\\n`), '')
  return withoutMiddle(text, head, tail)
}

/** Several notes in one room: a long one takes what those leave that are short. */
export function notesWithin<Note extends { content: string }>(notes: readonly Note[], characters: number): Note[] {
  const limit = evenLimit(
    notes.map(({ content }) => content),
    characters,
  )
  return notes.map((note) => ({ ...note, content: noteWithin(note.content, limit) }))
}
