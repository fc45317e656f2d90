import { startStore } from '@renderer/testing/store-fixture'
import { expect, it, vi } from 'vitest'
import { useFakeClock } from './testing'

useFakeClock()

it.each([
  [60, 180],
  [600, 600],
])('with a limit of %i s in the settings, long work is given up after %i s', async (configured, limit) => {
  const { store } = await startStore()
  store.updateAppSetting('aiTimeoutSeconds', configured)
  const task = { key: 'long', kind: 'outline', label: '长', leastTimeoutMs: 180_000 }
  const ended = vi.fn()
  store.runTrackedAiTask(task, () => new Promise(() => {})).catch(ended)
  await vi.advanceTimersByTimeAsync(limit * 1000 - 1)
  expect(ended).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  expect(ended).toHaveBeenCalledOnce()
})

it('an entry of work that goes on outlives the night', async () => {
  const { store } = await startStore()
  store.registerManualTask({ key: 'picture', kind: 'cover', label: '图', timeoutMs: 660_000 })
  vi.setSystemTime(Date.now() + 8 * 3_600_000)
  await vi.advanceTimersByTimeAsync(500_000)
  expect(store.isAiTaskRunning('picture')).toBe(true)
  await vi.advanceTimersByTimeAsync(160_000)
  expect(store.isAiTaskRunning('picture')).toBe(false)
})
