import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { withFate } from './fate'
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
    if (tries <= failures) throw withFate('untaken', new Error('fetch failed'))
    return 'text'
  }
  const repeating = { isStopped: () => false, patienceMs: ITEM_PATIENCE_MS }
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

it('asks an account that is used up three times, not for each of forty, and goes on where only one was refused', async () => {
  const asked: number[] = []
  const line = createLinePause(() => {})
  const repeating = { isStopped: () => false }
  const failures: string[] = []
  for (let item = 0; item < 40; item++) {
    const work = async () => {
      asked.push(item)
      if (item === 1 || item > 9) throw new Error('模型账户余额不足（模型服务返回 402）')
    }
    await line.repeat(work, repeating).catch((error) => failures.push(error.message))
  }
  expect(asked).toEqual([...Array(13).keys()])
  expect([failures.length, new Set(failures).size]).toEqual([31, 1])
})

it('a clock that is set back does not hold up a batch', async () => {
  const line = createLinePause(() => {})
  const repeating = { isStopped: () => false }
  await line.repeat(() => Promise.reject(new Error('fetch failed')), repeating).catch(() => {})
  const next = vi.fn()
  void line.repeat(next, repeating)
  await vi.advanceTimersByTimeAsync(1000)
  expect(next).not.toHaveBeenCalled()
  vi.setSystemTime(Date.now() - 8 * 3_600_000)
  await vi.advanceTimersByTimeAsync(15_000)
  expect(next).toHaveBeenCalled()
})
