import { installFakeBridge } from '@renderer/testing/fake-bridge'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createReviewState } from '../state'
import { once, type Run } from './run'

it('a result that was paid for waits for a disk that is full', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const save = vi.fn().mockResolvedValue({ success: true, result: {} })
  save.mockResolvedValueOnce({ success: false, error: '磁盘可用空间不足', code: 'SQLITE_FULL' })
  installFakeBridge({ saveLocalChapterReviewCheckpoint: save })
  const state = createReviewState()
  const run = { state, signal: new AbortController().signal, checkpoints: [], live: { key: {} } } as unknown as Run
  const ask = vi.fn(async () => '三处')
  const answer = once(run, { stage: 'episode:story' }, ask)
  await vi.waitFor(() => expect(state.progressLabel.value).toBe('磁盘可用空间不足'))
  await vi.runAllTimersAsync()
  expect(await answer).toBe('三处')
  expect([ask.mock.calls.length, save.mock.calls.length]).toEqual([1, 2])
})
