import { sanitizeLog } from '@shared/logging/redact'

export function logError(heading: string, error: unknown): void {
  console.error(heading, sanitizeLog(error instanceof Error ? (error.stack ?? error.message) : String(error)))
}
