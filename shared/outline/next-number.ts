import type { ProjectKind } from '@shared/projects/types'
import { cleanEpisodeTitleBody, extractShortDramaEpisodeNumber } from '@shared/text/episode-titles'
import { isPreludeHeading } from '@shared/text/headings'
import { isConflictCopy } from '@shared/text/title-marks'
import { createAsideTests, isClosingUnit, isNamedUnit } from '@shared/text/unit-names'
import { formatNumberLike } from '@shared/text/unit-numbers'
import { findUnitRange, readUnitTitle } from '@shared/text/unit-titles'
import { cachedFor, uniqueBy } from '@shared/values'
import { insertIntoVolumeSection } from './items'
import type { OutlineVolume } from './types'
import type { InVolume } from './volumes'

/** An outline item or a chapter. */
type Unit = InVolume & { title: string }
type NamedVolume = Pick<OutlineVolume, 'id' | 'title'>

/** The units that a volume's title promises, as in 第11-20集. */
export const titledRange = ({ title }: Pick<NamedVolume, 'title'>) => findUnitRange(title)

/** A title that counts one unit, not several. */
function readSingle(title: string) {
  const read = readUnitTitle(title)
  return read?.last ? undefined : read
}

/** Many novels count in 回. What was kept of a deleted chapter is counted no more, and a synopsis never is. */
export const unitNumberOf = (title: string): number | undefined =>
  isConflictCopy({ title }) || isPreludeHeading(title)
    ? undefined
    : (extractShortDramaEpisodeNumber(title) ?? (readSingle(title)?.number || undefined))

export const numberOf = cachedFor(({ title }: Pick<Unit, 'title'>) => unitNumberOf(title))

/** What two have added side by side stands in the order of its numbers. */
export function hasLowerNumber(title: string, other: string, numberOf = unitNumberOf): boolean {
  const [number, next] = [numberOf(title), numberOf(other)]
  return number !== undefined && next !== undefined && number < next
}

export const unitNumbers = (units: readonly Pick<Unit, 'title'>[]) =>
  units.flatMap(({ title }) => unitNumberOf(title) ?? [])

/** The first number behind the last of these that none of them is. */
export function nextFree(taken: readonly number[]): number {
  let number = (taken.at(-1) ?? 0) + 1
  while (taken.includes(number)) number++
  return number
}

/** Whether no number stands twice. Elsewhere it says nothing without its volume. */
export function countsThrough(units: readonly Pick<Unit, 'title'>[]): boolean {
  const numbers = unitNumbers(units)
  return new Set(numbers).size === numbers.length
}

/** Whether the volumes do so together: within one, a second part or what was put in may have the number of another. */
export const volumesCountOn = (units: readonly Unit[]): boolean =>
  countsThrough(uniqueBy(units, (unit) => unit.volumeId + numberOf(unit)))

/** Whether the numbers run from 1 to the last, each once. */
export function areCounted(units: readonly Pick<Unit, 'title'>[]): boolean {
  const numbers = new Set(unitNumbers(units))
  return units.every((_, at) => numbers.has(at + 1))
}

/** What a new unit stands before among the others of its volume. A prologue opens it, and an epilogue stays behind the story. */
function successorAmong<T extends Unit>(own: readonly T[], { title }: Unit, number: number): T | undefined {
  if (isPreludeHeading(title)) return own.find((unit) => !isPreludeHeading(unit.title))
  if (isClosingUnit(title)) return undefined
  const higher = own.filter((unit) => (numberOf(unit) ?? 0) > number)
  const [next] = higher.sort((a, b) => (numberOf(a) ?? 0) - (numberOf(b) ?? 0))
  return next ?? own[own.findLastIndex((unit) => !isClosingUnit(unit.title)) + 1]
}

/**
 * A unit that comes without a place stands before the one with the next higher number, else at the end. One that is there
 * already stays unless it has got a number that belongs elsewhere.
 */
export function insertIntoStory<T extends Unit & { id: string }>(units: readonly T[], unit: T): T[] {
  const at = units.findIndex(({ id }) => id === unit.id)
  const others = units.filter(({ id }) => id !== unit.id)
  const own = others.filter(({ volumeId }) => volumeId === unit.volumeId)
  const number = numberOf(unit) ?? Number.POSITIVE_INFINITY
  const isRight = (other: T) =>
    (numberOf(other) ?? number) === number || numberOf(other)! < number === units.indexOf(other) < at
  if (units[at]?.volumeId === unit.volumeId && own.every(isRight)) return units.with(at, unit)
  const next = successorAmong(own, unit, number)
  return next ? others.toSpliced(others.indexOf(next), 0, unit) : insertIntoVolumeSection(others, unit)
}

/** Of the story are those, too, whose titles don't tell their numbers: who types 夜雨 over 第3章：新章节 has written the third. */
export function countUnnumbered(own: readonly Unit[], from = 0): number {
  const { isNotice, isSideStory } = createAsideTests(own.map(({ title }) => title))
  const isOutside = [isNamedUnit, isNotice, isSideStory, (title: string) => isConflictCopy({ title })]
  return own.slice(from).filter((unit) => !numberOf(unit) && !isOutside.some((test) => test(unit.title))).length
}

export const numbersOf = ({ id }: Pick<NamedVolume, 'id'>, units: readonly Unit[]) =>
  unitNumbers(units.filter(({ volumeId }) => volumeId === id))

/** Whether a volume behind the first one numbers on from the one before it, or a plan from the text. */
export const goesOn = (numbers: readonly number[]) => numbers.length > 0 && Math.min(...numbers) > 1

/**
 * For a new unit at the end of a volume. Its count is not enough: numbers run on from the volume before, and a deleted
 * unit leaves a gap.
 */
export function nextUnitNumber(
  volumes: readonly NamedVolume[],
  volumeId: string,
  allUnits: readonly Unit[],
  kind: ProjectKind,
): number {
  const volume = volumes.find(({ id }) => id === volumeId)
  const own = allUnits.filter((unit) => unit.volumeId === volumeId)
  const numbers = unitNumbers(own)
  const earlier = volumes.slice(0, volume && volumes.indexOf(volume)).flatMap((each) => numbersOf(each, allUnits))
  if (volume && kind === 'short-drama') {
    if (numbers.length > 0) return Math.max(...numbers) + 1
    const { start } = titledRange(volume) ?? {}
    // The group before may have more by now than its title has promised.
    if (start) return start > 1 ? Math.max(start, ...earlier.map((number) => number + 1)) : start
    return Math.max(allUnits.length, ...unitNumbers(allUnits)) + 1
  }
  // Where the second volume began with 第31章, the others go on as well.
  const runsOn = volumes.slice(1).some((each) => goesOn(numbersOf(each, allUnits)))
  const highest = Math.max(0, ...(runsOn && numbers.length === 0 ? earlier : numbers))
  return highest + countUnnumbered(own, own.findLastIndex((unit) => numberOf(unit) === highest) + 1) + 1
}

/**
 * Titles new units at the end of a novel's volume, one after the other. They look like their neighbours: 第三十回 is
 * followed by 第三十一回. From the number on with which a later volume goes on, a title is the name alone.
 */
export function createUnitTitles(volumes: readonly NamedVolume[], volumeId: string, units: readonly Unit[]) {
  const place = volumes.findIndex(({ id }) => id === volumeId)
  const [own = [], ...later] = volumes.slice(place).map((each) => numbersOf(each, units))
  const highest = Math.max(0, ...own)
  const end = Math.min(...later.filter(goesOn).flatMap((numbers) => numbers.filter((taken) => taken > highest)))
  const last = units.findLast(({ title }) => (readSingle(title)?.unit ?? '集') !== '集')
  const { token = '1', unit = '章' } = readUnitTitle(last?.title ?? '') ?? {}
  let number = nextUnitNumber(volumes, volumeId, units, 'novel')
  return (name: string) => {
    if (number >= end) return name
    const label = `第${formatNumberLike(number++, token)}${unit}`
    return name ? `${label}：${name}` : label
  }
}

/**
 * The titles of plots that go on from a volume's last one. Where its plots are numbered, these are, too, and a number of
 * their own does not count: it would put their chapters before those that are there. `units` may hold more than plots,
 * such as chapters that nobody planned.
 */
export function followingTitles(
  titles: readonly string[],
  volumes: readonly NamedVolume[],
  volumeId: string,
  items: readonly Unit[],
  units = items,
): string[] {
  const own = items.filter((item) => item.volumeId === volumeId)
  if (unitNumbers(own.length > 0 ? own : units).length === 0) return [...titles]
  const titleOf = createUnitTitles(volumes, volumeId, units)
  return titles.map((title) => (isNamedUnit(title) ? title : titleOf(cleanEpisodeTitleBody(title)) || title))
}
