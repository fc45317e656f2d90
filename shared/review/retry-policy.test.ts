import { expect, test } from 'vitest'
import { isRetryableChapterReviewError, resolveChapterReviewRetryDelayMs } from './retry-policy'

test.each([
  ['状态503', true],
  ['上游返回 503 错误', true],
  ['Upstream request timed out', true],
  ['AI 上游本次只返回了思考过程', true],
  ['AI 单集剧本生成失败：模型没有返回正文，请重试或更换线路。', true],
  ['与模型的连接在回答途中断开（terminated），请检查网络后重试。', true],
  ['模型账户余额不足。处理办法：请到模型服务商处充值（模型服务返回 429：insufficient_quota）', false],
  ['订单 5030 不存在', false],
  ['第 503 场缺少场景', false],
  ['限流', false],
  ['模型拒绝了这次请求：抱歉，我无法处理 503 号房的情节。', false],
  ['结构化结果经过 3 次修复仍不完整（503）', false],
  ['', false],
])('"%s" is retried: %s', (message, retried) => {
  expect(isRetryableChapterReviewError(message)).toBe(retried)
})

test('pauses double up to their limit, and are shorter after an empty answer', () => {
  const pauses = (message: string) => [0, 1, 2, 5].map((count) => resolveChapterReviewRetryDelayMs(count, message))
  expect(pauses('503')).toEqual([5000, 5000, 10_000, 60_000])
  expect(pauses('output_text = 0')).toEqual([2000, 2000, 4000, 15_000])
})
