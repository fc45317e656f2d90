import { describe, expect, it } from 'vitest'
import { extractJsonObject, extractJsonObjectWithMeta } from './extract-json'

const CUT_LIST = '{"list":[{"a":1},{"a":2},{"a":3,"b":"写到一'

describe('reading JSON from a model reply', () => {
  it.each([
    ['a fence between prose', '结果[如下]：\n```JSON\n{"a":1}\n```\n以上 {完}', { a: 1 }],
    ['an unclosed fence', '```json\n{"a":1}', { a: 1 }],
    ['a remark behind it', '{"a":"}\\""} 请查收 }', { a: '}"' }],
    ['trailing commas', '{"a":[1, ],"b":"“甲”, ]",\n}', { a: [1], b: '“甲”, ]' }],
    ['raw line breaks in a text', '{"t":"题","body":"一\n\t二"}', { t: '题', body: '一\n\t二' }],
    ['a list', '[1,{"a":1},{"a":2}]', { a: 1 }],
  ])('reads it whole despite %s', (_, reply, data) => {
    expect(extractJsonObjectWithMeta(reply)).toEqual({ data, salvaged: false })
  })

  it.each([
    [CUT_LIST, false, { list: [{ a: 1 }, { a: 2 }, { a: 3 }] }],
    [CUT_LIST, true, { list: [{ a: 1 }, { a: 2 }] }],
    ['他说"好：{"a":1,"b":"写到一', false, { a: 1 }],
    ['{"a":"写到\n一', false, { a: '写到\n一' }],
    ['{"a":1,"b":{"c":2],"d":3,"e":4}', false, { a: 1 }],
    ['[{"a":1},{"a":', false, { a: 1 }],
  ])('salvages %j (closed entries: %s)', (reply, closedEntriesOnly, data) => {
    expect(extractJsonObjectWithMeta(reply, { closedEntriesOnly })).toEqual({ data, salvaged: true })
  })

  it.each(['', 'null', '"文字"', '[1,2]', '[说明] {"a":1}', '{名字: 甲}', '好的：{', '{"a":'])(
    'refuses %j',
    (reply) => {
      expect(() => extractJsonObject(reply)).toThrow('AI 返回的 JSON 不完整或格式错误。')
    },
  )

  it('never closes a half-written entry in closed-entries mode', () => {
    expect(() => extractJsonObjectWithMeta('{"list":[{"a":1,"b":2', { closedEntriesOnly: true })).toThrow()
  })
})
