/*
 * Pins down the stored JSON form: its member order, what it refuses, and its byte count.
 */
import { expect, it } from 'vitest'
import { canonical, json, utf8Bytes } from './encoding'

it('orders members without regard to case, and drops absent ones', () => {
  expect(canonical({ b: [{ Z: 1, a: null }], C: '字', a: undefined })).toBe('{"b":[{"a":null,"Z":1}],"C":"字"}')
})

// The first value is just over the limit: 341 characters of 3 bytes and two quotes make 1025
// bytes, which round up to 2 KiB.
it.each([
  ['字'.repeat(341), '任务数据过大（2 KiB，上限 1 KiB）；尚未写入，已有成果保留'],
  [[Number.NaN], '任务数据必须是 JSON'],
  [{ at: new Date(0) }, '任务数据必须是 JSON'],
  [JSON.parse(`${'['.repeat(66)}${']'.repeat(66)}`), '任务数据嵌套过深'],
])('refuses what cannot be stored as it is: %#', (value, message) => {
  expect(() => json(value, 1024)).toThrow(message)
})

it('counts the bytes that a text takes in UTF-8', () => {
  // Covers lengths of one to four bytes, and a lone surrogate, which the encoder replaces with a
  // 3-byte character.
  const text = 'aé字😀\ud83d'
  expect(utf8Bytes(text)).toBe(new TextEncoder().encode(text).length)
})
