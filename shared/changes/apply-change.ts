// The rule for everybody who writes after waiting: a form, an answer, a job, an import, another window or machine. Only
// what the writer has changed is written, and what others wrote meanwhile stays.
import { asRecord, isRecord, isSameValue, type UnknownRecord } from '@shared/values'
import { fieldsTogether, isEdited, isFollowing, namedEntries, withBaseFlags, withYieldedName } from './fields'
import { joinedOrder } from './joined-order'
import type { Change, ContestedField, LateWriter } from './types'

interface Merge {
  late: LateWriter
  contested: ContestedField[]
}

type Sides = Change<unknown> & { now: unknown }
type Path = readonly string[]

/** One side wins whole. */
function settle({ late, contested }: Merge, { base, own, now }: Sides, path: Path): unknown {
  const [standing, lost] = late === 'stands' ? [own, now] : [now, own]
  const isLoss = !isSameValue(lost, standing) && !isSameValue(lost, base)
  if (isLoss && !isFollowing(path.at(-1))) contested.push({ path, own, now })
  return standing
}

function mergeFields(merge: Merge, { base, own, now }: Sides, path: Path): UnknownRecord {
  const [before, mine, theirs] = [asRecord(base), asRecord(own), asRecord(now)]
  const all = { ...theirs, ...mine }
  const isDisputed = (fields: readonly string[]) =>
    fields.some((field) => !isSameValue(mine[field], before[field])) &&
    fields.some((field) => !isSameValue(theirs[field], before[field]))
  const isNamed = (field: string) => field in before || field in mine
  const fromOneSide = new Set(
    fieldsTogether(all)
      .filter(([leading]) => isNamed(leading) && !isSameValue(mine[leading], theirs[leading]))
      .filter(isDisputed)
      .flat(),
  )
  const merged = Object.keys(all).map((field) => {
    if (!isNamed(field)) return [field, theirs[field]] as const
    const sides = { base: before[field], own: mine[field], now: theirs[field] }
    return [field, (fromOneSide.has(field) ? settle : mergeValue)(merge, sides, [...path, field])] as const
  })
  const record = Object.fromEntries(merged.filter(([, value]) => value !== undefined))
  return withYieldedName(withBaseFlags(record), before, [mine, theirs])
}

function mergeEntry(merge: Merge, sides: Sides, path: Path): unknown {
  const { base, own, now } = sides
  if (own !== undefined && now !== undefined) return mergeValue(merge, sides, path)
  const left = own ?? now
  if (base === undefined) return left
  if (!isEdited(base, left)) return undefined
  merge.contested.push({ path, own, now })
  return merge.late === 'stands' ? left : now
}

/** Nothing when one of the lists is a single value. */
function mergeEntries(merge: Merge, { base, own, now }: Sides, path: Path): unknown[] | undefined {
  const [before = new Map<string, unknown>(), mine, theirs] = [base, own, now].map((list) =>
    namedEntries(path.at(-1), list),
  )
  if (!mine || !theirs) return undefined
  const names = joinedOrder([...before.keys()], [...mine.keys()], [...theirs.keys()], merge.late)
  return names
    .map((name) => {
      const sides = { base: before.get(name), own: mine.get(name), now: theirs.get(name) }
      return mergeEntry(merge, sides, [...path, name])
    })
    .filter((entry) => entry !== undefined)
}

const isSameThing = ({ id }: UnknownRecord, other: UnknownRecord) => !id || !other.id || id === other.id

function mergeValue(merge: Merge, sides: Sides, path: Path): unknown {
  const { base, own, now } = sides
  if (isSameValue(own, base) || isSameValue(own, now)) return now
  if (isSameValue(now, base)) return own
  if (isRecord(own) && isRecord(now) && isSameThing(own, now)) return mergeFields(merge, sides, path)
  return mergeEntries(merge, sides, path) ?? settle(merge, sides, path)
}

/** `now` with the change. It may be made to some of the record's fields only; the others stay. */
export function applyChange<T extends object, Field extends keyof T>(
  now: T,
  change: Change<Pick<T, Field>>,
  { late }: { late: LateWriter },
): { value: T; contested: ContestedField[] } {
  const contested: ContestedField[] = []
  // Every part of the result stands in the same place in one of the three.
  const value = mergeValue({ late, contested }, { ...change, now }, []) as T
  return { value, contested }
}
