export type UnknownRecord = Record<string, unknown>

export function isRecord(value: unknown): value is UnknownRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

export function asRecord(value: unknown): UnknownRecord {
  return isRecord(value) ? value : {}
}

export function asList(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : []
}

/** The entries of a list that are records. */
export function recordList(value: unknown): UnknownRecord[] {
  return asList(value).filter(isRecord)
}

/** The text as it stands; anything else counts as absent. */
export function asText(value: unknown, fallback = ''): string {
  return typeof value === 'string' ? value : fallback
}

/** Trimmed and cut to `max` UTF-16 units. A cut that ends in a blank is trimmed again, so a second pass changes nothing. */
export function trimmedText(value: unknown, max = Number.POSITIVE_INFINITY): string {
  const text = asText(value).trim()
  return text.length > max ? text.slice(0, max).trimEnd() : text
}

/** Cut to `max` UTF-16 units, with `mark` appended only when something was cut. */
export function cutText(text: string, max: number, mark = ''): string {
  return text.length > max ? text.slice(0, max) + mark : text
}

interface ListLimits {
  maxItems?: number
  maxLength?: number
}

/** The non-blank texts of a list, trimmed. */
export function trimmedList(value: unknown, { maxItems, maxLength }: ListLimits = {}): string[] {
  return asList(value)
    .map((entry) => trimmedText(entry, maxLength))
    .filter(Boolean)
    .slice(0, maxItems)
}

/** Like `trimmedList`; the first of equal texts wins. */
export function uniqueTrimmedList(value: unknown, { maxItems, maxLength }: ListLimits = {}): string[] {
  return [...new Set(trimmedList(value, { maxLength }))].slice(0, maxItems)
}

/** The first of the entries with equal keys wins. */
export function uniqueBy<T>(entries: readonly T[], keyOf: (entry: T) => unknown): T[] {
  const seen = new Set<unknown>()
  return entries.filter((entry) => {
    const key = keyOf(entry)
    return !seen.has(key) && seen.add(key)
  })
}

export function slicesOf<T>(entries: readonly T[], size: number): T[][] {
  return Array.from({ length: Math.ceil(entries.length / size) }, (_, at) => entries.slice(at * size, (at + 1) * size))
}

/** Of the entries with equal keys the last one stands, in the place of the first. */
export function lastOfEach<T>(entries: readonly T[], keyOf: (entry: T) => string): T[] {
  return [...new Map(entries.map((entry) => [keyOf(entry), entry])).values()]
}

/** A finite number, or the text of one; else nothing. */
export function finiteNumber(value: unknown): number | undefined {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value
  return typeof number === 'number' && Number.isFinite(number) ? number : undefined
}

export function clamp(value: number, min: number, max: number): number {
  return Math.min(max, Math.max(min, value))
}

export function clampedNumber(value: unknown, min: number, max: number, fallback: number): number {
  const number = finiteNumber(value)
  return number === undefined ? fallback : clamp(number, min, max)
}

export function isOneOf<const T>(value: unknown, choices: readonly T[]): value is T {
  return choices.some((entry) => entry === value)
}

export function choice<const T, const Fallback = T>(
  value: unknown,
  choices: readonly T[],
  fallback: Fallback,
): T | Fallback {
  return isOneOf(value, choices) ? value : fallback
}

/** The parsed value of a JSON text; nothing when it is no text or does not parse. */
export function parseJson(text: unknown): unknown {
  if (typeof text !== 'string') return undefined
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** The entries by their key, each group in the order of the list. */
export function groupBy<T, Key>(list: readonly T[], keyOf: (entry: T) => Key): Map<Key, T[]> {
  const groups = new Map<Key, T[]>()
  for (const entry of list) {
    const key = keyOf(entry)
    const group = groups.get(key)
    if (group) group.push(entry)
    else groups.set(key, [entry])
  }
  return groups
}

/** An entry stands once under each of its keys. Keys come in the order first seen. */
export function groupByEach<T>(entries: readonly T[], keysOf: (entry: T) => readonly string[]): Map<string, T[]> {
  const groups = new Map<string, T[]>()
  for (const entry of entries) {
    for (const key of new Set(keysOf(entry))) {
      const group = groups.get(key)
      if (group) group.push(entry)
      else groups.set(key, [entry])
    }
  }
  return groups
}

/** Evenly spread, with the first and the last. */
export function spreadSample<T>(items: readonly T[], limit: number): T[] {
  if (items.length <= limit) return [...items]
  if (limit <= 1) return items.slice(0, 1)
  const places = new Set(Array.from({ length: limit }, (_, i) => Math.round((i * (items.length - 1)) / (limit - 1))))
  return items.filter((_, index) => places.has(index))
}

/** Every entry with only the named fields. */
export function pickFields<Entry extends object, Key extends keyof Entry>(entries: readonly Entry[], ...keys: Key[]) {
  return entries.map((entry) => Object.fromEntries(keys.map((key) => [key, entry[key]])) as Pick<Entry, Key>)
}
