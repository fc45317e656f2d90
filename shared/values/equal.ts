import { isRecord } from './read'

/** Equality of JSON values: key order plays no part, and an undefined member is an absent one. */
export function isSameValue(a: unknown, b: unknown): boolean {
  if (a === b) return true
  if (Array.isArray(a))
    return Array.isArray(b) && a.length === b.length && a.every((entry, index) => isSameValue(entry, b[index]))
  if (!isRecord(a) || !isRecord(b)) return false
  for (const key in a) if (!isSameValue(a[key], b[key])) return false
  for (const key in b) if (b[key] !== undefined && a[key] === undefined) return false
  return true
}
