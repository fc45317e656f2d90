import { hasBeenAnswered, isUntakenRun, ORDER_STAYS_FREE } from '@shared/ai/line-faults'
import { tellsOfBalance } from '@shared/cloud/balance'
import { asRecord, errorCode } from '@shared/values'
import { receivedOutputOf } from './client'

/** Whether failed work can be ordered again without a second charge. Nothing is that may have been paid even in part. */
export function isFreeToRepeat(error: unknown): boolean {
  if (errorCode(error) === ORDER_STAYS_FREE) return true
  const { text, meta } = receivedOutputOf(error)
  if (isUntakenRun(meta?.diagnostic)) return !text && !hasBeenAnswered(meta) && !tellsOfBalance(error)
  const { cause } = asRecord(error)
  return cause instanceof Error && isFreeToRepeat(cause)
}
