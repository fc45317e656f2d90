import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createUndoneTexts } from './undone-texts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const DRAFT = '<p>林晚掉进了江里。</p><p>船夫没有回头去看。</p>'
const OLD = '<p>林晚站在渡口等船。</p>'

it.each<[string, [string, string][], string[]]>([
  ['a draft is taken back', [[DRAFT, OLD]], ['c1']],
  ['a draft is taken back from an empty chapter', [[DRAFT, '<p></p>']], ['c1']],
  [
    'a draft is taken back and brought again',
    [
      [DRAFT, OLD],
      [OLD, DRAFT],
    ],
    [],
  ],
  [
    'older steps follow it',
    [
      [DRAFT, OLD],
      [OLD, '<p>林晚站在渡口。</p>'],
    ],
    ['c1'],
  ],
  ['one sentence is taken back', [[DRAFT, '<p>林晚掉进了江里。</p>']], []],
])('%s', (_case, steps, withdrawn) => {
  const withdraw = vi.fn()
  const undone = createUndoneTexts(withdraw)
  for (const [before, after] of steps) undone.noteStep('c1', before, after)
  expect(withdraw).not.toHaveBeenCalled()
  vi.runAllTimers()
  undone.settle()
  expect(withdraw.mock.calls.flat()).toEqual(withdrawn)
})
