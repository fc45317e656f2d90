import type { LateWriter } from './types'

/** Whether what both lists have stands in another order. */
export function isReordered(before: readonly string[], after: readonly string[]): boolean {
  const [kept, held] = [new Set(after), new Set(before)]
  const order = after.filter((name) => held.has(name))
  return before.filter((name) => kept.has(name)).some((name, index) => name !== order[index])
}

/**
 * The names of both lists in the order of whoever has changed it. What only the other has stays behind its neighbour, and
 * behind what was put there meanwhile, unless it `goesBefore` that.
 */
export function joinedOrder(
  base: readonly string[],
  own: readonly string[],
  now: readonly string[],
  late: LateWriter,
  goesBefore: (name: string, added: string) => boolean = () => false,
): string[] {
  const isOwn = isReordered(base, own) && (late === 'stands' || !isReordered(base, now))
  const [leading, other] = isOwn ? [own, now] : [now, own]
  const [names, held] = [[...leading], new Set(leading)]
  const known = new Set([...base, ...other])
  for (const [index, name] of other.entries()) {
    if (held.has(name)) continue
    const neighbour = other[index - 1]
    let place = neighbour === undefined ? 0 : names.indexOf(neighbour) + 1
    while (place < names.length && !known.has(names[place]!) && !goesBefore(name, names[place]!)) place++
    names.splice(place, 0, name)
  }
  return names
}
