import { expect, it } from 'vitest'
import { stableStringify } from './stable-json'

it('writes the same text whatever the order of keys, and after a trip through JSON', () => {
  const value = { b: [undefined, { d: undefined, c: null }], absent: undefined, a: 1 }
  expect(stableStringify(value)).toBe('{"a":1,"b":[null,{"c":null}]}')
  expect(stableStringify(JSON.parse(JSON.stringify(value)))).toBe(stableStringify(value))
})
