/*
 * Pins down how far the two JSON readers may go in mending a reply, and how schema issues are
 * shortened for a diagnostic. Most cases reduce a reply to `failureOf`, which gives the error code
 * or "accepted", so strict and tolerant reading can be compared side by side.
 */
import { expect, it } from 'vitest'
import { INVALID_JSON, parseJson, parseLongTextModelJson } from './model-json'
import { formatLongTextSchemaIssues } from './schema-issues'
import { failureOf } from './testing'

// The second row parts the readers: prose stands before the object, and the braces inside its
// string must not end it early. Two objects in a row, or a missing brace, fail in both.
it.each([
  ['```JSON\n{"a":1}\n```', 'accepted', 'accepted'],
  ['结果如下：{"a":"}\\"{"} 完', 'INVALID_JSON', 'accepted'],
  ['{"quote":"沈砚说："走。""}', 'accepted', 'accepted'],
  ['{"a":1}{"a":2}', 'INVALID_JSON', 'INVALID_JSON'],
  ['{"a":{"b":1}', 'INVALID_JSON', 'INVALID_JSON'],
])('reads %s strictly as %s and tolerantly as %s', (reply, strict, tolerant) => {
  expect([parseJson, parseLongTextModelJson].map((read) => failureOf(() => read(reply)))).toEqual([strict, tolerant])
})

it('refuses a reply of endless blanks at once', () => {
  // Guards the running time: a pattern that tried each blank line as a beginning would crawl here.
  const blanks = '\n'.repeat(200_000)
  const replies = [`\`\`\`json${blanks}完`, `{"quote":"走。"${blanks}完`]
  expect(replies.map((reply) => failureOf(() => parseLongTextModelJson(reply)))).toEqual([INVALID_JSON, INVALID_JSON])
})

it('closes only an asset envelope whose bindings slipped into its output', () => {
  const read = (topic: string) =>
    parseLongTextModelJson(`{"type":"integration","topic":"${topic}","output":{"props":[],"evidenceBindings":[]}`, {
      allowIntegrationEnvelopeClosure: true,
    })
  expect(read('props')).toEqual({ type: 'integration', topic: 'props', output: { props: [] }, evidenceBindings: [] })
  // `reference` is not an asset topic, so its bindings are not moved out and the brace stays
  // missing.
  expect(failureOf(() => read('reference'))).toBe('INVALID_JSON')
})

it('keeps schema issues within the limits of a diagnostic', () => {
  const long = { path: ['x'.repeat(99)], code: 'invalid_value', values: Array(12).fill('y'.repeat(60)) }
  const texts = formatLongTextSchemaIssues([null, ...Array(9).fill(long)])
  // Ten issues go in and eight come out; the null one falls back to default texts.
  expect(texts).toHaveLength(8)
  expect(texts[0]).toBe('{"path":"(root)","code":"custom","message":"字段校验失败"}')
  expect(texts[1]).toContain('"valuesCount":12')
  expect(texts[1]?.length).toBeLessThanOrEqual(240)
})
