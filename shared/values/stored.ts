import { uniqueId } from './ids'
import { asList, asText, clamp, trimmedText, type UnknownRecord } from './read'

/** A text, or a number written as text, trimmed and cut; anything else is the empty text. */
export function scalarText(value: unknown, max?: number): string {
  return trimmedText(typeof value === 'number' && Number.isFinite(value) ? String(value) : value, max)
}

/** These members of a record, each as such a text. */
export const textFields = <Name extends string>(stored: UnknownRecord, ...names: Name[]) =>
  Object.fromEntries(names.map((name) => [name, scalarText(stored[name])])) as Record<Name, string>

/** Trimmed and cut, and without NUL, which no incremental save accepts. */
export function savableText(value: unknown, max: number): string {
  return trimmedText(asText(value).replaceAll('\0', ''), max)
}

/** The non-blank entries of a list by `scalarText`. */
export function scalarTextList(value: unknown, maxItems = Number.POSITIVE_INFINITY): string[] {
  const texts: string[] = []
  for (const entry of asList(value)) {
    const text = scalarText(entry)
    if (text && texts.length < maxItems) texts.push(text)
  }
  return texts
}

/** A finite number held in its range. Unlike in `clampedNumber`, the text of a number does not count. */
export function numberInRange(value: unknown, min: number, max = Number.POSITIVE_INFINITY): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? clamp(value, min, max) : undefined
}

/** A stored id as it stands. Old files hold some as numbers. */
export function idText(value: unknown): string {
  return typeof value === 'string' ? value : scalarText(value)
}

/** The ids of a list as they stand, without the empty ones. */
export const idTextList = (value: unknown): string[] => asList(value).map(idText).filter(Boolean)

/** The stored id, or a new one: rows without one would overwrite each other. */
export function storedId(value: unknown, prefix: string): string {
  return idText(value) || uniqueId(prefix)
}

/**
 * Gives the later records of one id an id of their own: whatever is keyed by id would write one over the other.
 * The new id follows from the list alone, so the host and every page find the same one.
 */
export function withDistinctIds<T extends { id: string }>(records: T[]): T[] {
  const taken = new Set(records.map(({ id }) => id))
  if (taken.size === records.length) return records
  const seen = new Set<string>()
  return records.map((record, position) => {
    let { id } = record
    if (seen.has(id)) while (taken.has(id)) id += `-at-${position}`
    seen.add(id)
    taken.add(id)
    return id === record.id ? record : { ...record, id }
  })
}

/** A copy without the members that are undefined. */
export function dropUndefined<T extends object>(record: T): T {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T
}

/** Stably sorted by the stored `sortOrder`; a record without one counts as its position. */
export function inStoredOrder(records: readonly UnknownRecord[]): readonly UnknownRecord[] {
  if (records.every((record, position) => record.sortOrder === position)) return records
  return records
    .map((record, position) => ({ record, key: numberInRange(record.sortOrder, -Infinity) ?? position }))
    .sort((a, b) => a.key - b.key)
    .map(({ record }) => record)
}

/**
 * Adds to a record that was just built the stored members that it does not name.
 * Several times faster than spreading the stored record first, which counts for thousands of records.
 */
export function withUnknownMembers<T extends object>(stored: UnknownRecord, known: T): T {
  for (const key in stored) if (!(key in known)) Reflect.set(known, key, stored[key])
  return known
}
