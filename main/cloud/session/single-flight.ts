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
