/*
 * Measures long tasks and the time from a press to the following paint, and sends the timings to
 * the host in batches. `record` queues a timing and either sends at once or sets a timer; `send`
 * lets one batch out at a time and sets the timer again for what is left.
 */
import type { PerformanceTiming } from '@shared/diagnostics/performance'
import type { AskHost } from './ask-host'

const FLUSH_DELAY_MS = 2000
const FLUSH_AT = 50
const MAX_PER_SEND = 100
/** Measuring every press would add work to every gesture. */
const PRESSES_PER_SAMPLE = 10

/** Samples how quickly the canvas answers. What cannot be sent is lost without a word. */
export function installPerformanceSampling(ask: AskHost): void {
  const waiting: PerformanceTiming[] = []
  let isScheduled = false
  let isSending = false
  let presses = 0

  function schedule(): void {
    if (isScheduled) return
    isScheduled = true
    setTimeout(() => {
      isScheduled = false
      void send()
    }, FLUSH_DELAY_MS)
  }

  async function send(): Promise<void> {
    // While a batch is under way nothing else is sent; the running call sees to the rest when it
    // ends.
    if (isSending || !waiting.length) return
    isSending = true
    // The batch leaves the queue before the outcome is known and is not put back. `ask` answers a
    // rejected request as a failure, so the flag below is still reset.
    await ask('recordPerformanceEvents', waiting.splice(0, MAX_PER_SEND))
    isSending = false
    if (waiting.length) schedule()
  }

  function record(name: string, durationMs: number): void {
    // Keeps out NaN, infinite and negative durations.
    if (!Number.isFinite(durationMs) || durationMs < 0) return
    waiting.push({ source: 'renderer', name, durationMs })
    // The fiftieth waiting timing sends without delay; fewer wait up to two seconds.
    if (waiting.length >= FLUSH_AT) void send()
    else schedule()
  }

  function onPress(): void {
    // The count runs from 0 to 9 and wraps, so the tenth press is measured, then the twentieth.
    presses = (presses + 1) % PRESSES_PER_SAMPLE
    if (presses) return
    const pressedAt = performance.now()
    // The first frame's callback runs before that frame is painted.
    requestAnimationFrame(() =>
      requestAnimationFrame(() => record('canvas.pointer-to-paint', performance.now() - pressedAt)),
    )
  }

  // Long tasks are observed only where the browser lists that entry type; presses are sampled
  // regardless.
  if (globalThis.PerformanceObserver?.supportedEntryTypes?.includes('longtask')) {
    const observer = new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) record('canvas.long-task', duration)
    })
    observer.observe({ type: 'longtask' })
  }
  addEventListener('pointerdown', onPress, { capture: true, passive: true })
  // The timer may not fire again once the page is going, so what waits is sent now, up to one
  // batch.
  addEventListener('pagehide', () => void send())
}
