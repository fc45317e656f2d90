import { requestAi } from '@renderer/ai/client'
import { pass, useFakeClock } from '@renderer/store/testing'
import { expect, test, vi } from 'vitest'
import { requestWithRetry } from './requests'
import { createReviewState } from './state'

vi.mock('@renderer/ai/client')
vi.mock('@renderer/store', () => ({ useAppStore: () => ({ appSettings: { model: 'deepseek-v4-pro' } }) }))
useFakeClock()

test('only empty answers in a row ask for less reasoning, and a quoted 503 is not paid for again', async () => {
  const quoted = 'AI 返回结果未通过校验：找不到“503号房”'
  for (const failure of ['空响应', '空响应', '请求超时', quoted])
    vi.mocked(requestAi).mockRejectedValueOnce(new Error(failure))
  const request = { task: 'short-drama-review-language' as const, context: { draftText: '正文' } }
  const job = { label: '第1集', clientTaskId: 't', signal: new AbortController().signal }
  const ended = expect(requestWithRetry(createReviewState(), request, job)).rejects.toThrow(quoted)
  await pass(2000 + 4000 + 20_000)
  await ended
  const attempts = vi
    .mocked(requestAi)
    .mock.calls.map(([{ context }]) => Reflect.get(context, 'reviewRecovery')?.attempt)
  expect(attempts).toEqual([undefined, 1, 2, undefined])
})
