// Changes to lists of records. Each answers a new list, since state is never changed in place.
import { asRecord, isSameValue } from '@shared/values'

interface Identified {
  id: string
}

export function updateById<T extends Identified>(list: readonly T[], id: string, update: (entry: T) => T): T[] {
  return list.map((entry) => (entry.id === id ? update(entry) : entry))
}

export function removeById<T extends Identified>(list: readonly T[], id: string): T[] {
  return list.filter((entry) => entry.id !== id)
}

/** Replaces the record of the same id in its place, or appends. */
export function upsertById<T extends Identified>(list: readonly T[], record: T): T[] {
  const index = list.findIndex(({ id }) => id === record.id)
  return index < 0 ? [...list, record] : list.with(index, record)
}

/** Puts a record at the index that the target held. Answers nothing unless both exist and differ. */
export function moveOnto<T extends Identified>(list: readonly T[], id: string, targetId: string): T[] | undefined {
  const from = list.findIndex((entry) => entry.id === id)
  const to = list.findIndex((entry) => entry.id === targetId)
  const moved = list[from]
  if (!moved || to < 0 || from === to) return undefined
  return list.toSpliced(from, 1).toSpliced(to, 0, moved)
}

/** `next` with the very records and lists of `held` that equal its own, so that only what has changed is drawn again. */
export function withHeldRecords<T extends object>(held: T, next: T): T {
  const entries = Object.entries(next).map(([name, value]) => {
    const before: unknown = Reflect.get(held, name)
    if (isSameValue(before, value)) return [name, before]
    if (!Array.isArray(value) || !Array.isArray(before)) return [name, value]
    const records = new Map(before.map((record) => [asRecord(record).id, record]))
    return [
      name,
      value.map((record) => (isSameValue(records.get(record.id), record) ? records.get(record.id) : record)),
    ]
  })
  return Object.fromEntries(entries)
}

export function renumbered<T extends { sortOrder: number }>(list: readonly T[]): T[] {
  return list.map((entry, sortOrder) => (entry.sortOrder === sortOrder ? entry : { ...entry, sortOrder }))
}

/** The first of the wanted ids that names a volume, else the first volume. */
export function resolveVolumeId(volumes: readonly Identified[], ...wanted: (string | undefined)[]): string {
  return wanted.find((id) => volumes.some((volume) => volume.id === id)) ?? volumes[0]?.id ?? ''
}
