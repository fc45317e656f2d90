export type Deadline = ReturnType<typeof startDeadline>

/** A time limit that stands still while its owner only waits for others, and while the computer sleeps. */
export function startDeadline(limitMs: number, message: string) {
  const expiry = new AbortController()
  let leftMs = limitMs
  let since = 0
  let holds = 1
  let timer: NodeJS.Timeout | undefined

  function goOn(): void {
    if (--holds > 0) return
    since = performance.now()
    timer = setTimeout(() => expiry.abort(new Error(message)), leftMs)
  }

  function halt(): void {
    if (holds++ > 0) return
    clearTimeout(timer)
    leftMs -= performance.now() - since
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
