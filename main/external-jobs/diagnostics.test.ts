import { createHash } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { expect, test } from 'vitest'
import { makeInputMetadata, normalizeProcessOutcome, sanitizePlanADiagnosticText } from './diagnostic-text'
import { apiError, responseMessage } from './errors'
import { streamingSha256, writeJournalInWorker } from './file-workers'
import { normalizeServiceBaseUrl } from './service-origin'

test.each([
  ['GET /a?x=1&Signature=abc%2F&y=2#z', 'GET /a?x=1&Signature=[REDACTED]&y=2#z'],
  ['{"x-amz-signature": "a\\"b", "size": 1}', '{"x-amz-signature": "[REDACTED]", "size": 1}'],
  ['one\n  X-Signature: a b c\ntwo', 'one\n  X-Signature:[REDACTED]\ntwo'],
  ['failed (sig=abc)', 'failed (sig=[REDACTED])'],
  ['Authorization: Bearer abc.def', 'Authorization: [REDACTED] [REDACTED]'],
  ['{"apiKey": "abc", "refresh-token":"def"}', '{"apiKey": "[REDACTED]", "refresh-token":"[REDACTED]"}'],
  ['Set-Cookie: a=1; b=2\nnext', 'Set-Cookie:[REDACTED]\nnext'],
  ['sent bearer abc to it', 'sent bearer [REDACTED] to it'],
  ['sid_guard=a,b|c; path=/', 'sid_guard=[REDACTED]; path=/'],
  ['/up?q-signature=a,b&part=1', '/up?q-signature=[REDACTED]&part=1'],
  ['a signature is missing, sign in again', 'a signature is missing, sign in again'],
])('what leaves an external job has no secret: %s', (text, expected) => {
  expect(sanitizePlanADiagnosticText(new Error(text))).toBe(expected)
  expect(sanitizePlanADiagnosticText(expected)).toBe(expected)
  expect(sanitizePlanADiagnosticText(text, 0)).toBe('')
})

test('diagnostics keep what they know, cut and redacted', () => {
  const source = {
    status: 'failed',
    mediaId: 'm'.repeat(300),
    byteSize: -1,
    sha256: 'token=abc',
    error: 7,
    path: '/home',
  }
  expect(makeInputMetadata(source, 2)).toEqual({
    index: 2,
    status: 'failed',
    mediaId: 'm'.repeat(256),
    sha256: 'token=[REDACTED]',
  })
  expect(makeInputMetadata('text', 0)).toEqual({ index: 0, status: 'resolved' })
  const failure = Object.assign(new Error('x'), { exitCode: 1, timedOut: false, durationMs: 12, stderr: 'y' })
  expect(normalizeProcessOutcome(failure)).toEqual({ exitCode: 1, timedOut: false, durationMs: 12 })

  expect(apiError('token=abc')).toMatchObject({
    message: 'token=[REDACTED]',
    code: 'TRANSPORT_ERROR',
    dispatched: true,
  })
  expect(responseMessage({ message: ' ', error: { detail: '没有权限' } }, 500)).toBe('没有权限')
  expect(responseMessage(['text'], 500)).toBe('HTTP 500')
})

test('the backend is an https origin, or one on this machine where that is allowed', () => {
  expect(normalizeServiceBaseUrl('https://web.example/')).toBe('https://web.example')
  expect(normalizeServiceBaseUrl('http://127.0.0.1:8080/', true)).toBe('http://127.0.0.1:8080')
  const refused: [string, boolean?][] = [
    ['http://127.0.0.1:8080'],
    ['http://127.0.0.1:0', true],
    ['http://localhost:8080', true],
    ['http://127.0.0.1.example:80', true],
    ['https://web.example/app'],
    ['https://web.example/?'],
    ['https://me:secret@web.example'],
    ['file:///etc'],
  ]
  for (const [address, loopback] of refused) {
    expect(() => normalizeServiceBaseUrl(address, loopback), address).toThrow('must be a trusted HTTPS origin')
  }
})

test('files are hashed and journals written off the event loop, and a failure names its cause', async () => {
  const folder = temporaryDirectory()
  const file = join(folder, 'file')
  writeFileSync(file, '内容')
  const [digest] = await Promise.all([
    streamingSha256(file),
    writeJournalInWorker(join(folder, 'journal.json'), { version: 1 }),
    expect(streamingSha256(join(folder, 'gone'))).rejects.toMatchObject({ code: 'ENOENT' }),
  ])
  expect(digest).toBe(createHash('sha256').update('内容').digest('hex'))
  expect(readFileSync(join(folder, 'journal.json'), 'utf8')).toBe('{"version":1}')
})
