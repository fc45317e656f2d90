import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { RunScope } from './runs'
import { runTurn } from './turn'

test('a reply that is still being written is not given up, and one that falls silent keeps what has come', async () => {
  const { store, bridge } = await startStore(libraryOf(1), {
    startAiAgentStream: async () => ({ success: true, result: { streamId: 's' } }),
    stopAiStream: async () => ({ success: true, result: { settled: true, alreadySettled: false } }),
  })
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const toast = { success: vi.fn(), info: vi.fn(), warning: vi.fn(), error: vi.fn() }
  const ask = (prompt: string) => {
    const at = { projectId: 'p1', sessionId: store.activeGlobalAssistantSession?.id ?? '' }
    const scope = { store, toast, project: store.currentProject, at, mode: 'ingest', workspace: store.currentWorkspace }
    return runTurn(scope as RunScope, prompt)
  }
  const lastReply = () => store.activeGlobalAssistantSession?.messages.at(-1)?.content

  const first = ask('梳理设定')
  for (const delta of ['一', '二', '三', '四']) {
    await vi.advanceTimersByTimeAsync(100_000)
    bridge.emit('onAiStreamEvent', { streamId: 's', type: 'chunk', delta, charCount: 1 })
  }
  bridge.emit('onAiStreamEvent', {
    streamId: 's',
    type: 'done',
    content: '一二三四',
    meta: normalizeAiRun({ id: 'r' }),
  })
  await first
  expect(lastReply()).toBe('一二三四')

  const second = ask('继续')
  await vi.advanceTimersByTimeAsync(1000)
  bridge.emit('onAiStreamEvent', { streamId: 's', type: 'chunk', delta: '开头', charCount: 2 })
  await vi.advanceTimersByTimeAsync(200_000)
  await second
  expect(lastReply()).toMatch(/^开头\n\n> 处理失败：AI 任务超时/)
})
