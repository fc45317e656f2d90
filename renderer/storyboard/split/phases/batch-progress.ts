import type { BatchKind, BatchReading } from './batch-kinds'

/**
 * How many units the whole document has: as its index lists them, else as a marker counts them. 0 where neither says.
 * An index that stops where a first batch does, while its marker counts more, is that of the batch alone.
 */
export function unitCountOf({ indexed, total = 0, continues }: BatchReading): number {
  const listed = Math.max(0, ...indexed)
  return continues && total > listed ? total : listed || total
}

/** A batch that begins with the last units once more loses them: the document has them already. */
export function withoutSeen(kind: BatchKind, reading: BatchReading, seen: readonly number[]): BatchReading {
  const from = reading.numbers.findIndex((number) => !seen.includes(number))
  const first = reading.numbers[from]
  if (from < 1 || first === undefined) return reading
  return { ...reading, numbers: reading.numbers.slice(from), content: kind.contentFrom(reading.content, first) }
}

/** The units that go on from the document without a gap. What stands behind one, or is there twice, is asked for anew. */
export function upToGap(kind: BatchKind, reading: BatchReading, seen: readonly number[]): BatchReading {
  const { numbers, content } = reading
  const isInPlace = (number: number, at: number) =>
    number === seen.length + 1 + at && numbers.lastIndexOf(number) === at
  const gap = numbers.findIndex((number, at) => !isInPlace(number, at))
  if (gap < 0) return reading
  const before = { numbers: numbers.slice(0, gap), content: kind.contentBefore(content, gap) }
  return { ...reading, ...before, continues: true, isFinal: false }
}

/** Why nothing in the batch goes on from the document, for the user. */
export function describeUnusable({ name, unit, noUnit, idOf, named }: BatchKind, numbers: number[], seen: number[]) {
  const [first] = numbers
  if (first === undefined) return `${name}续批没有输出${noUnit}`
  if (seen.includes(first)) return `${name}续批重复输出了${named(first)}`
  if (first === seen.length + 1) return `${name}本批${unit}编号重复`
  return `${name}续批应从${named(seen.length + 1)} 开始，实际从 ${idOf(first)} 开始`
}
