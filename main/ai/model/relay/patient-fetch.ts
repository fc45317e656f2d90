// A request that the cloud did not accept has cost nothing, so it is repeated here and uses up no attempt.
import { isUntakenStatus } from '@shared/ai/line-faults'
import { tellsOfBalance } from '@shared/cloud/balance'
import { asRecord, errorCode, errorMessage, finiteNumber, isOneOf } from '@shared/values'
import type { Fetch } from '../request-rewrite'
import { CONTEXT_BUDGET_EXCEEDED } from '../tool-agent/request-size'
import { MAX_REQUEST_BYTES } from './messages'

const FIRST_WAIT_MS = 2000
const LONGEST_WAIT_MS = 60_000
/** A book is read over night, when nobody is there to let it go on after the connection was away for a while. */
const PATIENCE_MS = 12 * 60 * 60_000

/** Nothing more of the job can run until the user has seen to the cause. */
export class NotAcceptedError extends Error {}

interface RequestWatch {
  /** Right before the request goes to the host. */
  onSend?(): Promise<unknown>
  /** `isUnpaid`: the cloud surely did not take it on. Otherwise it answered with another failure. */
  onRefusal?(isUnpaid: boolean): Promise<unknown>
  wait(ms: number): Promise<unknown>
}

/** Of a failed request: whether it has cost nothing, and whether the author has to do something before the next one. */
export function judgeRefusal(error: unknown): { isUnpaid: boolean; needsUser: boolean } {
  const { statusCode, requestNotSent } = asRecord(error)
  const needsUser =
    errorCode(error) === 'RELAY_REFUSED' || isOneOf(statusCode, [401, 402, 403]) || tellsOfBalance(error)
  return { isUnpaid: needsUser || requestNotSent === true || isUntakenStatus(statusCode), needsUser }
}

export function patientFetch(relay: Fetch, watch: RequestWatch): Fetch {
  return async (address, init) => {
    if (Buffer.byteLength(String(init?.body)) > MAX_REQUEST_BYTES) throw new Error(CONTEXT_BUDGET_EXCEEDED)
    let waitedMs = 0
    for (let backoffMs = FIRST_WAIT_MS; ; backoffMs = Math.min(backoffMs * 2, LONGEST_WAIT_MS)) {
      await watch.onSend?.()
      try {
        return await relay(address, init)
      } catch (error) {
        const { statusCode, retryAfterMs } = asRecord(error)
        const { isUnpaid, needsUser } = judgeRefusal(error)
        if (isUnpaid || statusCode !== undefined) await watch.onRefusal?.(isUnpaid)
        if (!isUnpaid) throw error
        if (needsUser || waitedMs >= PATIENCE_MS) throw new NotAcceptedError(errorMessage(error), { cause: error })
        const waitMs = Math.min(finiteNumber(retryAfterMs) || backoffMs, PATIENCE_MS - waitedMs)
        waitedMs += waitMs
        await watch.wait(waitMs)
      }
    }
  }
}
