import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { abortable, deferred } from '@shared/async/waits'
import type { AnswerOf, PlatformApi } from '@shared/channels'
import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { AiCanceledError, type AiRequest, streamAi } from './client'
import { requestTrackedAi, trackAi } from './tracked'

const request: AiRequest<'outline-item'> = { task: 'outline-item', context: {} }
const meta = normalizeAiRun({ id: 'run' })
const task = (key: string, timeoutMs?: number) => ({ key, kind: 'outline', label: key, timeoutMs })

async function startWithWaitingHost() {
  const waiting = new Map<string | undefined, (answer: AnswerOf<'generateAi'>) => void>()
  const started = await startStore(libraryOf(1), {
    generateAi: ({ clientTaskId }) => new Promise((resolve) => waiting.set(clientTaskId, resolve)),
    async cancelAiTask(id) {
      waiting.get(id)?.({ success: false, error: '任务已被取消。' })
      waiting.delete(id)
      return { success: true }
    },
  })
  return { ...started, waiting }
}

test('canceling the older of two tasks leaves the newer one running, and a running key is refused', async () => {
  const { store, waiting } = await startWithWaitingHost()
  const older = requestTrackedAi(task('甲'), request)
  const newer = requestTrackedAi(task('乙'), request)
  await expect(requestTrackedAi(task('乙'), request)).rejects.toThrow('AI 任务「乙」正在进行中，请稍候。')

  store.cancelAiTask('甲')
  await expect(older).rejects.toThrow(AiCanceledError)
  expect(store.runningAiTasks).toMatchObject([{ key: '乙', projectId: 'p1' }])
  expect(store.recentAiTasks).toMatchObject([{ key: '甲', stage: 'canceled' }])

  for (const answer of waiting.values()) answer({ success: true, result: { title: '开端' }, meta })
  expect((await newer).result).toEqual({ title: '开端' })
})

test('stopping ends also what waits for the author, and reads as a stop', async () => {
  const { store } = await startWithWaitingHost()
  const gate = trackAi(task('甲'), ({ signal }) => abortable(new Promise(() => {}), signal))
  store.cancelAiTask('甲')
  await expect(gate).rejects.toThrow(AiCanceledError)
})

test('a model that still thinks is not given up, and one that says no more is', async () => {
  const { waiting, bridge } = await startWithWaitingHost()
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const outcome = requestTrackedAi(task('甲'), request).catch((error: Error) => error.message)
  await vi.advanceTimersByTimeAsync(170_000)
  const [streamId = ''] = waiting.keys()
  bridge.emit('onAiStreamEvent', { streamId, type: 'alive' })
  await vi.advanceTimersByTimeAsync(170_000)
  expect(waiting.size).toBe(1)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(await outcome).toContain('AI 任务超时')
})

test('a task that times out is canceled in the host; its failure waits for the author, and spares a later run', async () => {
  const { store, waiting } = await startWithWaitingHost()
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const outcome = requestTrackedAi(task('甲'), request).catch((error: Error) => error.message)
  await vi.advanceTimersByTimeAsync(180_000)
  expect(await outcome).toBe('AI 任务超时（180s），已自动取消。模型较慢时，可在设置中调高“AI 任务时限”')
  expect(store.recentAiTasks).toMatchObject([{ stage: 'error' }])
  expect(waiting.size).toBe(0)

  store.registerManualTask(task('甲', 60_000))
  await vi.advanceTimersByTimeAsync(59_000)
  expect(store.isAiTaskRunning('甲')).toBe(true)
  await vi.advanceTimersByTimeAsync(1000)
  expect(store.recentAiTasks).toMatchObject([{ error: 'AI 任务超时（60s），进度提示已结束。' }])
  store.registerManualTask(task('乙', 60_000))
  store.finalizeManualTask('乙', 'error', '断线')
  await vi.advanceTimersByTimeAsync(3_600_000)
  expect(store.recentAiTasks).toMatchObject([{ error: '断线' }, { key: '甲' }])
  document.dispatchEvent(new Event('pointermove'))
  await vi.advanceTimersByTimeAsync(30_000)
  expect(store.recentAiTasks).toEqual([])
})

test('a stream takes its own events, also early ones, and can be stopped before it has started', async () => {
  const start = deferred<AnswerOf<'startAiStream'>>()
  const stopAiStream = vi.fn<PlatformApi['stopAiStream']>(async () => ({ success: false }))
  const { bridge } = await startStore(libraryOf(1), { startAiStream: () => start.promise, stopAiStream })
  const controller = new AbortController()
  const whole = streamAi(request)
  const stopped = streamAi(request, { signal: controller.signal })
  controller.abort()
  bridge.emit('onAiStreamEvent', { streamId: 'other', type: 'chunk', delta: '别', charCount: 1 })
  bridge.emit('onAiStreamEvent', { streamId: 's', type: 'chunk', delta: '雨夜', charCount: 2 })
  start.resolve({ success: true, result: { streamId: 's' } })

  await expect(stopped).rejects.toThrow(AiCanceledError)
  expect(stopAiStream).toHaveBeenCalledExactlyOnceWith({ streamId: 's' })
  bridge.emit('onAiStreamEvent', { streamId: 's', type: 'done', content: '', meta })
  expect((await whole).text).toBe('雨夜')
})
