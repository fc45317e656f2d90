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
