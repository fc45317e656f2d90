import { TASK_STOPPED } from '@shared/ai/task-stopped'
import { createGate } from '@shared/async/gate'

/** Browsers open six connections to an address. One is for the stream of events, one for what the author types. */
const LONG_REQUESTS_AT_ONCE = 4

/** They come in batches, and would keep the texts of the AI waiting. */
const PICTURES_AT_ONCE = LONG_REQUESTS_AT_ONCE - 1

/** Answers the function that ends the turn. */
type TakeTurn = (signal: AbortSignal) => Promise<() => void>

/** The connections are those of all tabs, and so are the turns. */
const turnsAmongTabs =
  (locks: LockManager, name: string, count: number): TakeTurn =>
  (signal) => {
    signal.throwIfAborted()
    return new Promise((resolve, reject) => {
      const taken = new AbortController()
      const waiting = { signal: AbortSignal.any([signal, taken.signal]) }
      for (let turn = 0; turn < count; turn++) {
        const request = locks.request(`${name}:${turn}`, waiting, () => {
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
  const turns = (name: string, count: number): TakeTurn =>
    locks ? turnsAmongTabs(locks, name, count) : createGate(count).acquire
  const takeLongTurn = turns('vq-long-request', LONG_REQUESTS_AT_ONCE)
  const takePictureTurn = turns('vq-picture-request', PICTURES_AT_ONCE)
  const waiting = new Map<string, AbortController>()

  async function runInTurn<Answer>(takeTurn: TakeTurn, id: string, request: () => Promise<Answer>): Promise<Answer> {
    const turn = new AbortController()
    if (id) waiting.set(id, turn)
    const endTurn = await takeTurn(turn.signal)
    waiting.delete(id)
    try {
      return await request()
    } finally {
      endTurn()
    }
  }

  /** `id` is that by which the author may stop the work. */
  const runLong = <Answer>(id: string, request: () => Promise<Answer>) => runInTurn(takeLongTurn, id, request)

  return {
    /** For a request that lasts longer than its answer takes to begin. */
    takeLongTurn,
    runLong,
    runPicture: <Answer>(id: string, request: () => Promise<Answer>) =>
      runInTurn(takePictureTurn, id, () => runLong(id, request)),
    /** What the backend does not know of yet, it cannot stop. Such a request will never be sent. */
    cancelWaiting(id: string): void {
      waiting.get(id)?.abort(new Error(TASK_STOPPED))
      waiting.delete(id)
    },
  }
}
