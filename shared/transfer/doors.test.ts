// A novel has the same chapters at every door, however its headings are written.
import { buildAdaptationChapterIndex } from '@shared/adaptation/chapter-index'
import { splitReferenceTextForPlotGroups } from '@shared/reference-library/plot-text'
import { expect, test } from 'vitest'
import { parseTextUnits, readManuscript } from './units'

const NAMES = ['夜航', '雾港', '账本', '归来']
const STORY = '她推开门，又看见那盏灯。雨停了，船还没有来。\n“你来了。”他说。\n'.repeat(5)
const bookOf = (headingOf: (name: string, number: number) => string) =>
  NAMES.map((name, at) => `${headingOf(name, at + 1)}\n\n${STORY}`).join('\n')
const numeral = (number: number) => '一二三四'.charAt(number - 1)
const named = (prefix: (number: number) => string, between = '：') =>
  NAMES.map((name, at) => prefix(at + 1) + between + name)

test.each<[string, string, string[]]>([
  ['第1章 夜航', bookOf((name, number) => `第${number}章 ${name}`), named((number) => `第${number}章`)],
  [
    '第一話 夜航',
    bookOf((name, number) => `第${numeral(number)}話 ${name}`),
    named((number) => `第${numeral(number)}話`),
  ],
  ['【第1回】夜航', bookOf((name, number) => `【第${number}回】${name}`), named((number) => `第${number}回`)],
  ['001 夜航', bookOf((name, number) => `00${number} ${name}`), named((number) => `第${number}章`)],
  ['1、夜航', bookOf((name, number) => `${number}、${name}`), named((number) => `第${number}章`)],
  ['一、夜航', bookOf((name, number) => `${numeral(number)}、${name}`), named((number) => `第${numeral(number)}章`)],
  ['（一）', bookOf((_, number) => `（${numeral(number)}）`), ['第一章', '第二章', '第三章', '第四章']],
  ['Chapter 1', bookOf((_, number) => `Chapter ${number}`), ['第1章', '第2章', '第3章', '第4章']],
  ['a name on the next line', bookOf((name, number) => `第${number}章\n\n${name}`), named((number) => `第${number}章`)],
  [
    'two headings for each chapter',
    bookOf((name, number) => `第${number}章 ${name}\n第${numeral(number)}章`),
    named((number) => `第${number}章`),
  ],
  [
    'a chapter with two numbers',
    bookOf((name, number) => (number < 4 ? `第${number}章 ${name}` : `第4-5章 ${name}（二合一）`)),
    ['第1章：夜航', '第2章：雾港', '第3章：账本', '第4-5章：归来（二合一）'],
  ],
  [
    'a chapter of two that are listed',
    bookOf((name, number) => (number < 4 ? `第${number}章 ${name}` : `第4、5章 ${name}`)),
    ['第1章：夜航', '第2章：雾港', '第3章：账本', '第4、5章：归来'],
  ],
  ['001 第1章 夜航', bookOf((name, number) => `00${number} 第${number}章 ${name}`), named((number) => `第${number}章`)],
  ['31、夜航', bookOf((name, number) => `${number + 30}、${name}`), named((number) => `第${number + 30}章`)],
  [
    'a short chapter, and lists right before the next one',
    bookOf((name, number) => `${number > 1 ? '1. 不要回头\n2. 不要应声\n' : ''}${number}. ${name}`).replace(
      STORY,
      '起风了。\n',
    ),
    named((number) => `第${number}章`),
  ],
  [
    'groups of chapters',
    bookOf((name, number) => `${number % 2 ? `第${number}-${number + 1}章 起势\n\n` : ''}第${number}章 ${name}`),
    named((number) => `第${number}章`),
  ],
  [
    'the rules of a house between its chapters',
    bookOf((name, number) => `${number}. ${name}\n${STORY}规则：\n1. 不要回头\n2. 不要应声\n3. 不要开灯`),
    named((number) => `第${number}章`),
  ],
])('with %s', (_, text, expected) => {
  expect(parseTextUnits(text, 'novel').map(({ title }) => title)).toEqual(expected)
  const form = { sourceForm: 'prose', workKind: 'novel-long' }
  expect(splitReferenceTextForPlotGroups(text, form).units.map(({ title }) => title)).toEqual(expected)
  expect(buildAdaptationChapterIndex(text)).toHaveLength(expected.length)
})

test.each([
  ['a list', `${STORY}1、不要回头\n2、不要应声\n3、不要开灯\n4、不要出门\n${STORY}`],
  ['scenes', [1, 2, 3, 4].map((number) => `${number}、内景 客厅\n${STORY}`).join('\n')],
])('%s in a text makes no chapters', (_, text) => {
  expect(parseTextUnits(text, 'novel')).toMatchObject([{ isHeadless: true }])
  expect(parseTextUnits(text, 'novel', '第12章 考试.txt')).toMatchObject([{ title: '第12章：考试' }])
})

test('a preview can tell which lines were taken for headings, where they are bare numbers', () => {
  expect(
    readManuscript(
      bookOf((name, number) => `${number} ${name}`),
      'novel',
    ).bareHeadings?.[0],
  ).toBe('1 夜航')
  expect(
    readManuscript(
      bookOf((name, number) => `第${number}章 ${name}`),
      'novel',
    ).bareHeadings,
  ).toBeUndefined()
})
