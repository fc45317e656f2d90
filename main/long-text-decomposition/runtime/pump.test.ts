import { createGate } from '@shared/async/gate'
import type { LongTextJobSummary } from '@shared/long-text-decomposition/records'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { LongTextStoreCall } from '../store/api'
import { startPump } from './pump'

test('a job waits for a disk that is full, and tells so', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const job = { id: 'job', projectId: 'p1', status: 'paused' } as LongTextJobSummary
  const isFull = Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
  const store = vi.fn().mockResolvedValue(job).mockRejectedValueOnce(isFull)
  const report = vi.fn()
  const context = {
    store: store as LongTextStoreCall,
    slots: createGate(1),
    report,
    fetchFor: vi.fn(),
    loadSkills: vi.fn(),
  }
  const { ended } = startPump(context, { projectId: 'p1', jobId: 'job' }, {} as never, () => {})
  await vi.runAllTimersAsync()
  await ended
  expect(report.mock.calls).toEqual([[{ ...job, error: expect.stringContaining('磁盘可用空间不足') }]])
  expect(store.mock.calls.map(([method]) => method)).toEqual(['getSummary', 'getSummary', 'getSummary'])
})
