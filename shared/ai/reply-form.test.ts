import { expect, it } from 'vitest'
import { replyInForm } from './reply-form'

const CAST = { entries: [{ name: '', role: '', tags: [''] }], notes: [''] }
const WHOLE = { entries: [{ name: '沈砚', role: '账房', tags: ['记仇'] }] }

const WHOLE_PLAN = [
  { title: '夜渡', summary: '灯灭了。' },
  { title: '还账', summary: '灯又亮了。' },
]

it.each<[string, unknown, object, object]>([
  ['a list alone', [{ 姓名: '沈砚', 身份: '账房', 标签: '记仇' }], CAST, WHOLE],
  ['entries by their names', { entries: { 沈砚: { role: '账房', tags: ['记仇'] } } }, CAST, WHOLE],
  ['a record within another', { code: 0, data: { ...WHOLE } }, CAST, WHOLE],
  ['an entry without its list', { name: '沈砚' }, { entries: CAST.entries }, { entries: [{ name: '沈砚' }] }],
  ...['outline', '大纲', '章纲', 'content'].map((name): [string, unknown, object, object] => [
    `a plan called ${name}`,
    { [name]: [{ title: '夜渡' }, { title: '还账' }] },
    { items: [{ title: '', summary: '', content: '' }] },
    { items: [{ title: '夜渡' }, { title: '还账' }] },
  ]),
  [
    'a plan below its title',
    { title: '夜渡记', outline: WHOLE_PLAN },
    { items: [{ title: '', summary: '' }] },
    { items: WHOLE_PLAN },
  ],
  ['texts by their names', { entries: { 沈砚: '账房' } }, CAST, { entries: ['沈砚：账房'] }],
  [
    'lines and bold print for a text',
    { name: '**沈砚**', role: ['账房', '船东'] },
    { name: '', role: '' },
    { name: '沈砚', role: '账房\n船东' },
  ],
  [
    'amounts by their names',
    { scores: { 节奏: '8分', 台词: 7 } },
    { scores: [{ dimension: '', score: 0 }] },
    {
      scores: [
        { dimension: '节奏', score: 8 },
        { dimension: '台词', score: 7 },
      ],
    },
  ],
  [
    'one of several lists, without the record around them',
    [{ 原文: '灯亮了。', 改后: '灯灭了。' }],
    { review: { scores: [{ dimension: '', score: 0 }], candidates: [{ sourceText: '', replacementText: '' }] } },
    { review: { candidates: [{ sourceText: '灯亮了。', replacementText: '灯灭了。' }] } },
  ],
  ['numbers in words', { tension: '八十五', score: '7/10' }, { tension: 50, score: 0 }, { tension: 85, score: '7/10' }],
  ['a text for a list, and none', { entries: '沈砚：账房', notes: '无' }, CAST, { entries: ['沈砚：账房'], notes: [] }],
  ['what the form has no place for', { name: '沈砚', mood: ['冷'] }, { name: '' }, { name: '沈砚', mood: ['冷'] }],
])('reads %s', (_, reply, form, read) => {
  expect(JSON.parse(replyInForm(`好的：\n${JSON.stringify(reply)}`, form))).toMatchObject(read)
})

it.each<[string, unknown[], object, object]>([
  [
    'the last of two answers',
    [
      { summary: '草稿', nodes: [{ event: '灯灭' }] },
      { summary: '定稿', nodes: [{ event: '灯亮' }] },
    ],
    { summary: '', nodes: [{ event: '' }] },
    { summary: '定稿', nodes: [{ event: '灯亮' }] },
  ],
  ['one answer given twice', [WHOLE, WHOLE], { entries: CAST.entries }, WHOLE],
  [
    'a list in two parts',
    [{ entries: [{ name: '沈砚' }] }, [{ name: '林晚' }, { name: '周叔' }]],
    CAST,
    { entries: [{ name: '沈砚' }, { name: '林晚' }, { name: '周叔' }] },
  ],
  [
    'entries line by line',
    [{ name: '沈砚' }, { name: '林晚' }],
    CAST,
    { entries: [{ name: '沈砚' }, { name: '林晚' }] },
  ],
  [
    'each list by itself',
    [{ notes: ['冷'] }, { entries: [{ name: '沈砚' }] }],
    CAST,
    { notes: ['冷'], entries: [{ name: '沈砚' }] },
  ],
])('reads %s', (_, replies, form, read) => {
  const fenced = replies.map((reply) => `\`\`\`json\n${JSON.stringify(reply)}\n\`\`\``)
  for (const text of [fenced.join('\n再核对一遍：\n'), replies.map((reply) => JSON.stringify(reply)).join('\n')])
    expect(JSON.parse(replyInForm(text, form))).toEqual(read)
})
