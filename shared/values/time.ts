const ISO_TIMESTAMP = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/

export function nowIso(): string {
  return new Date().toISOString()
}

/** A stored time as ISO 8601 text; the current time when it is absent or no time. */
export function toIsoTimestamp(value?: unknown): string {
  // Nearly every stored time already has this form, and a workspace holds thousands.
  if (typeof value === 'string' && ISO_TIMESTAMP.test(value)) return value
  if (!value || !(typeof value === 'string' || typeof value === 'number' || value instanceof Date)) return nowIso()
  const date = new Date(value)
  return Number.isNaN(date.getTime()) ? nowIso() : date.toISOString()
}
