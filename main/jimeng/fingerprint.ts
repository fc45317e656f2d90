import { sha256Of } from '@main/support/file-digests'
/** Tells SessionIDs apart without revealing them. */
export function fingerprintSessionId(sessionId: string): string {
  return sha256Of(sessionId).slice(0, 8)
}
