import { deferred } from '@shared/async/waits'
import { expect, test, vi } from 'vitest'
import {
  createChapterReviewConcurrencyController as createLanes,
  runAdaptiveChapterReviewWorkerPool,
} from './concurrency'

test.each([
  ['growth ends at the ceiling', 0, 'ssssss', [6, 7, 8, 9, 10, 10]],
  ['above the start, only the first lane comes back slowly', 0, 'ssspsssss', [6, 7, 8, 6, 6, 6, 7, 8, 9]],
  ['below the start, every lane does', 0, 'psssssss', [3, 3, 3, 4, 4, 4, 5, 6]],
  ['pressure leaves two lanes', 0, 'ppp', [3, 2, 2]],
  ['growth waits for the prefix cache', 3, 'ssss', [5, 5, 6, 7]],
])('%s', (_, prefixCacheWarmupSuccesses, events, expected) => {
  const lanes = createLanes(20, { prefixCacheWarmupSuccesses })
  expect([...events].map((event) => (event === 's' ? lanes.recordSuccess() : lanes.recordPressure()))).toEqual(expected)
})

test('after a failure nothing starts, and the first failure is told when the rest has ended', async () => {
  const work = [deferred<boolean>(), deferred<boolean>(), deferred<boolean>()]
  const worker = vi.fn((item: (typeof work)[number]) => item.promise)
  const ended = vi.fn()
  const pool = runAdaptiveChapterReviewWorkerPool(work, createLanes(2), worker).catch(ended)
  work[1]?.reject('first')
  await new Promise((resolve) => setTimeout(resolve))
  expect(ended).not.toHaveBeenCalled()
  work[0]?.reject('second')
  await pool
  expect(ended).toHaveBeenCalledWith('first')
  expect(worker).toHaveBeenCalledTimes(2)
})
