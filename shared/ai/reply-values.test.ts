/*
 * Pins how loosely written model replies become tags, records and bare lines, with one table of
 * inputs per reader.
 */
import { expect, it } from 'vitest'
import { readRecords, readTags, unmarkedLine } from './reply-values'

it('reads tags out of one text', () => {
  expect([['权谋', ' 悬疑 '], '权谋、悬疑', '#权谋 #悬疑', null].map((tags) => readTags(tags))).toEqual([
    ...Array(3).fill(['权谋', '悬疑']),
    [],
  ])
})

// Only the text with a colon yields a title; the record passes unchanged and the empty text yields
// nothing.
it('reads plain texts where records were asked for', () => {
  expect(readRecords(['账本：少了一页。', '灯灭了。', { title: '船' }, ''], 'title', 'content')).toEqual([
    { title: '账本', content: '少了一页。' },
    { content: '灯灭了。' },
    { title: '船' },
  ])
})

// The last row keeps its number, because a list mark is cut only where a heading or bold mark went
// first.
it.each([
  ['**【标题】** 夜渡', '【标题】 夜渡'],
  ['### 【标题】', '【标题】'],
  ['- **标题**：夜渡', '标题：夜渡'],
  ['1. 林晚推门。', '1. 林晚推门。'],
])('finds the label of %s', (line, unmarked) => {
  expect(unmarkedLine(line)).toBe(unmarked)
})
