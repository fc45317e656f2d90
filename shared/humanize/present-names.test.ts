/*
 * Checks that a rewritten version takes over a chapter's present names, in either direction of a
 * renaming, and is given up once the chapter differs in more than names.
 */
import { expect, test } from 'vitest'
import { followerOfNames } from './present-names'

test.each([
  ['苏晚推门。', '林晚推门。', '林晚把门推开。'],
  // The author has undone the rewriting of his text.
  ['林晚推门。', '苏晚推门。', '苏晚把门推开。'],
  ['苏晚推门。', '林晚关门。', undefined],
])('a de-AI version is of the chapter whose names alone have changed (%s → %s)', (from, now, version) => {
  const renamed = [['林晚', '苏晚']] as const
  expect(followerOfNames(from, now, renamed)?.(from.replace('推门', '把门推开'))).toBe(version)
})

test('a name in letters is followed as a whole word', () => {
  // "Same" begins with "Sam" and must stay as it is, while the capitals of "SAM" carry over to
  // "MAX".
  const follow = followerOfNames('Sam waits. Same night.', 'Max waits. Same night.', [['Max', 'Sam']])
  expect(follow?.('Same night. SAM和Sam都在等。')).toBe('Same night. MAX和Max都在等。')
})
