import { hasBeenAnswered, isUntakenStatus, NEVER_CONNECTED, ORDER_STAYS_FREE } from '@shared/ai/line-faults'
import { tellsOfBalance } from '@shared/cloud/balance'
import { asRecord, errorCode } from '@shared/values'
import { receivedOutputOf } from './client'

/** Whether failed work can be ordered again without a second charge. Nothing is that may have been paid even in part. */
export function isFreeToRepeat(error: unknown): boolean {
  if (errorCode(error) === ORDER_STAYS_FREE) return true
  const { text, meta } = receivedOutputOf(error)
  const { statusCode, errorCode: code } = meta?.diagnostic ?? {}
  // Without a connection no login is renewed, and no request sent.
  const isUntaken =
    isUntakenStatus(statusCode) || NEVER_CONNECTED.test(String(code)) || code === 'AUTH_SESSION_REFRESH_FAILED'
  if (isUntaken) return !text && !hasBeenAnswered(meta) && !tellsOfBalance(error)
  const { cause } = asRecord(error)
  return cause instanceof Error && isFreeToRepeat(cause)
}
