import { isSameValue } from '@shared/values'
import type { LateWriter } from './types'

/** The fewest names without which those of both lists stand as before. */
function movedIn(base: readonly string[], list: readonly string[]): Set<string> {
  const places = new Map(base.map((name, place) => [name, place]))
  const placeOf = (name: string) => places.get(name) ?? -1
  const known = list.filter((name) => places.has(name))
  // By length, less one, the last name of the run in the former order that ends earliest in it.
  const ends: string[] = []
  const before = new Map<string, string | undefined>()
  for (const name of known) {
    const length = ends.findLastIndex((end) => placeOf(end) < placeOf(name)) + 1
    before.set(name, ends[length - 1])
    ends[length] = name
  }
  const moved = new Set(known)
  for (let name = ends.at(-1); name !== undefined; name = before.get(name)) moved.delete(name)
  return moved
}

/**
 * The names of both lists, as `now` has them. What only the late writer has added or moved stands behind its neighbour, and
 * behind what was put there meanwhile, unless it `goesBefore` that. Where both have moved the same, his place stands or yields.
 */
export function joinedOrder(
  base: readonly string[],
  own: readonly string[],
  now: readonly string[],
  late: LateWriter,
  goesBefore: (name: string, added: string) => boolean = () => false,
): string[] {
  const [movedHere, movedMeanwhile] = [movedIn(base, own), movedIn(base, now)]
  const isSettled = (name: string) => movedMeanwhile.has(name) && (late === 'yields' || !movedHere.has(name))
  const names = now.filter((name) => isSettled(name) || !movedHere.has(name))
  const [held, known] = [new Set(names), new Set([...base, ...own])]
  let neighbour: string | undefined
  for (const name of own) {
    if (isSettled(name)) continue
    if (!held.has(name)) {
      let place = neighbour === undefined ? 0 : names.indexOf(neighbour) + 1
      while (place < names.length && !known.has(names[place]!) && !goesBefore(name, names[place]!)) place++
      names.splice(place, 0, name)
    }
    neighbour = name
  }
  return names
}

/** What both have moved, and not to the same place: one of them has given way there. */
export function movedApart(base: readonly string[], own: readonly string[], now: readonly string[]): string[] {
  const [movedHere, movedThere] = [movedIn(base, own), movedIn(base, now)]
  const known = new Set(base)
  const isOfBoth = (name: string) => known.has(name) && movedHere.has(name) === movedThere.has(name)
  const [here, there] = [own.filter(isOfBoth), now.filter(isOfBoth)]
  /** What stands before it, from the last one that nobody has moved. */
  const placeIn = (list: readonly string[], name: string) => {
    const before = list.slice(0, list.indexOf(name))
    return before.slice(
      Math.max(
        0,
        before.findLastIndex((other) => !movedHere.has(other)),
      ),
    )
  }
  return here.filter((name) => movedThere.has(name) && !isSameValue(placeIn(here, name), placeIn(there, name)))
}
