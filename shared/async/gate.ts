export interface Gate {
  /** Waits for a slot, first come first served, and answers the function that gives it back. */
  acquire(signal?: AbortSignal): Promise<() => void>
  run<T>(work: () => T | Promise<T>, signal?: AbortSignal): Promise<T>
}

/** Lets at most `slots` holders through at once. */
export function createGate(slots: number): Gate {
  const waiting: Array<() => void> = []
  let taken = 0

  function waitForSlot(signal?: AbortSignal): Promise<void> {
    return new Promise((resolve, reject) => {
      const admit = () => {
        signal?.removeEventListener('abort', leave)
        resolve()
      }
      const leave = () => {
        waiting.splice(waiting.indexOf(admit), 1)
        reject(signal?.reason)
      }
      waiting.push(admit)
      signal?.addEventListener('abort', leave, { once: true })
    })
  }

  async function acquire(signal?: AbortSignal) {
    signal?.throwIfAborted()
    if (taken < slots) taken++
    else await waitForSlot(signal)
    let released = false
    return () => {
      if (released) return
      released = true
      // The slot goes straight to the oldest waiter, so that no newcomer can slip in between.
      const next = waiting.shift()
      if (next) next()
      else taken--
    }
  }

  return {
    acquire,
    async run(work, signal) {
      const release = await acquire(signal)
      try {
        return await work()
      } finally {
        release()
      }
    },
  }
}
