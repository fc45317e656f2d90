// What moves with a number: whoever inserts, deletes or renumbers asks here what the others are called by then.
import { extractShortDramaEpisodeNumber, normalizeShortDramaEpisodeTitle } from '@shared/text/episode-titles'
import { withUnitRange } from '@shared/text/unit-titles'
import { countsThrough, nextFree, numberOf, numbersOf, titledRange, unitNumberOf, unitNumbers } from './next-number'
import type { OutlineVolume } from './types'
import type { InVolume } from './volumes'

interface Titled {
  title: string
}
type Unit = InVolume & Titled & { id: string }

/** An episode that has the number of its outline item, or the other way round, has it also when that changes. */
export function followNumber(title: string, former: string, next: string): string {
  const [number, from, to] = [title, former, next].map(extractShortDramaEpisodeNumber)
  return to && from !== to && number === from ? normalizeShortDramaEpisodeTitle(title, to) : title
}

/** The episodes from a number on, as far as they stand without a gap, one further. Where every group counts anew, all stay. */
function withRowMoved<T extends Titled>(items: readonly T[], first: number, step: 1 | -1): T[] {
  const free = nextFree([...unitNumbers(items), first - 1])
  if (!countsThrough(items)) return [...items]
  return items.map((item) => {
    const number = unitNumberOf(item.title) ?? 0
    const isInRow = number >= first && number < free
    return isInRow ? { ...item, title: normalizeShortDramaEpisodeTitle(item.title, number + step) } : item
  })
}

/** The others of a drama for a new one with this title: the one that has its number moves on, and so do those right behind. */
export const withRoomFor = <T extends Titled>(title: string, others: readonly T[]): T[] =>
  withRowMoved(others, unitNumberOf(title) ?? 0, 1)

/** Those that are left when the one with this title has gone: what stood right behind it moves back. */
export function withoutGap<T extends Titled>(title: string, others: readonly T[]): T[] {
  const number = unitNumberOf(title)
  return number && !unitNumbers(others).includes(number) ? withRowMoved(others, number + 1, -1) : [...others]
}

/**
 * Groups whose titles tell their first and last episode, as 第11-20集 does, go on telling them: of all episodes, if they have
 * done so, else of the plan, where that has any. While two have one number, nobody can say.
 */
export function withPresentRanges(
  volumes: readonly OutlineVolume[],
  former: readonly Unit[],
  present: readonly Unit[],
  all: readonly [former: readonly Unit[], present: readonly Unit[]] = [former, present],
): OutlineVolume[] {
  const counts = [all, [former, present] as const].filter((count) => count.every(countsThrough))
  return volumes.map((volume) => {
    const range = titledRange(volume)
    const filled = counts.filter(([, units]) => numbersOf(volume, units).length > 0)
    const told = filled.find(([held]) => Math.max(...numbersOf(volume, held)) === range?.end) ?? filled.at(-1)
    if (!range || !told) return volume
    const [held, units] = told
    const [before, now] = [numbersOf(volume, held), numbersOf(volume, units)]
    const tellsFirst = before.length > 0 ? range.start === Math.min(...before) : unitNumbers(held).includes(range.start)
    const start = tellsFirst ? Math.min(...now) : Math.min(range.start, ...now)
    // A group that is still to come ends earlier, too, where an episode before it was deleted, not where one was moved into it.
    const isMovedIn = ({ id }: Unit) => units.some((unit) => unit.id === id && unit.volumeId === volume.id)
    const early = tellsFirst || (before.length === 0 && held.some(isMovedIn)) ? 0 : range.start - start
    const end = range.end === Math.max(...before) ? Math.max(...now) : Math.max(range.end - early, ...now)
    return start === range.start && end === range.end
      ? volume
      : { ...volume, title: withUnitRange(volume.title, start, end) }
  })
}

type Numbered = Titled & Partial<InVolume>

/**
 * The number that a unit has on the other side: in the plan, in the text, or in a revision. It is as far behind the one
 * before it as it is here, since what was inserted or dropped on one side has moved all behind it.
 */
export function numberAcross(pairs: readonly (readonly [unit: Numbered, other: Numbered | undefined])[]) {
  const moved = pairs
    .flatMap(([unit, other]) => {
      const [from, to] = [numberOf(unit), other && numberOf(other)]
      return from && to ? { volumeId: unit.volumeId, from, to } : []
    })
    .sort((a, b) => a.from - b.from)
  return (unit: Numbered): number | undefined => {
    const number = numberOf(unit)
    if (!number) return undefined
    const isEarlier = ({ from }: { from: number }) => from < number
    // A new volume may go on with the numbers of the one before it.
    const before =
      moved.findLast((pair) => pair.volumeId === unit.volumeId && isEarlier(pair)) ?? moved.slice(-1).find(isEarlier)
    return before ? number + before.to - before.from : number
  }
}
