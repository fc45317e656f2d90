import { sanitizeLog } from '@shared/logging/redact'
import { errorMessage } from '@shared/values'

export function logError(heading: string, error: unknown): void {
  console.error(heading, sanitizeLog(error instanceof Error ? (error.stack ?? error.message) : String(error)))
}

/** For what the studio copes with: the message alone. */
export function logWarning(heading: string, error: unknown): void {
  console.warn(heading, sanitizeLog(errorMessage(error)))
}
