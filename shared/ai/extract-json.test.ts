import { describe, expect, it } from 'vitest'
import { extractJsonList, extractJsonObject, extractJsonObjectWithMeta } from './extract-json'

const CUT_LIST = '{"list":[{"a":1},{"a":2},{"a":3,"b":"写到一'

describe('reading JSON from a model reply', () => {
  it.each([
    ['a fence between prose', '结果[如下]：\n```JSON\n{"a":1}\n```\n以上 {完}', { a: 1 }],
    ['an unclosed fence', '```json\n{"a":1}', { a: 1 }],
    ['a remark behind it', '{"a":"}\\""} 请查收 }', { a: '}"' }],
    ['trailing commas', '{"a":[1, ],"b":"“甲”, ]",\n}', { a: [1], b: '“甲”, ]' }],
    ['raw line breaks in a text', '{"t":"题","body":"一\n\t二"}', { t: '题', body: '一\n\t二' }],
    ['a bracket before it', '以下是[第3集]：{"a":1}', { a: 1 }],
    ['a fence in a text', '```json\n{"a":"```json\\n{}\\n```"}\n```', { a: '```json\n{}\n```' }],
    [
      'dialogue in plain quotes',
      '{"a":["他喊："走！"","留"],"b":"说"好"，"来"\n"嗯。"\n走。"}',
      { a: ['他喊："走！"', '留'], b: '说"好"，"来"\n"嗯。"\n走。' },
    ],
    ['Chinese marks', '{"a":"甲"，"b"：["“乙”"], “c”：“丙”}', { a: '甲', b: ['“乙”'], c: '丙' }],
    [
      'other slips',
      `{'a': True, "b": [1 2, ...], // 略\n "c": "甲" "d": null}`,
      { a: true, b: [1, 2], c: '甲', d: null },
    ],
    [
      'remarks between the members',
      '结果：{ // 新的"节点"，共 {1} 个\n "a": "说"走"", // 原是 "乙"\n /* 略 */ "b": ["甲", // 一\n "乙"], "c": "http://d" }',
      { a: '说"走"', b: ['甲', '乙'], c: 'http://d' },
    ],
    ['a remark on the only line', '{ // 新节点 "a": "甲", // 略 "b": 2 }', { a: '甲', b: 2 }],
    [
      'bare names',
      '{a: "说"走"", b_c: {d: 1}, "e": "甲", f: ["乙"]}',
      { a: '说"走"', b_c: { d: 1 }, e: '甲', f: ['乙'] },
    ],
    [
      'bare names in Chinese',
      '{\n  标题：“甲”，\n  摘要: "说"走", 乙笑了。"\n}',
      { 标题: '甲', 摘要: '说"走", 乙笑了。' },
    ],
    ['a name in a dialogue', '{"a":"他说"走",乙："来"", "b": 1}', { a: '他说"走",乙："来"', b: 1 }],
    ['a list', '[1,{"a":1},{"a":2}]', { a: 1 }],
  ])('reads it whole despite %s', (_, reply, data) => {
    expect(extractJsonObjectWithMeta(reply)).toEqual({ data, salvaged: false })
  })

  it.each([
    [CUT_LIST, false, { list: [{ a: 1 }, { a: 2 }, { a: 3 }] }],
    [CUT_LIST, true, { list: [{ a: 1 }, { a: 2 }] }],
    ['{ // 略\n a: "说"走"", // 略\n b: 1, c: "来', false, { a: '说"走"', b: 1 }],
    ['{"a":"说"走"","b":"来"', false, { a: '说"走"' }],
    ['他说"好：{"a":1,"b":"写到一', false, { a: 1 }],
    ['{"a":"写到\n一', false, { a: '写到\n一' }],
    ['{"a":1,"b":{"c":2],"d":3,"e":4}', false, { a: 1 }],
    ['[{"a":1},{"a":', false, { a: 1 }],
  ])('salvages %j (closed entries: %s)', (reply, closedEntriesOnly, data) => {
    expect(extractJsonObjectWithMeta(reply, { closedEntriesOnly })).toEqual({ data, salvaged: true })
  })

  it.each(['', 'null', '"文字"', '[1,2]', '{名字: 甲}', '好的：{', '{"a":'])('refuses %j', (reply) => {
    expect(() => extractJsonObject(reply)).toThrow('AI 返回的 JSON 不完整或格式错误。')
  })

  it.each(['{"entries":[{"a":1}]}', '{"cards":[{"a":1}],"tags":["甲"]}', '结果：[{"a":1}]', '[{"a":1},{"a":'])(
    'finds the list in %s',
    (reply) => {
      expect(extractJsonList(reply, 'entries')).toEqual([{ a: 1 }])
    },
  )

  it('never closes a half-written entry in closed-entries mode', () => {
    expect(() => extractJsonObjectWithMeta('{"list":[{"a":1,"b":2', { closedEntriesOnly: true })).toThrow()
  })
})
