import { stableStringify } from '@shared/values/stable-json'
import { sha256Of } from './file-digests'

/** SHA-256 of the stable JSON, in hex. Every machine and the cloud hash this way. */
export function hashPayload(value: unknown): string {
  return sha256Of(stableStringify(value))
}

/** That of every deleted record. */
export const DELETED_PAYLOAD_HASH = hashPayload(null)
