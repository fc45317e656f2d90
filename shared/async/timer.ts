interface RestartableTimer {
  /** When it fires, or null while it is not running. */
  readonly dueAt: number | null
  restart(delayMs: number): void
  /** Starts it or brings it forward, and never puts it off: an author who pauses only briefly would never be saved. */
  startWithin(delayMs: number): void
  cancel(): void
}

export function createTimer(fire: () => unknown): RestartableTimer {
  let handle: ReturnType<typeof setTimeout> | undefined
  let dueAt: number | null = null

  function cancel(): void {
    clearTimeout(handle)
    dueAt = null
  }

  function restart(delayMs: number): void {
    cancel()
    dueAt = Date.now() + delayMs
    handle = setTimeout(() => {
      dueAt = null
      fire()
    }, delayMs)
  }

  return {
    get dueAt() {
      return dueAt
    },
    restart,
    startWithin(delayMs) {
      if (dueAt === null || Date.now() + delayMs < dueAt) restart(delayMs)
    },
    cancel,
  }
}
