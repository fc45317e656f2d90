import { finiteNumber } from '@shared/values'

/** For an event that is lost. The stream says so when it is open again. */
const PATIENCE_MS = 1000

/**
 * How many of the host's changes the event stream has told of. Answers can overtake it, and a page that takes one before
 * what the host said first would take the older of two records for the newer one.
 */
export function createToldChanges() {
  /** Nothing while the stream does not say up to which change the page has to read for itself. */
  let told: number | undefined
  const waiting = new Map<() => void, number>()

  /** Answers whether the page has heard of all before it, too. */
  function note(count: unknown): boolean {
    if (told === undefined) return false
    told = Math.max(told, finiteNumber(count) ?? 0)
    for (const [goOn, awaited] of waiting) if (awaited <= told) goOn()
    return true
  }

  return {
    begin(count: unknown): void {
      told ??= 0
      note(count)
    },
    note,
    /** Resolves when the page has been told of this many. */
    async until(count: number): Promise<void> {
      if (told === undefined || count <= told) return
      await new Promise<void>((resolve) => {
        function goOn(): void {
          clearTimeout(limit)
          waiting.delete(goOn)
          resolve()
        }
        const limit = setTimeout(goOn, PATIENCE_MS)
        waiting.set(goOn, count)
      })
    },
    end(): void {
      told = undefined
      for (const goOn of waiting.keys()) goOn()
    },
  }
}
