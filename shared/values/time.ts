const ISO_TIMESTAMP = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/

/** Stands for a time that is not known and must not look recent. */
export const EPOCH_ISO = new Date(0).toISOString()

export function nowIso(): string {
  return new Date().toISOString()
}

/** 2025-03-07, as the author's calendar says. The ISO text names the day before until eight in the morning. */
export function localDay(date = new Date()): string {
  const two = (part: number) => String(part).padStart(2, '0')
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`
}

/** For what counts as the latest: later than all before, though the clock was set back. */
export function timeAfter(...previous: string[]): string {
  return new Date(Math.max(Date.now(), ...previous.map((time) => (Date.parse(time) || 0) + 1))).toISOString()
}

/** A stored time as ISO 8601 text; the current time when it is absent or no time. */
export function toIsoTimestamp(value?: unknown): string {
  // Nearly every stored time already has this form, and a workspace holds thousands.
  if (typeof value === 'string' && ISO_TIMESTAMP.test(value)) return value
  if (!value || !(typeof value === 'string' || typeof value === 'number' || value instanceof Date)) return nowIso()
  const date = new Date(value)
  return Number.isNaN(date.getTime()) ? nowIso() : date.toISOString()
}

/** The time that a text names, as ISO 8601 text; nothing when it names none. */
export function parseIsoTime(value: unknown): string | undefined {
  const time = typeof value === 'string' ? Date.parse(value.trim()) : Number.NaN
  return Number.isNaN(time) ? undefined : new Date(time).toISOString()
}

/** The two times of a stored record. One that names no change was last changed when it was made. */
export function storedTimes(stored: { createdAt?: unknown; updatedAt?: unknown }) {
  const createdAt = toIsoTimestamp(stored.createdAt)
  return { createdAt, updatedAt: stored.updatedAt ? toIsoTimestamp(stored.updatedAt) : createdAt }
}
