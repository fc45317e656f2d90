// Where the author's selection stands, so that an edit of words that recur changes the ones that were meant.
import { findFlexibleTextRanges, type TextRange } from '@shared/text/flexible-range'
import { LAYOUT } from '@shared/text/plain-text'
import { escapeRegExp } from '@shared/text/search'
import { asRecord, asText } from '@shared/values'

/** A range of a text. */
interface SelectedPlace extends TextRange {
  text: string
}

/** Nothing when the author has selected nothing. */
export function selectedPlaceOf(context: { selectedText?: unknown; textAroundSelection?: unknown }) {
  const selected = asText(context.selectedText)
  if (!selected || !context.textAroundSelection) return undefined
  const { prefixText, suffixText } = asRecord(context.textAroundSelection)
  const start = asText(prefixText).length
  const text = asText(prefixText) + selected + asText(suffixText)
  return { text, start, end: start + selected.length }
}

/** The offsets of all that the different forms of a text have in common. */
function lettersOf(text: string): number[] {
  return [...text.replace(LAYOUT, ' ').matchAll(/\S/g)].map(({ index }) => index)
}

/** The same place in the text as it is now. All that has changed in between counts as one replacement. */
export function placeInText(place: SelectedPlace, text: string): SelectedPlace {
  const [before, after] = [lettersOf(place.text), lettersOf(text)]
  const isSame = (one = -1, other = -1) => place.text.charAt(one) === text.charAt(other)
  const shorter = Math.min(before.length, after.length)
  let head = 0
  while (head < shorter && isSame(before[head], after[head])) head++
  let tail = 0
  while (tail < shorter - head && isSame(before.at(-1 - tail), after.at(-1 - tail))) tail++

  const changeEnd = before.length - tail
  const growth = after.length - before.length
  const first = before.filter((offset) => offset < place.start).length
  const end = before.filter((offset) => offset < place.end).length
  const newFirst = first >= changeEnd ? first + growth : Math.min(first, head)
  const newEnd = end <= head ? end : Math.max(end, changeEnd) + growth
  return { text, start: after[newFirst] ?? text.length, end: (after[newEnd - 1] ?? -1) + 1 }
}

/** The one that shares most with the selection; nothing when they all lie elsewhere. */
export function rangeAtSelection(ranges: TextRange[], selected: TextRange | undefined): TextRange | undefined {
  if (!selected) return undefined
  const shared = ({ start, end }: TextRange) => Math.min(end, selected.end) - Math.max(start, selected.start)
  const most = Math.max(...ranges.map(shared))
  return most > 0 ? ranges.find((range) => shared(range) === most) : undefined
}

/** From the first to the last. What begins within an earlier one is dropped. */
export function withoutOverlaps(ranges: TextRange[]): TextRange[] {
  const apart: TextRange[] = []
  for (const range of ranges.toSorted((a, b) => a.start - b.start)) {
    if (range.start >= (apart.at(-1)?.end ?? 0)) apart.push(range)
  }
  return apart
}

/** Those that are no part of one of these names. */
export function outsideNames(text: string, places: TextRange[], names: readonly string[] = []): TextRange[] {
  const held = names.flatMap((name) =>
    [...text.matchAll(new RegExp(escapeRegExp(name), 'g'))].map(({ index }) => ({
      start: index,
      end: index + name.length,
    })),
  )
  return places.filter(({ start, end }) => !held.some((name) => name.start <= start && name.end >= end))
}

/** All that a quotation may mean: those that have it letter for letter, if there are any. None overlaps another. */
export function placesOfQuote(text: string, quote: string): TextRange[] {
  const ranges = findFlexibleTextRanges(text, quote)
  const exact = ranges.filter(({ start, end }) => text.slice(start, end) === quote)
  return withoutOverlaps(exact.length > 0 ? exact : ranges)
}

export function findAtSelection(text: string, quote: string, selected: TextRange | undefined): TextRange | undefined {
  return selected && rangeAtSelection(findFlexibleTextRanges(text, quote), selected)
}
