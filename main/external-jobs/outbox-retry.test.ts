import type { PlanAOutboxState, PlanAPublicOutboxEntry } from '@shared/external-jobs/types'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createOutboxRetry } from './outbox-retry'

const entry = { entryId: 'e1', state: 'pending_upload', cancelled: false } as PlanAPublicOutboxEntry

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function start(state: PlanAOutboxState, retryUploadOutbox = vi.fn(async () => [])) {
  const bridge = { listUploadOutbox: vi.fn(async () => [{ ...entry, state }]), retryUploadOutbox }
  return { bridge, retry: createOutboxRetry(() => bridge) }
}

it('tries again after twice the time for as long as something waits', async () => {
  const { bridge, retry } = start('uploaded_pending_commit')
  await retry.retryPlanAOutbox()
  for (const [seconds, runs] of [
    [29, 1],
    [1, 2],
    [60, 3],
    [120, 4],
    [240, 5],
    [300, 6],
    [300, 7],
  ] as const) {
    await vi.advanceTimersByTimeAsync(seconds * 1000)
    expect(bridge.retryUploadOutbox).toHaveBeenCalledTimes(runs)
  }
  retry.stop()
  retry.onBridgeEvent({ type: 'outbox', entry })
  expect(vi.getTimerCount()).toBe(0)
})

it('runs after a new output, also one that comes during a run, and then rests', async () => {
  const { bridge, retry } = start('committed')
  bridge.listUploadOutbox.mockImplementationOnce(async () => {
    retry.onBridgeEvent({ type: 'outbox', entry })
    return []
  })
  await retry.retryPlanAOutbox()
  expect(vi.getTimerCount()).toBe(1)
  await vi.advanceTimersByTimeAsync(30_000)
  expect(bridge.listUploadOutbox).toHaveBeenCalledTimes(2)
  expect(bridge.retryUploadOutbox).not.toHaveBeenCalled()
  expect(vi.getTimerCount()).toBe(0)

  retry.onBridgeEvent({ type: 'outbox', entry: { ...entry, cancelled: true } })
  expect(vi.getTimerCount()).toBe(0)
})

it('counts a failure as work that waits, and logs it without secrets', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  const { retry } = start(
    'pending_upload',
    vi.fn(async () => Promise.reject(new Error('bad sessionid=abcdef'))),
  )
  await retry.retryPlanAOutbox()
  expect(warn).toHaveBeenCalledWith('[plan-a] Outbox recovery attempt failed:', 'bad sessionid=[REDACTED]')
  expect(vi.getTimerCount()).toBe(1)
  warn.mockRestore()
})
