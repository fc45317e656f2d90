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

/**
 * Answers the function that tells for how long the machine has been awake since. It counts from one question to the next,
 * so it is asked every minute. Timers and `performance.now` go on in the sleep of some systems.
 */
export function startAwakeClock(): () => number {
  let awakeMs = 0
  let last = Date.now()
  return () => {
    const now = Date.now()
    awakeMs += Math.min(Math.max(now - last, 0), LONGEST_STEP_MS)
    last = now
    return awakeMs
  }
}

export interface TimeLimit {
  /** All of the time is left again, unless it is over. */
  restart(): void
  /** Answers what was left of it. */
  end(): number
}

/** Calls `expire` after `ms`, of which a machine that sleeps uses up none: at its waking the answer may be there at once. */
export function startLimit(ms: number, expire: () => void): TimeLimit {
  let awakeMs = startAwakeClock()
  let timer: ReturnType<typeof setTimeout>
  let isOver = false

  function end(): number {
    clearTimeout(timer)
    isOver = true
    return ms - awakeMs()
  }
  function look(): void {
    const leftMs = ms - awakeMs()
    if (leftMs > 0) wait(leftMs)
    else {
      end()
      expire()
    }
  }
  function wait(leftMs: number): void {
    timer = setTimeout(look, Math.min(leftMs, LOOK_MS))
  }

  wait(ms)
  return {
    restart() {
      if (isOver) return
      clearTimeout(timer)
      awakeMs = startAwakeClock()
      wait(ms)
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
