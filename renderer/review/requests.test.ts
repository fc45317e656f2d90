import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { expect, it, onTestFinished, vi } from 'vitest'
import { requestWithRetry } from './requests'
import { createReviewState } from './state'

const THOUGHTS = 'AI 上游本次只返回了思考过程，没有返回最终正文（output_text=0）。'

it('waits for a busy line, but does not pay without end for a model that only thinks', async () => {
  const failures = ['503', THOUGHTS, '503', '503']
  const generateAi = vi.fn(async () => ({ success: false as const, error: failures.shift() ?? THOUGHTS }))
  const { store } = await startStore(libraryOf(1), { generateAi })
  // A line whose reviews are not streamed.
  store.updateActiveAiProfileModel('qwen')
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const job = { label: '语言', clientTaskId: 't', signal: new AbortController().signal }
  const request = { task: 'short-drama-review-cache-warmup' as const, context: { scopeChapters: [] } }
  const outcome = requestWithRetry(createReviewState(), request, job).catch((error: Error) => error.message)
  await vi.advanceTimersByTimeAsync(600_000)
  expect(await outcome).toContain('接连 3 次没有给出最终结果')
  expect(generateAi).toHaveBeenCalledTimes(7)
})
