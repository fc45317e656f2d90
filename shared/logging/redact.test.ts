import { expect, test } from 'vitest'
import { sanitizeLog } from './redact'

test.each([
  ['{"sessionid":"§","a":1}'],
  ['SESSIONID_SS=§; sid_guard=§; sid_tt=§; other=1'],
  ['{"cookie": "§", "api-key":"§", "apiKey":"§", "access_token":"§", "sign":"§"}'],
  ['Authorization: Bearer §, authorization="§"'],
  ['x-vq-canvas-source-token: § next'],
  ['{"password":"§"}', 'it\'s a \\"long\\" one'],
  ['{"body":"{\\"refreshToken\\":\\"§\\"}"}'],
  ['x-api-key: §'],
  ['https://files.test/a.png?size=2&X-Signature=§&q-ak=§#top'],
  ['https://me:§@models.test/v1'],
  ['Incorrect key provided: §.', 'sk-abcdef0123456789'],
  ['令牌 § 已过期', 'eyJhbGciOiJIUzI1NiJ9.eyJleHAiOjEyM30.c2ln'],
  ['data:image/png;base64,§', 'iVBORw0KGgo+/='],
  ['max_tokens: 4000, inputTokens=12, task-1700000000000-abc, 第一章'],
])('hides the secrets of %s and nothing else', (template, secret = 's3cret') => {
  const clean = template.replaceAll('§', '[REDACTED]')
  expect(sanitizeLog(template.replaceAll('§', secret))).toBe(clean)
  expect(sanitizeLog(clean)).toBe(clean)
})

test('a secret that straddles the cut does not leak its beginning', () => {
  expect(sanitizeLog('token="abcdefghijklmnop"', 12)).toBe('token="[REDA')
})
