import type { BatchKind, BatchReading } from './batch-kinds'

/** How many units the whole document has: as its index lists them, else as a marker counts them. 0 where neither says. */
export const unitCountOf = ({ indexed, total = 0 }: BatchReading): number => Math.max(0, ...indexed) || total

/** A batch that begins with the last units once more loses them: the document has them already. */
export function withoutSeen(kind: BatchKind, reading: BatchReading, seen: readonly number[]): BatchReading {
  const from = reading.numbers.findIndex((number) => !seen.includes(number))
  const first = reading.numbers[from]
  if (from < 1 || first === undefined) return reading
  return { ...reading, numbers: reading.numbers.slice(from), content: kind.contentFrom(reading.content, first) }
}

/** Throws a message for the user unless the batch goes on where the document stands. */
export function assertBatchProgress(
  { name, unit, noUnit, idOf, named }: BatchKind,
  { numbers }: BatchReading,
  seen: readonly number[],
): void {
  const [first] = numbers
  const next = seen.length + 1
  if (first === undefined) throw new Error(`${name}续批没有输出${noUnit}`)
  if (new Set(numbers).size < numbers.length) throw new Error(`${name}本批${unit}编号重复`)
  if (seen.includes(first)) throw new Error(`${name}续批重复输出了${named(first)}`)
  if (first !== next) throw new Error(`${name}续批应从${named(next)} 开始，实际从 ${idOf(first)} 开始`)
  if (numbers.some((number, position) => number !== first + position)) throw new Error(`${name}本批${unit}编号不连续`)
}
