import { rememberingDeletions } from '@shared/extraction/deletions'
import { aWorkspace } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { knownThreadTest, rememberingFormerName } from './known-material'

test.each([
  ['「铜铃」的来历', true],
  ['铜铃的来历？', true],
  ['“铜铃”的去向', false],
])('a thread that is found again as %s is known: %s', (title, isKnown) => {
  const held = aWorkspace({ plotThreads: [{ id: 't', title: '“铜铃”的来历' }] })
  const without = rememberingDeletions(held, { ...held, plotThreads: [] })
  expect([held, without].map((book) => knownThreadTest(book)(title))).toEqual([isKnown, isKnown])
})

test('a title is remembered as it was also where its author has corrected no more than a mark', () => {
  const [held] = aWorkspace({ plotThreads: [{ id: 't', title: '谁折断了剑?' }] }).plotThreads
  const corrected = rememberingFormerName('plotThreads', held!, { ...held!, title: '谁折断了剑？' })
  const renamed = rememberingFormerName('plotThreads', corrected, { ...corrected, title: '断剑' })
  expect(renamed.formerNames).toEqual(['谁折断了剑?', '谁折断了剑？'])
})
