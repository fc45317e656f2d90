import { createHash } from 'node:crypto'
import { stableStringify } from '@shared/values/stable-json'

/** SHA-256 of the stable JSON, in hex. Every machine and the cloud hash this way. */
export function hashPayload(value: unknown): string {
  return createHash('sha256').update(stableStringify(value)).digest('hex')
}

/** That of every deleted record. */
export const DELETED_PAYLOAD_HASH = hashPayload(null)
