import { expect, test } from 'vitest'
import { getErrorMessage } from './error-message'

const quota = '{"error":{"message":"quota exceeded"}}'
const nestedIn = (levels: number): unknown => (levels ? { error: nestedIn(levels - 1) } : 'deep')
const loop: Record<string, unknown> = {}
loop.cause = loop

test.each<[unknown, string]>([
  [Object.assign(new Error('Request failed'), { responseBody: quota }), 'Request failed：quota exceeded'],
  [Object.assign(new Error('failed: quota exceeded'), { responseBody: quota }), 'failed: quota exceeded'],
  [new Error('', { cause: new Error('socket hang up') }), 'socket hang up'],
  [{ status: 502, statusText: 'Bad Gateway' }, 'HTTP 502 Bad Gateway'],
  [{ code: 'E_LIMIT' }, 'E_LIMIT'],
  [{ detail: 'bad key sk-0123456789abcdef' }, 'bad key [REDACTED]'],
  [nestedIn(5), 'deep'],
  [nestedIn(6), '未知错误'],
  [loop, '未知错误'],
])('reads %o', (error, message) => {
  expect(getErrorMessage(error)).toBe(message)
})
