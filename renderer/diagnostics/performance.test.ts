import { recordRendererPerformance, startRendererPerformanceDiagnostics } from '@renderer/platform/performance'
import { installFakeBridge } from '@renderer/testing/fake-bridge'
import type { PlatformApi } from '@shared/channels'
import { expect, onTestFinished, test, vi } from 'vitest'

test('timings leave in batches, a failed batch is dropped, and two starts measure once', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const recordPerformanceEvents = vi.fn<PlatformApi['recordPerformanceEvents']>().mockRejectedValue(new Error('gone'))
  installFakeBridge({ recordPerformanceEvents })
  const stop = startRendererPerformanceDiagnostics()
  expect(startRendererPerformanceDiagnostics()).toBe(stop)

  for (let index = 0; index < 449; index++) recordRendererPerformance('a.b', index)
  window.dispatchEvent(new Event('pointerdown'))
  stop()
  window.dispatchEvent(new Event('pointerdown'))
  await vi.runAllTimersAsync()

  const batches = recordPerformanceEvents.mock.calls.map(([events]) => events)
  expect(batches.map(({ length }) => length)).toEqual([200, 200, 50])
  expect(batches.flat().at(-1)).toMatchObject({ name: 'renderer.pointer-to-paint', payloadSizeBucket: 'unknown' })
})
