import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { expect, it } from 'vitest'
import { errorFields, sanitizeAppCrashEvent } from './crash-event'
import { createAppCrashEventLogger } from './crash-log'

it.each([
  ['one line', '    at Store.save (/home/林/app/store.js:10:4)', 'Store.save store.js'],
  ['one line', '    at C:\\Users\\林\\main.js:1:2', 'main.js'],
  ['one line', '    at async run (file:///a/b.js:1:2)', 'b.js'],
  ['first\n at 私密的正文:1:2', '    at <anonymous>\n    at f (/a/c.js:1:2)', 'f c.js'],
])('keeps of a stack only a function and a file name: %j %j', (message, frames, detail) => {
  expect(errorFields({ name: 'TypeError', message, stack: `TypeError: ${message}\n${frames}` })).toEqual({
    errorName: 'TypeError',
    detail,
  })
})

it('lets no free text into a record', () => {
  const text = '第一章 正文'
  const input = {
    windowKind: text,
    reason: text,
    errorName: text,
    errorCode: text,
    detail: text,
    error: new Error(text),
  }
  expect(JSON.stringify(sanitizeAppCrashEvent({ event: 'renderer-error', ...input }))).not.toContain('正文')
})

it('keeps the newest waiting lines and rotates a full file', async () => {
  const folder = temporaryDirectory()
  const logger = createAppCrashEventLogger(join(folder, 'logs', 'crash.jsonl'), { maxPending: 2, maxBytes: 100 })
  for (const codes of [[0], [1, 2, 3], [4]]) {
    for (const exitCode of codes) logger.record({ event: 'render-process-gone', exitCode })
    await logger.flush()
  }
  const codesIn = (name: string) =>
    readFileSync(join(folder, 'logs', name), 'utf8')
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line).exitCode)
  expect([codesIn('crash.previous.jsonl'), codesIn('crash.jsonl')]).toEqual([[2, 3], [4]])
})
