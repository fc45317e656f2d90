/** Resolves after `ms`; rejects with the signal's reason as soon as it aborts. */
export function delay(ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) return reject(signal.reason)
    const abort = () => {
      clearTimeout(timer)
      reject(signal?.reason)
    }
    const timer = setTimeout(() => {
      signal?.removeEventListener('abort', abort)
      resolve()
    }, ms)
    signal?.addEventListener('abort', abort, { once: true })
  })
}

/** Stops waiting for `work` when the signal aborts. The work itself goes on. */
export function abortable<T>(work: Promise<T>, signal?: AbortSignal): Promise<T> {
  if (!signal) return work
  return new Promise((resolve, reject) => {
    const abort = () => reject(signal.reason)
    if (signal.aborted) abort()
    else signal.addEventListener('abort', abort, { once: true })
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', abort))
  })
}

const LOOK_MS = 30_000
/** A hidden page hears of its timers once a minute. What passes beyond that, the machine was asleep. */
const LONGEST_STEP_MS = 90_000

export interface TimeLimit {
  /** All of the time is left again, unless it is over. */
  restart(): void
  end(): void
}

/** Calls `expire` after `ms`, of which a machine that sleeps uses up none: at its waking the answer may be there at once. */
export function startLimit(ms: number, expire: () => void): TimeLimit {
  let leftMs = ms
  let since = Date.now()
  let timer: ReturnType<typeof setTimeout>
  let isOver = false

  function end(): void {
    clearTimeout(timer)
    isOver = true
  }
  function look(): void {
    const now = Date.now()
    leftMs -= Math.min(Math.max(now - since, 0), LONGEST_STEP_MS)
    since = now
    if (leftMs > 0) wait()
    else {
      end()
      expire()
    }
  }
  function wait(): void {
    timer = setTimeout(look, Math.min(leftMs, LOOK_MS))
  }

  wait()
  return {
    restart() {
      if (isOver) return
      clearTimeout(timer)
      leftMs = ms
      since = Date.now()
      wait()
    },
    end,
  }
}

/** Stops waiting for `work` after `ms`, with the error that `timeoutError` makes. The work itself goes on. */
export function withTimeLimit<T>(work: Promise<T>, ms: number, timeoutError: () => Error): Promise<T> {
  return new Promise((resolve, reject) => {
    const limit = startLimit(ms, () => reject(timeoutError()))
    work.then(resolve, reject).finally(limit.end)
  })
}

export interface Deferred<T> {
  promise: Promise<T>
  resolve(value: T): void
  reject(reason: unknown): void
}

export function deferred<T = void>(): Deferred<T> {
  let resolve!: Deferred<T>['resolve']
  let reject!: Deferred<T>['reject']
  const promise = new Promise<T>((onValue, onError) => {
    resolve = onValue
    reject = onError
  })
  return { promise, resolve, reject }
}
