import { expect, test } from 'vitest'
import { closingChapterId } from './closing'

test.each([
  ['in a later chapter', 'b', 'c', 'c'],
  ['in its own chapter', 'b', 'b', 'b'],
  ['nowhere, when an earlier chapter is open', 'b', 'a', ''],
  ['in any chapter, when none opens it', '', 'a', 'a'],
])('a thread is closed %s', (_, openedInChapterId, openChapterId, closed) => {
  const chapters = ['a', 'b', 'c'].map((id) => ({ id }))
  expect(closingChapterId({ openedInChapterId }, chapters, openChapterId)).toBe(closed)
})
