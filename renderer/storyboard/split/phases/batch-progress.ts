import type { BatchKind, BatchReading } from './batch-kinds'

/** The numbers that the whole document must hold in the end. */
export function expectedNumbers({ indexed, total = 0, numbers }: BatchReading): number[] {
  if (indexed.length > 0) return indexed
  return total > numbers.length ? Array.from({ length: total }, (_, index) => index + 1) : numbers
}

/** Throws a message for the user unless the batch goes on where the document stands. */
export function assertBatchProgress(
  { name, unit, index, noUnit, idOf, named }: BatchKind,
  { numbers }: BatchReading,
  seen: readonly number[],
  expectedNext: number,
  expected: readonly number[],
): void {
  const [first] = numbers
  if (first === undefined) throw new Error(`${name}续批没有输出${noUnit}`)
  if (new Set(numbers).size < numbers.length) throw new Error(`${name}本批${unit}编号重复`)
  if (first !== expectedNext) {
    throw new Error(`${name}续批应从${named(expectedNext)} 开始，实际从 ${idOf(first)} 开始`)
  }
  if (numbers.some((number, position) => number !== first + position)) throw new Error(`${name}本批${unit}编号不连续`)
  const repeated = numbers.find((number) => seen.includes(number))
  if (repeated !== undefined) throw new Error(`${name}续批重复输出了${named(repeated)}`)
  const unknown = expected.length > 0 && numbers.find((number) => !expected.includes(number))
  if (unknown) throw new Error(`${name}输出了${index}之外的${named(unknown)}`)
}

/** Throws unless the first batch tells how long the document will be. */
export function assertBatchScope({ name, unit, index }: BatchKind, reading: BatchReading): void {
  const { total, continues, indexed } = reading
  if (continues && !total && indexed.length === 0) {
    throw new Error(`${name}第一批缺少完整${unit}索引或有效总${unit}数，无法安全自动续批`)
  }
  const { length } = expectedNumbers(reading)
  if (total && total !== length) throw new Error(`${name}控制标记总${unit}数 ${total} 与${index} ${length} 不一致`)
}

/** The next unit to ask for. Throws when the last batch announces another one, or one that cannot be. */
export function nextNumber(
  { name, sequence, wholeIndex, idOf }: BatchKind,
  declared: number | undefined,
  seen: readonly number[],
  expected: readonly number[],
): number {
  const next = Math.max(...seen) + 1
  if (declared !== undefined && declared !== next) {
    throw new Error(`${name}下一批声明从 ${idOf(declared)} 开始，但连续${sequence}应从 ${idOf(next)} 开始`)
  }
  if (next > Math.max(...expected)) throw new Error(`${name}已覆盖${wholeIndex}，却仍声明存在下一批`)
  return next
}
