import { isRecord, trimmedText } from '@shared/values'
import { namedEntries } from './fields'
import type { Change } from './types'

/** Any part of a value, with blanks where nothing is known. */
export type Report<T> = T extends readonly (infer Entry)[]
  ? readonly Report<Entry>[]
  : T extends object
    ? { readonly [Field in keyof T]?: Report<T[Field]> | null }
    : T

function isBlank(value: unknown): boolean {
  if (Array.isArray(value)) return value.length === 0
  return value === undefined || value === null || (typeof value === 'string' && !trimmedText(value))
}

function filledIn(base: unknown, report: unknown, field?: string): unknown {
  if (isBlank(report)) return base
  if (isRecord(report) && isRecord(base)) {
    const filled = Object.entries(report).map(([name, value]) => [name, filledIn(base[name], value, name)] as const)
    return { ...base, ...Object.fromEntries(filled) }
  }
  const [held, told] = [namedEntries(field, base), namedEntries(field, report)]
  if (!held || !told) return report
  for (const [name, entry] of told) held.set(name, filledIn(held.get(name), entry))
  return [...held.values()]
}

/** The change that an AI answer, a job or an import tells of. What it leaves blank or out is no change and no deletion. */
export function reportedChange<T extends object>(base: T, report: Report<NoInfer<T>>): Change<T> {
  // The report fills fields of the base with values of their own types.
  return { base, own: filledIn(base, report) as T }
}
