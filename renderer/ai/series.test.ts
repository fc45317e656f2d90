import type { AppStore } from '@renderer/store'
import { payerChanges } from '@renderer/store/account-resets'
import { startStore } from '@renderer/testing/store-fixture'
import { LINE_DOWN } from '@shared/ai/line-pause'
import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { AiCanceledError, AiFailedError } from './client'
import { describeOpenBatches } from './open-batches'
import { runSeries } from './series'

const MINUTE = 60_000

async function begin(length: number, work: (item: number) => Promise<unknown>) {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { store } = await startStore(undefined, {
    deleteLocalProject: async () => ({ success: true, pendingSessionCleanup: false }),
  })
  const items = Array.from({ length }, (_, at) => at)
  const ended = { made: 0, failed: 0 }
  const task = { key: 'night', kind: 'other', label: '一夜', total: length }
  const series = runSeries(task, ({ order, each }) =>
    each(
      items,
      1,
      async (item) => {
        await order(() => work(item))
        ended.made++
      },
      () => void ended.failed++,
    ),
  )
  return { store, series, ended }
}

const untaken = () =>
  new AiFailedError('写作模型请求失败（503）', {
    text: '',
    meta: normalizeAiRun({ diagnostic: { stage: 'model', source: 'provider', statusCode: 503 } }),
  })

test('a line that is down for a minute costs two items of a night, not all', async () => {
  const upAt = Date.now() + MINUTE
  const { series, ended } = await begin(80, async () => {
    if (Date.now() < upAt) throw new Error('写作模型请求失败（503）')
  })
  await vi.advanceTimersByTimeAsync(10 * MINUTE)
  await series
  expect(ended).toEqual({ made: 78, failed: 2 })
})

test('an item that nobody has taken on is made once the line is up', async () => {
  const upAt = Date.now() + 20 * MINUTE
  const { series, ended } = await begin(3, async () => {
    if (Date.now() < upAt) throw untaken()
  })
  await vi.advanceTimersByTimeAsync(30 * MINUTE)
  await series
  expect(ended).toEqual({ made: 3, failed: 0 })
})

test('whoever closes the studio over it reads what is left, and another team pays for none of that', async () => {
  const { store, series, ended } = await begin(3, async (item) => {
    if (item !== 1) return
    expect(describeOpenBatches(store)).toBe('“一夜”还有 2 项没有完成，关闭后剩下的不再生成。')
    payerChanges.call()
  })
  await series
  expect(ended).toEqual({ made: 2, failed: 0 })
  expect(store.recentAiTasks).toMatchObject([{ stage: 'canceled' }])
})

test.each([
  ['stopped', (store: AppStore) => store.cancelAiTask('night')],
  ['left without its book', (store: AppStore) => store.deleteProject(store.selectedProjectId)],
])('a series that is %s while it waits for the line sends nothing more', async (_, end) => {
  const work = vi.fn(() => Promise.reject(untaken()))
  const { store, series, ended } = await begin(3, work)
  await vi.advanceTimersByTimeAsync(1000)
  expect(store.runningAiTasks[0]?.description).toContain(LINE_DOWN)
  await end(store)
  await vi.advanceTimersByTimeAsync(1000)
  await series
  expect([work.mock.calls.length, ended]).toEqual([1, { made: 0, failed: 0 }])
  expect(store.recentAiTasks).toMatchObject([{ stage: 'canceled' }])
})

test('an item that was refused does not count as finished', async () => {
  const { store, series } = await begin(3, async (item) => {
    if (item === 1) throw new Error('模型拒绝了这次请求')
  })
  await series
  const progress = { completed: 2, total: 3 }
  expect(store.recentAiTasks).toMatchObject([{ stage: 'error', error: '模型拒绝了这次请求', progress }])
})

test('whoever stops one order by itself does not pay for the next', async () => {
  const work = vi.fn(() => Promise.reject(new AiCanceledError()))
  const { store, series, ended } = await begin(3, work)
  await series
  expect([work.mock.calls.length, ended]).toEqual([1, { made: 0, failed: 0 }])
  expect(store.recentAiTasks).toMatchObject([{ stage: 'canceled' }])
})
