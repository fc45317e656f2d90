// What work costs, which other programs on the machine do not add to.
import { readdirSync, readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'

/** Of a whole process so far, in milliseconds, as Linux counts it. Threads that have ended are left out. */
export function processorTimeOf(pid: number): number {
  const threads = readdirSync(`/proc/${pid}/task`)
  const nanoseconds = threads.map((thread) =>
    Number(readFileSync(`/proc/${pid}/task/${thread}/schedstat`, 'utf8').split(' ')[0]),
  )
  return nanoseconds.reduce((sum, time) => sum + time, 0) / 1e6
}

/** Of this process for a piece of work. */
export async function workOf(work: () => unknown): Promise<number> {
  const before = process.cpuUsage()
  await work()
  const { user, system } = process.cpuUsage(before)
  return (user + system) / 1000
}

const NEXT_PAINT = 'new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))'

/** Of a page's thread for an expression that it evaluates, and until what that brings about is painted. */
export async function pageWorkOf(page: Page, expression: string): Promise<number> {
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable', { timeDomain: 'threadTicks' })
  async function worked(): Promise<number> {
    const { metrics } = await session.send('Performance.getMetrics')
    return 1000 * (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? Number.NaN)
  }
  const before = await worked()
  await page.evaluate(expression)
  await page.evaluate(NEXT_PAINT)
  const after = await worked()
  await session.detach()
  return after - before
}
