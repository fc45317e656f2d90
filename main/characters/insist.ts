import { isFreeToRepeat } from '@shared/ai/fate'
import { createLinePause, ITEM_PATIENCE_MS } from '@shared/ai/line-pause'

/** Sends one request, and again where that is free. */
export type Insist = <T>(request: () => Promise<T>) => Promise<T>

export const askOnce: Insist = (request) => request()

/** For a check of many pictures, which nobody can stop: once a request has waited for an hour in vain, none waits. */
export function createInsistence(signal: AbortSignal) {
  let patienceMs = ITEM_PATIENCE_MS
  return (tell: (isWaiting: boolean) => void): Insist => {
    const line = createLinePause((notice) => tell(notice !== undefined))
    return (request) => {
      const repeating = { isStopped: () => signal.aborted, patienceMs }
      return line.repeat(request, repeating).catch((error) => {
        if (isFreeToRepeat(error)) patienceMs = 0
        throw error
      })
    }
  }
}
