import { TASK_STOPPED } from '@shared/ai/task-stopped'
import { createGate } from '@shared/async/gate'

/** Browsers open six connections to an address. One is for the stream of events, one for what the author types. */
const LONG_REQUESTS_AT_ONCE = 4

/** Requests that can take minutes, such as that of a picture, take turns: a save must never wait for them. */
export function createLongRequests() {
  const gate = createGate(LONG_REQUESTS_AT_ONCE)
  const waiting = new Map<string, AbortController>()
  return {
    /** For a request that lasts longer than its answer takes to begin. Answers the function that ends the turn. */
    takeLongTurn: (signal: AbortSignal) => gate.acquire(signal),
    /** `id` is that by which the author may stop the work. */
    async runLong<Answer>(id: string, request: () => Promise<Answer>): Promise<Answer> {
      const turn = new AbortController()
      if (id) waiting.set(id, turn)
      return gate.run(() => {
        waiting.delete(id)
        return request()
      }, turn.signal)
    },
    /** What the backend does not know of yet, it cannot stop. Such a request will never be sent. */
    cancelWaiting(id: string): void {
      waiting.get(id)?.abort(new Error(TASK_STOPPED))
      waiting.delete(id)
    },
  }
}
