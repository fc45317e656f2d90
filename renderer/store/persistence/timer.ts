/**
 * A one-shot timer with at most one pending call: a restart replaces the earlier one.
 */
export interface RestartableTimer {
  /** When it fires, or null while it is not running. */
  readonly dueAt: number | null
  restart(delayMs: number): void
  cancel(): void
}

export function createTimer(fire: () => unknown): RestartableTimer {
  let handle: ReturnType<typeof setTimeout> | undefined
  let dueAt: number | null = null

  function cancel(): void {
    clearTimeout(handle)
    dueAt = null
  }

  return {
    get dueAt() {
      return dueAt
    },
    restart(delayMs) {
      cancel()
      dueAt = Date.now() + delayMs
      handle = setTimeout(() => {
        // Cleared first, so that `fire` finds the timer idle and can restart it.
        dueAt = null
        fire()
      }, delayMs)
    },
    cancel,
  }
}
