import { createHash } from 'node:crypto'

/** Tells SessionIDs apart without revealing them. */
export function fingerprintSessionId(sessionId: string): string {
  return createHash('sha256').update(sessionId).digest('hex').slice(0, 8)
}
