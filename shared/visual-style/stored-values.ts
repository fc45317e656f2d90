import { finiteNumber, scalarText } from '@shared/values'

/** The stored text, trimmed; `fallback` when nothing is left. */
export function cleanText(value: unknown, fallback = ''): string {
  return scalarText(value) || fallback
}

/** In a stored style, null and the blank text are the number 0; only what is absent or unreadable takes `fallback`. */
export function storedNumber(value: unknown, fallback: number): number {
  if (value === null || (typeof value === 'string' && !value.trim())) return 0
  return finiteNumber(value) ?? fallback
}

/** A whole number of at least 0. */
export function storedCount(value: unknown): number {
  return Math.max(0, Math.round(storedNumber(value, 0)))
}
