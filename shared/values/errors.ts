import { asRecord, asText } from './read'

/** The message of whatever was thrown, or `fallback` when it carries none. */
export function errorMessage(error: unknown, fallback = ''): string {
  return (typeof error === 'string' ? error : asText(asRecord(error).message)).trim() || fallback
}

/** The `code` of whatever was thrown (`ENOENT`, `AUTH_SESSION_EXPIRED` …), or the empty text. */
export function errorCode(error: unknown): string {
  return asText(asRecord(error).code)
}
