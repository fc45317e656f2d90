import { abortable, deferred } from '@shared/async/waits'

/** What begins after `hold` waits in `passed`, until the function is called that `hold` has returned. For tests. */
export function createHold() {
  let held = Promise.resolve()
  return {
    hold() {
      const { promise, resolve } = deferred()
      held = promise
      return resolve
    },
    passed: (signal: AbortSignal) => abortable(held, signal),
  }
}
