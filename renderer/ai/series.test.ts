import { payerChanges } from '@renderer/store/account-resets'
import { startStore } from '@renderer/testing/store-fixture'
import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { AiFailedError } from './client'
import { describeOpenBatches } from './open-batches'
import { runSeries } from './series'

const MINUTE = 60_000

async function begin(length: number, work: (item: number) => Promise<unknown>) {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { store } = await startStore()
  const items = Array.from({ length }, (_, at) => at)
  const ended = { made: 0, failed: 0 }
  const task = { key: 'night', kind: 'other', label: '一夜', total: length }
  const series = runSeries(store, task, ({ order, each }) =>
    each(items, 1, (item) =>
      order(() => work(item)).then(
        () => ended.made++,
        () => ended.failed++,
      ),
    ),
  )
  return { store, series, ended }
}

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
  const meta = normalizeAiRun({ diagnostic: { stage: 'model', source: 'provider', statusCode: 503 } })
  const { series, ended } = await begin(3, async () => {
    if (Date.now() < upAt) throw new AiFailedError('写作模型请求失败（503）', { text: '', meta })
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
