import { delay } from './waits'

export interface Retrying {
  /** In milliseconds, one before each further attempt. */
  pauses: readonly number[]
  /** Whether another attempt can help. Each caller knows the passing errors of its own subject. */
  isPassing?(error: unknown): boolean
  signal?: AbortSignal | null
  wait?(ms: number, signal?: AbortSignal): Promise<void>
}

/** Does the work again after a passing failure, and fails with the last one. The work learns the attempt, from 0. */
export async function retry<Result>(
  work: (attempt: number, isLast: boolean) => Result | Promise<Result>,
  { pauses, isPassing = () => true, signal, wait = delay }: Retrying,
): Promise<Result> {
  signal?.throwIfAborted()
  for (const [attempt, pause] of pauses.entries()) {
    try {
      return await work(attempt, false)
    } catch (error) {
      signal?.throwIfAborted()
      if (!isPassing(error)) throw error
    }
    await wait(pause, signal ?? undefined)
  }
  return work(pauses.length, true)
}
