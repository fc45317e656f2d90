import { isSameValue, type UnknownRecord } from '@shared/values'

/** A new version of a record, with what the author has changed since it was asked for. `asked` is how it was then. */
export function withEditsSince<T extends object>(answered: T, held: T, asked: UnknownRecord = {}): T {
  const edited = Object.entries(held).filter(([key, value]) => key in asked && !isSameValue(value, asked[key]))
  return { ...answered, ...Object.fromEntries(edited) }
}
