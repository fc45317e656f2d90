import { cleanEpisodeTitleBody, extractShortDramaEpisodeNumber as unitNumberOf } from '@shared/chapters/episode-titles'
import type { ProjectKind } from '@shared/projects/types'
import { isNamedUnit } from '@shared/text/unit-names'
import { formatChineseNumber } from '@shared/text/unit-numbers'
import { insertIntoVolumeSection } from './items'
import type { OutlineVolume } from './types'
import type { InVolume } from './volumes'

/** An outline item or a chapter. */
type Unit = InVolume & { title: string }
type NamedVolume = Pick<OutlineVolume, 'id' | 'title'>

const TITLED_RANGE = /第\s*(\d+)\s*[-–—至到]\s*(\d+)\s*[集章]/

/** The units that a volume's title promises, as in 第11-20集. */
export function titledRange({ title }: Pick<NamedVolume, 'title'>) {
  const [, start, end] = TITLED_RANGE.exec(title) ?? []
  return Number(start) > 0 ? { start: Number(start), end: Number(end) } : undefined
}

export const unitNumbers = (units: readonly Pick<Unit, 'title'>[]) =>
  units.flatMap(({ title }) => unitNumberOf(title) ?? [])

/** Inserts before the first unit of the volume with a higher number, else at the volume's end. */
export function insertByNumber<T extends Unit>(units: readonly T[], unit: T): T[] {
  const number = unitNumberOf(unit.title) ?? Number.POSITIVE_INFINITY
  const next = units.findIndex((other) => other.volumeId === unit.volumeId && (unitNumberOf(other.title) ?? 0) > number)
  return next < 0 ? insertIntoVolumeSection(units, unit) : units.toSpliced(next, 0, unit)
}

export function resolveNextShortDramaEpisodeNumber(volume: NamedVolume, allUnits: readonly Unit[]): number {
  const own = unitNumbers(allUnits.filter(({ volumeId }) => volumeId === volume.id))
  if (own.length > 0) return Math.max(...own) + 1
  return titledRange(volume)?.start ?? Math.max(allUnits.length, ...unitNumbers(allUnits)) + 1
}

const numbersOf = ({ id }: NamedVolume, units: readonly Unit[]) =>
  unitNumbers(units.filter(({ volumeId }) => volumeId === id))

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
  if (volume && kind === 'short-drama') return resolveNextShortDramaEpisodeNumber(volume, allUnits)
  const own = allUnits.filter((unit) => unit.volumeId === volumeId)
  const numbers = unitNumbers(own)
  if (own.length > 0) return (numbers.length > 0 ? Math.max(...numbers) : own.length) + 1
  const before = volumes.slice(0, volume && volumes.indexOf(volume)).map((each) => numbersOf(each, allUnits))
  // Where the second volume began with 第31章, the third goes on as well.
  const runsOn = before.slice(1).some((volumeNumbers) => Math.min(...volumeNumbers) > 1 && volumeNumbers.length > 0)
  return runsOn ? Math.max(...before.flat()) + 1 : 1
}

/** 第九章 where the book counts so, else 第9章. */
export function numberedChapterTitle(number: number, name: string, others: readonly Pick<Unit, 'title'>[]): string {
  const last = others.findLast(({ title }) => /^第.+章/.test(title))
  const isInWords = last && /^第\s*[一二三四五六七八九十百]/.test(last.title)
  return `第${isInWords ? formatChineseNumber(number) : number}章：${name}`
}

/**
 * The titles of plots that go on from a volume's last one. Where its plots are numbered, these are, too, and a number of
 * their own does not count: it would put their chapters before those that are there.
 */
export function followingTitles(
  titles: readonly string[],
  volumes: readonly NamedVolume[],
  volumeId: string,
  items: readonly Unit[],
): string[] {
  const own = items.filter((item) => item.volumeId === volumeId)
  if (unitNumbers(own.length > 0 ? own : items).length === 0) return [...titles]
  let number = nextUnitNumber(volumes, volumeId, items, 'novel')
  return titles.map((title) =>
    isNamedUnit(title) ? title : numberedChapterTitle(number++, cleanEpisodeTitleBody(title) || title, items),
  )
}
