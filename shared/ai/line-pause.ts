// A batch waits while the line is down. Without it, an outage of a minute would fail all that is left of a night.
import { delay, startAwakeClock } from '../async/waits'
import { cutText, errorMessage } from '../values'
import { isForAuthor, isFreeToRepeat, tellsOfLine, withFate } from './fate'

/** After the first, the second and each further failure of the line in a row. */
const PAUSES_MS = [15_000, 60_000, 240_000]
const STOP_CHECK_MS = 250
const WAKING_CHECK_MS = 30_000

/** What fails for so long may have a fault of its own, and would hold up the rest of the batch. */
export const ITEM_PATIENCE_MS = 3_600_000

/** In a row. Each may still be about one item, such as a long one that the rest of the money does not cover. */
const MOST_REFUSALS = 3

export const LINE_DOWN = '线路暂时不通，稍后自动接着做'
const LONGEST_REASON = 160

export interface Repeating {
  isStopped(): boolean
  /** Without it, for as long as it takes. With none, the work doesn't wait for the line at all. */
  patienceMs?: number
}

export type LinePause = ReturnType<typeof createLinePause>

/** `tell` hears why the batch waits, which the author may be able to help, and nothing once it goes on. */
export function createLinePause(tell: (notice?: string) => void) {
  let isDown = false
  /** What the last one said. */
  let failure = ''
  let pauseCount = 0
  let pause: Promise<void> | undefined
  let refusals = 0

  async function wait(isStopped: () => boolean): Promise<void> {
    const since = Date.now()
    const pauseMs = PAUSES_MS[Math.min(pauseCount++, PAUSES_MS.length - 1)] ?? 0
    tell(`${LINE_DOWN}：${cutText(failure, LONGEST_REASON, '…')}`)
    // By the clock, since a hidden page hears of its timers once a minute. One that is set back must not hold it for hours.
    while (Math.abs(Date.now() - since) < pauseMs && !isStopped()) await delay(STOP_CHECK_MS)
    isDown = false
    pause = undefined
    tell()
  }

  /** For whoever chooses his next work only then. All lanes of a batch wait together. */
  async function untilUp(isStopped: () => boolean): Promise<void> {
    if (!isDown || isStopped()) return
    pause ??= wait(isStopped)
    await pause
  }

  /**
   * Does the work when the line is up, and once more after each pause, as long as it fails for nothing but the line and
   * costs nothing. What an empty account has refused several times fails unasked from then on. Work that had nothing to
   * ask answers false.
   */
  async function repeat<Result>(work: () => Promise<Result>, repeating: Repeating): Promise<Result> {
    const { isStopped, patienceMs = Number.POSITIVE_INFINITY } = repeating
    if (patienceMs > 0) await untilUp(isStopped)
    if (refusals >= MOST_REFUSALS) throw withFate('unpayable', new Error(failure))
    const awakeMs = startAwakeClock()
    const clock = setInterval(awakeMs, WAKING_CHECK_MS)
    try {
      for (;;) {
        try {
          const result = await work()
          if (result !== false) {
            pauseCount = refusals = 0
            isDown = false
          }
          return result
        } catch (error) {
          failure = errorMessage(error)
          isDown = tellsOfLine(error)
          refusals = isForAuthor(error) ? refusals + 1 : 0
          if (!isFreeToRepeat(error)) throw error
          isDown = true
          if (awakeMs() >= patienceMs) throw error
          await untilUp(isStopped)
          if (isStopped()) throw error
        }
      }
    } finally {
      clearInterval(clock)
    }
  }

  return { untilUp, repeat }
}
