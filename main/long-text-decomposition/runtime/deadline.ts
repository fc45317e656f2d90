import { startLimit, type TimeLimit } from '@shared/async/waits'

export type Deadline = ReturnType<typeof startDeadline>

/** A time limit that stands still while its owner only waits for others, and while the computer sleeps. */
export function startDeadline(limitMs: number, message: string) {
  const expiry = new AbortController()
  let leftMs = limitMs
  let holds = 1
  let limit: TimeLimit | undefined

  function goOn(): void {
    if (--holds === 0) limit = startLimit(leftMs, () => expiry.abort(new Error(message)))
  }

  function halt(): void {
    if (holds++ === 0) leftMs = limit?.end() ?? 0
  }

  goOn()
  return {
    signal: expiry.signal,
    end: halt,
    hold<T>(work: () => Promise<T>): Promise<T> {
      halt()
      return work().finally(goOn)
    },
  }
}
