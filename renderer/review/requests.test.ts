import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import type { AiRunRecord } from '@shared/knowledge/types'
import { expect, it, onTestFinished, vi } from 'vitest'
import { requestWithRetry } from './requests'
import { createReviewState } from './state'

const THOUGHTS = 'AI 上游本次只返回了思考过程，没有返回最终正文（output_text=0）。'

/** A review's request on a line that is not streamed, whose host answers so. */
async function start(answer: () => { error: string; meta?: AiRunRecord }) {
  const generateAi = vi.fn(async () => ({ success: false as const, ...answer() }))
  const { store } = await startStore(libraryOf(1), { generateAi })
  store.updateActiveAiProfileModel('qwen')
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const stop = new AbortController()
  const job = { label: '语言', clientTaskId: 't', signal: stop.signal }
  const request = { task: 'short-drama-review-cache-warmup' as const, context: { scopeChapters: [] } }
  const outcome = requestWithRetry(createReviewState(), request, job).catch((error: Error) => error.message)
  await vi.advanceTimersByTimeAsync(3_600_000)
  stop.abort()
  return { outcome: await outcome, asked: generateAi.mock.calls.length }
}

it('waits for a busy line, but does not pay without end for a model that only thinks', async () => {
  const failures = ['503', THOUGHTS, '503', '503']
  const { outcome, asked } = await start(() => ({ error: failures.shift() ?? THOUGHTS }))
  expect(outcome).toContain('接连 3 次没有给出最终结果')
  expect(asked).toBe(7)
})

it.each([
  ['may have been paid, as by a filter in unknown words,', 502, 'output new_sensitive', 6],
  ['was refused in words of the line', 400, '台词“请求超时”不合规', 1],
])('what %s is given up', async (_, statusCode, said, times) => {
  const error = `写作模型请求失败（${statusCode}）：${said}`
  const meta = { diagnostic: { statusCode } } as AiRunRecord
  expect(await start(() => ({ error, meta }))).toEqual({ outcome: error, asked: times })
})

it('what nobody takes on waits without a limit', async () => {
  const meta = { diagnostic: { statusCode: 503 } } as AiRunRecord
  const { outcome, asked } = await start(() => ({ error: '写作模型请求失败（503）', meta }))
  expect(outcome).toBe('审阅已停止')
  expect(asked).toBeGreaterThan(50)
})
