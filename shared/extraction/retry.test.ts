import { expect, it } from 'vitest'
import { extractionRetryDelay, isRetryableExtractionError } from './retry'

it.each([
  [{ message: '失败', cause: { lastError: { statusCode: 429 } } }, true],
  [{ status: 503, message: '余额不足' }, false],
  [{ status: 400, message: 'timeout' }, false],
  [{ message: '失败', code: 'ECONNRESET' }, true],
  ['提取分片请求超时', true],
  [{ message: '写作模型请求失败（503）' }, true],
  ['第 503 章没有角色', false],
  [new Error('缺少模型设置'), false],
])('%j is retried: %s', (error, expected) => {
  expect(isRetryableExtractionError(error)).toBe(expected)
})

it.each([
  [{}, 10_500],
  [{ cause: { retryAfterMs: 0 } }, 0],
  [{ responseHeaders: { 'retry-after': '2' } }, 2000],
  [{ headers: new Headers({ 'retry-after': '3' }) }, 3000],
  [{ headers: { 'retry-after': 'Thu, 01 Jan 1970 00:00:00 GMT' } }, 10_500],
])('the second retry after %j waits %i ms', (error, ms) => {
  expect(extractionRetryDelay(2, error, () => 0.5)).toBe(ms)
})
