import type { Series } from '@renderer/ai/series'
import { startStore } from '@renderer/testing/store-fixture'
import { LINE_DOWN } from '@shared/ai/line-pause'
import { expect, onTestFinished, test, vi } from 'vitest'
import { aRun } from '../../testing'
import { createAdaptationSession } from '../session'
import { runLocalStep } from './local-engine'
import { createLocalStep } from './task-caller'

test('a step waits for a line that takes nothing on, and shows why', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const upAt = Date.now() + 600_000
  const diagnostic = { stage: 'model', source: 'provider', statusCode: 503 }
  const generateAi = async () =>
    Date.now() < upAt
      ? { success: false, error: '写作模型请求失败（503）', meta: { diagnostic } }
      : { success: true, result: { profile: {} } }
  await startStore(undefined, {
    generateAi: generateAi as never,
    saveAdaptationCheckpoint: async () => ({ success: true }) as never,
    saveAdaptationRun: async ({ run }) => ({ success: true, result: run }),
  })
  const success = vi.fn()
  const session = createAdaptationSession('w', { success } as never)
  session.run.value = aRun({ stages: [{ id: 's1' }] }, { leadSelection: { name: '沈舟' } as never })
  const step = runLocalStep(session, { task: 'tone' })
  await vi.advanceTimersByTimeAsync(5000)
  expect(session.progress.value).toContain(LINE_DOWN)
  await vi.advanceTimersByTimeAsync(900_000)
  await step
  expect(success).toHaveBeenCalledOnce()
})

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
  const step = createLocalStep(session, { signal: stopping.signal } as Series)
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
