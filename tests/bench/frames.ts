// What the page's thread spends on each frame, taken from the browser's own trace.
import type { Page } from 'playwright-core'
import { median } from './timing'

interface TraceEvent {
  name: string
  pid: number
  tid: number
  /** Microseconds, as are `dur` on the clock and `tdur` on the processor. */
  ts: number
  dur?: number
  tdur?: number
}

export interface Frame {
  /** Processor time, which other programs on the machine do not add to. */
  workMs: number
  /** The same work on the clock. */
  clockMs: number
}

const CATEGORIES = ['-*', 'disabled-by-default-devtools.timeline', 'disabled-by-default-devtools.timeline.frame']

/** A frame is charged with every task since the frame before it, up to and including the task that draws it. */
function framesOf(trace: TraceEvent[]): Frame[] {
  const drawn = trace.filter(({ name }) => name === 'BeginMainThreadFrame')
  // Another tab may draw as well, but only the recorded one does so all the time.
  const recorded = median(drawn.map(({ pid }) => pid))
  const begins = drawn.filter(({ pid }) => pid === recorded).sort((a, b) => a.ts - b.ts)
  const [first] = begins
  if (!first) throw new Error('The trace shows no frame')
  const tasks = trace
    .filter(({ name, pid, tid, ts }) => name === 'RunTask' && pid === first.pid && tid === first.tid && ts > first.ts)
    .sort((a, b) => a.ts - b.ts)
  const frames: Frame[] = [{ workMs: 0, clockMs: 0 }]
  for (const { ts, dur = 0, tdur = dur } of tasks) {
    const frame = frames.at(-1)!
    frame.workMs += tdur / 1000
    frame.clockMs += dur / 1000
    if (begins.some((begin) => begin.ts >= ts && begin.ts <= ts + dur)) frames.push({ workMs: 0, clockMs: 0 })
  }
  return frames
}

export async function recordFrames(page: Page, action: () => Promise<unknown>): Promise<Frame[]> {
  const browser = page.context().browser()!
  // With a frame always asked for, work that paints nothing is still charged to the frame that it would hold up.
  const ticker = await page.evaluateHandle(() => {
    const state = { running: true }
    const tick = () => state.running && requestAnimationFrame(tick)
    tick()
    return state
  })
  await browser.startTracing(page, { categories: CATEGORIES })
  await action()
  const trace = await browser.stopTracing()
  await ticker.evaluate((state) => (state.running = false))
  return framesOf(JSON.parse(trace.toString()).traceEvents)
}
