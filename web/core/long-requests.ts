import { TASK_STOPPED } from '@shared/ai/task-stopped'
import { createGate } from '@shared/async/gate'

/** Browsers open six connections to an address. One is for the stream of events, one for what the author types. */
const LONG_REQUESTS_AT_ONCE = 4

/** The connections are those of all tabs, and so are the turns. Answers the function that ends the turn. */
function takeTurnAmongTabs(locks: LockManager, signal: AbortSignal): Promise<() => void> {
  signal.throwIfAborted()
  return new Promise((resolve, reject) => {
    const taken = new AbortController()
    const waiting = { signal: AbortSignal.any([signal, taken.signal]) }
    for (let turn = 0; turn < LONG_REQUESTS_AT_ONCE; turn++) {
      const request = locks.request(`vq-long-request:${turn}`, waiting, () => {
        // Two can become free at once.
        if (taken.signal.aborted) return undefined
        taken.abort()
        return new Promise<void>((end) => resolve(end))
      })
      request.catch(() => signal.aborted && reject(signal.reason))
    }
  })
}

/** Requests that can take minutes, such as that of a picture, take turns: a save must never wait for them. */
export function createLongRequests(locks: LockManager | undefined = globalThis.navigator?.locks) {
  const gate = createGate(LONG_REQUESTS_AT_ONCE)
  const takeLongTurn = (signal: AbortSignal) => (locks ? takeTurnAmongTabs(locks, signal) : gate.acquire(signal))
  const waiting = new Map<string, AbortController>()
  return {
    /** For a request that lasts longer than its answer takes to begin. Answers the function that ends the turn. */
    takeLongTurn,
    /** `id` is that by which the author may stop the work. */
    async runLong<Answer>(id: string, request: () => Promise<Answer>): Promise<Answer> {
      const turn = new AbortController()
      if (id) waiting.set(id, turn)
      const endTurn = await takeLongTurn(turn.signal)
      waiting.delete(id)
      try {
        return await request()
      } finally {
        endTurn()
      }
    },
    /** What the backend does not know of yet, it cannot stop. Such a request will never be sent. */
    cancelWaiting(id: string): void {
      waiting.get(id)?.abort(new Error(TASK_STOPPED))
      waiting.delete(id)
    },
  }
}
