import { AiCanceledError } from '@renderer/ai/client'
import { startStore } from '@renderer/testing/store-fixture'
import { LINE_DOWN } from '@shared/ai/line-pause'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createAdaptationSession } from '../session'
import { createLocalStep } from './task-caller'

test('a step waits for a line that takes nothing on, and a stop ends the wait', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  let upAt = Date.now() + 600_000
  const diagnostic = { stage: 'model', source: 'provider', statusCode: 503 }
  const generateAi = vi.fn(async () =>
    Date.now() < upAt
      ? { success: false, error: '写作模型请求失败（503）', meta: { diagnostic } }
      : { success: true, result: { cards: [] } },
  )
  await startStore(undefined, { generateAi: generateAi as never })
  const session = createAdaptationSession('w', {} as never)
  session.progress.value = '正在拆剧情卡'
  const stopping = new AbortController()
  const { call } = createLocalStep(session, stopping.signal)
  const answer = call('adaptation-plot-cards', {})
  await vi.advanceTimersByTimeAsync(5000)
  expect(session.progress.value).toContain(LINE_DOWN)
  await vi.advanceTimersByTimeAsync(900_000)
  expect([await answer, session.progress.value]).toEqual([{ cards: [] }, '正在拆剧情卡'])

  upAt = Number.POSITIVE_INFINITY
  const stopped = expect(call('adaptation-plot-cards', {})).rejects.toThrow(AiCanceledError)
  await vi.advanceTimersByTimeAsync(5000)
  stopping.abort()
  await vi.advanceTimersByTimeAsync(500)
  await stopped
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
