import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createLinePause, ITEM_PATIENCE_MS } from './line-pause'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it.each([
  ['slept through the night', 1, true],
  ['was awake and without a line for more than an hour', Number.POSITIVE_INFINITY, false],
])('work goes on or ends where the machine %s', async (_, failures, isDone) => {
  let tries = 0
  const work = async () => {
    tries++
    if (tries === 1 && isDone) vi.setSystemTime(Date.now() + 8 * ITEM_PATIENCE_MS)
    if (tries <= failures) throw new Error('fetch failed')
    return 'text'
  }
  const repeating = { isFree: () => true, isStopped: () => false, patienceMs: ITEM_PATIENCE_MS }
  const outcome = createLinePause(() => {})
    .repeat(work, repeating)
    .then(
      () => true,
      () => false,
    )
  await vi.advanceTimersByTimeAsync(2 * ITEM_PATIENCE_MS)
  expect(await outcome).toBe(isDone)
  expect(vi.getTimerCount()).toBe(0)
})
