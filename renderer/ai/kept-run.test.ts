import { expect, test } from 'vitest'
import { openKeptRun } from './kept-run'

test('what was paid for waits for its next run, however many others stop on their way, and fills no storage', () => {
  const open = (id: string | number) => openKeptRun(`${id}`, '同一份要求')
  open('storyboard').keep(0, '镜'.repeat(20_000))
  const drafts = Array.from({ length: 60 }, (_, at) => at)
  for (const draft of drafts) open(draft).keep('memo', '忆'.repeat(2000))
  expect(['storyboard', ...drafts].filter((id) => !open(id).isContinued())).toEqual([])

  for (const id of drafts) open(`long ${id}`).keep(0, '镜'.repeat(20_000))
  expect(JSON.stringify(localStorage).length).toBeLessThan(600_000)
  expect(open('long 59').isContinued()).toBe(true)
})
