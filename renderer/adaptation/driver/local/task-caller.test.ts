import { startStore } from '@renderer/testing/store-fixture'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createAdaptationSession } from '../session'
import { createLocalStep } from './task-caller'

test('an answer that was paid for waits for a disk that is full, until the author stops the step', async () => {
  const isFull = { success: false, error: '磁盘可用空间不足', code: 'SQLITE_FULL' } as const
  const saveAdaptationCheckpoint = vi
    .fn(async () => ({ success: true }) as never)
    .mockResolvedValueOnce(isFull as never)
  await startStore(undefined, { saveAdaptationCheckpoint })
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const session = createAdaptationSession('w', {} as never)
  session.run.value = { id: 'run' } as never
  const stopping = new AbortController()
  const step = createLocalStep(session, stopping.signal)
  const saved = step.session.checkpoint('stages', {})
  await vi.waitFor(() => expect(session.progress.value).toBe(isFull.error))
  await vi.runAllTimersAsync()
  await saved
  expect(saveAdaptationCheckpoint).toHaveBeenCalledTimes(2)

  saveAdaptationCheckpoint.mockResolvedValue(isFull as never)
  const unsaved = step.session.checkpoint('stages', {})
  stopping.abort(new Error('已停止'))
  await expect(unsaved).rejects.toThrow('已停止')
})
