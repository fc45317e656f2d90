/** While `work` runs, every further call shares its outcome. */
export function singleFlight<Args extends unknown[], T>(
  work: (...args: Args) => Promise<T>,
): (...args: Args) => Promise<T> {
  let running: Promise<T> | undefined
  return (...args) =>
    (running ??= work(...args).finally(() => {
      running = undefined
    }))
}

/** The same among the calls that `keyOf` gives one key. */
export function singleFlightPerKey<Args extends unknown[], T>(
  keyOf: (...args: Args) => string,
  work: (...args: Args) => Promise<T>,
): (...args: Args) => Promise<T> {
  const running = new Map<string, Promise<T>>()
  return (...args) => {
    const key = keyOf(...args)
    const run = running.get(key) ?? work(...args).finally(() => running.delete(key))
    running.set(key, run)
    return run
  }
}
