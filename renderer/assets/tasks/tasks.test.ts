import { payerChanges } from '@renderer/store/account-resets'
import { PAYER_CHANGED } from '@shared/cloud/scope'
import { expect, it, vi } from 'vitest'
import { isRetryableCharacterBatchError, withCharacterBatchRetry } from './batch-retry'
import { createAiTaskCancellation } from './cancellation'

it('stops the open requests of all children once, and lets a child stop alone', () => {
  const stopped: string[] = []
  const tokenUnder = (parent?: ReturnType<typeof createAiTaskCancellation>) =>
    createAiTaskCancellation(async (id) => stopped.push(id), parent)
  const batch = tokenUnder()
  const [first, second] = [tokenUnder(batch), tokenUnder(batch)]
  const release = first.track('a')
  second.track('ended')()
  second.track('b')

  first.cancel()
  release()
  expect([stopped, batch.canceled, second.canceled]).toEqual([['a'], false, false])
  batch.cancel()
  batch.cancel()
  expect(stopped).toEqual(['a', 'b'])
  expect(() => second.track('late')).toThrow('任务已停止')
})

it('orders nothing more for a work that another account or team has begun, but lets its answers in', async () => {
  const batch = createAiTaskCancellation(async () => {})
  const order = async () => 'answer'
  const underWay = batch.order(order)
  payerChanges.call()
  expect(await underWay).toBe('answer')
  const late = createAiTaskCancellation(async () => {}, batch)
  for (const token of [batch, late]) await expect(token.order(order)).rejects.toThrow(PAYER_CHANGED)
  expect(await createAiTaskCancellation(async () => {}).order(order)).toBe('answer')
})

it.each([
  ['HTTP 503', true],
  ['连接超时', true],
  ['外型结构化结果不完整：太短', true],
  ['Fetch  Failed', true],
  ['缺少提示词，请求失败', false],
  ['作图请求失败：图片模型服务的内容审核拒绝了这次请求', false],
  ['作图请求失败：模型账户余额不足（图片模型服务返回 429：insufficient_quota）', false],
  ['作图请求失败：图片模型服务返回 400：Invalid size', false],
  ['错误 5030', false],
  ['任务已停止', false],
  [' ', false],
])('"%s" is worth another try: %s', (text, expected) => {
  expect(isRetryableCharacterBatchError(new Error(text))).toBe(expected)
})

it('tries twice more, and fails with the last failure', async () => {
  const wait = vi.fn(async (_ms: number) => {})
  const failing = () => Promise.reject(new Error(`超时 ${wait.mock.calls.length}`))
  await expect(withCharacterBatchRetry(failing, { wait })).rejects.toThrow('超时 2')
  expect(wait.mock.calls).toEqual([[800], [1600]])
})
