// A batch waits while the line is down. Without it, an outage of a minute would fail all that is left of a night.
import { NEVER_CONNECTED } from '@shared/ai/never-connected'
import { delay } from '@shared/async/waits'
import { errorMessage } from '@shared/values'

/** After the first, the second and each further failure of the line in a row. */
const PAUSES_MS = [15_000, 60_000, 240_000]
const STOP_CHECK_MS = 1000

export const LINE_DOWN = '线路暂时不通，稍后自动接着做'

/** The line is down or busy, for whatever is asked. */
export const LINE_FAULTS = [
  NEVER_CONNECTED,
  /(?<!\d)(?:408|429|5\d\d)(?!\d)/,
  /超时|timeout|timed\s*out/i,
  /超过\s*\d+\s*秒/,
  /网络|network|fetch failed|socket|econnreset|econnrefused|enotfound|epipe|connection reset/i,
  /(?:stream disconnected|upstream response stream ended) before completion/i,
]

export type LinePause = ReturnType<typeof createLinePause>

/** `tell` hears when the batch begins to wait, and when it goes on. Nothing that has failed is ordered again here. */
export function createLinePause(tell: (isWaiting: boolean) => void) {
  let isDown = false
  let pauseCount = 0
  let pause: Promise<void> | undefined

  async function wait(isStopped: () => boolean): Promise<void> {
    const goesOnAt = Date.now() + (PAUSES_MS[Math.min(pauseCount++, PAUSES_MS.length - 1)] ?? 0)
    tell(true)
    // By the clock, since a hidden page hears of its timers once a minute.
    while (Date.now() < goesOnAt && !isStopped()) await delay(STOP_CHECK_MS)
    isDown = false
    pause = undefined
    tell(false)
  }

  return {
    isDown: () => isDown,
    noteSuccess(): void {
      pauseCount = 0
      isDown = false
    },
    noteFailure(error: unknown): void {
      const text = errorMessage(error)
      isDown = LINE_FAULTS.some((fault) => fault.test(text))
    },
    /** To be awaited before each order. All lanes of a batch wait together. */
    async untilUp(isStopped: () => boolean): Promise<void> {
      if (!isDown || isStopped()) return
      pause ??= wait(isStopped)
      await pause
    },
  }
}
