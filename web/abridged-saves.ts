import { asRecord } from '@shared/values'
import { type AbridgedPayload, abridge, OUT_OF_STEP } from '@shared/workspace/abridged'
import type { WebContext } from './core/context'
import type { WebResult } from './transport/http-error'

type Save = (payload: AbridgedPayload) => Promise<WebResult>

/** Once the backend says that it puts the rest back, only what has changed since the last save travels. */
export function createAbridgedSaves({ dataOf, onSessionReset }: WebContext, send: Save): Save {
  /** What the backend has from this page. What it gave is no such base: the drafts of this browser lie over that. */
  let taken: AbridgedPayload | undefined
  let count = 0
  onSessionReset(() => (taken = undefined))

  return async function save(payload) {
    // The page has done it already.
    if (payload.__unchanged) return send(payload)
    const whole = { ...payload, __number: ++count }
    const answer = await send(taken ? abridge(whole, taken) : whole)
    if (taken && !answer.ok && asRecord(answer.data).code === OUT_OF_STEP) {
      taken = undefined
      return save(payload)
    }
    const { takesAbridged, skipped } = asRecord(dataOf(answer.data))
    if (answer.ok) taken = takesAbridged === true && skipped !== true ? whole : undefined
    return answer
  }
}
