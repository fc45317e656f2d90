import type { Mappable } from '@tiptap/pm/transform'

export interface TextRange {
  from: number
  to: number
}

/** Follows an edit. What is typed at either edge stays outside; a range that becomes empty is gone. */
export function mapRange<Range extends TextRange>(range: Range | undefined, mapping: Mappable): Range | undefined {
  if (!range) return undefined
  const from = mapping.map(range.from, 1)
  const to = mapping.map(range.to, -1)
  return from < to ? { ...range, from, to } : undefined
}

export function mapRanges<Range extends TextRange>(ranges: readonly Range[], mapping: Mappable): Range[] {
  return ranges.flatMap((range) => mapRange(range, mapping) ?? [])
}

/** Follows an edit, also one that empties the place: what is put back there, as by an undo, belongs to it again. */
export function mapPlace({ from, to }: TextRange, mapping: Mappable): TextRange {
  const inward = from < to ? 1 : -1
  const start = mapping.map(from, inward)
  return { from: start, to: Math.max(start, mapping.map(to, -inward)) }
}

/** Where `sought` stands in `text`. Occurrences never overlap. */
export function findOccurrences(text: string, sought: string): number[] {
  const offsets: number[] = []
  if (!sought) return offsets
  for (let at = text.indexOf(sought); at >= 0; at = text.indexOf(sought, at + sought.length)) offsets.push(at)
  return offsets
}
