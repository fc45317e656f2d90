import { rememberingDeletions } from '@shared/extraction/deletions'
import { aWorkspace } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { knownThreadTest } from './known-material'

test.each([
  ['「铜铃」的来历', true],
  ['铜铃的来历？', true],
  ['“铜铃”的去向', false],
])('a thread that is found again as %s is known: %s', (title, isKnown) => {
  const held = aWorkspace({ plotThreads: [{ id: 't', title: '“铜铃”的来历' }] })
  const without = rememberingDeletions(held, { ...held, plotThreads: [] })
  expect([held, without].map((book) => knownThreadTest(book)(title))).toEqual([isKnown, isKnown])
})
