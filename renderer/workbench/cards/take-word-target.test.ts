import { expect, test, vi } from 'vitest'
import { takeWordTarget } from './take-word-target'

test.each([
  ['novel', '1.5万', '15000', false],
  ['novel', '', '', false],
  ['novel', '12', '3000', true],
  ['short-drama', '1200', '1200', false],
  ['short-drama', '2500', '1800', true],
  ['short-drama', '3000', '1000', true],
] as const)(
  'the field of a %s takes "%s" as %s, and says so when that is another length',
  (kind, typed, taken, isTold) => {
    const form = { wordTarget: typed }
    const message = { warning: vi.fn() }
    takeWordTarget(form, kind, message)
    expect(form.wordTarget).toBe(taken)
    expect(message.warning.mock.calls).toEqual(isTold ? [[`这里不能填“${typed}”，现在是 ${taken}`]] : [])
  },
)
