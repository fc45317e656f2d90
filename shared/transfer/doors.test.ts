// A novel has the same chapters at every door, however its headings are written.
import { buildAdaptationChapterIndex } from '@shared/adaptation/chapter-index'
import { readManuscript as readAnswer } from '@shared/ai/manuscript'
import { createUnitTitles } from '@shared/outline/next-number'
import { splitReferenceTextForPlotGroups } from '@shared/reference-library/plot-text'
import { cleanEpisodeTitleBody } from '@shared/text/episode-titles'
import { expect, test } from 'vitest'
import { parseOutlineUnits } from './outline-units'
import { parseTextUnits, readManuscript } from './units'

const NAMES = ['夜航', '雾港', '账本', '归来']
const STORY = '她推开门，又看见那盏灯。雨停了，船还没有来。\n“你来了。”他说。\n'.repeat(5)
const bookOf = (headingOf: (name: string, number: number) => string) =>
  NAMES.map((name, at) => `${headingOf(name, at + 1)}\n\n${STORY}`).join('\n')
const numeral = (number: number) => '一二三四'.charAt(number - 1)
const named = (prefix: (number: number) => string, between = '：') =>
  NAMES.map((name, at) => prefix(at + 1) + between + name)

const ofKind = { sourceForm: 'prose', workKind: 'novel-long' }
const libraryTitles = (text: string) => splitReferenceTextForPlotGroups(text, ofKind).units.map(({ title }) => title)
const titlesIn = (text: string) => parseTextUnits(text, 'novel').map(({ title }) => title)

/** `#` stands for the number of a chapter, `%` for its numeral, and `@` for its name. */
const written = (form: string) => (name: string, number: number) =>
  form.replaceAll('#', `${number}`).replaceAll('%', numeral(number)).replace('@', name)

test.each`
  heading                | manuscript        | outline           | adaptation                | answer       | next
  ${'第#章 @'}           | ${'第2章：雾港'}  | ${'第2章：雾港'}  | ${'第2章 雾港'}           | ${'雾港'}    | ${'第5章：灯'}
  ${'第%章：@'}          | ${'第二章：雾港'} | ${'第二章：雾港'} | ${'第二章：雾港'}         | ${'雾港'}    | ${'第五章：灯'}
  ${'第#章·@'}           | ${'第2章：雾港'}  | ${'第2章：雾港'}  | ${'第2章·雾港'}           | ${'雾港'}    | ${'第5章：灯'}
  ${'第%話 @'}           | ${'第二話：雾港'} | ${'第二話：雾港'} | ${'第二話 雾港'}          | ${'雾港'}    | ${'第五話：灯'}
  ${'【第#回】@'}        | ${'第2回：雾港'}  | ${'第2回：雾港'}  | ${'【第2回】雾港'}        | ${'雾港'}    | ${'第5回：灯'}
  ${'**第#节 @**'}       | ${'第2节：雾港'}  | ${'第2节：雾港'}  | ${'**第2节 雾港**'}       | ${'雾港'}    | ${'第5节：灯'}
  ${'第一卷 起 第#章 @'} | ${'第2章：雾港'}  | ${'第2章：雾港'}  | ${'第一卷 起 第2章 雾港'} | ${undefined} | ${'第5章：灯'}
  ${'第#章 @\n第%章'}    | ${'第2章：雾港'}  | ${'第2章：雾港'}  | ${'第2章 雾港'}           | ${undefined} | ${'第5章：灯'}
  ${'00# @'}             | ${'第2章：雾港'}  | ${'第2章：雾港'}  | ${'002 雾港'}             | ${undefined} | ${'第5章：灯'}
  ${'#、@'}              | ${'第2章：雾港'}  | ${'第2章：雾港'}  | ${'2、雾港'}              | ${undefined} | ${'第5章：灯'}
  ${'%、@'}              | ${'第二章：雾港'} | ${undefined}      | ${'二、雾港'}             | ${undefined} | ${'第五章：灯'}
  ${'（%）'}             | ${'第二章'}       | ${undefined}      | ${'（二）'}               | ${undefined} | ${'第五章：灯'}
  ${'Chapter #'}         | ${'第2章'}        | ${'第2章'}        | ${'Chapter 2'}            | ${undefined} | ${'第5章：灯'}
`('$heading is one heading at every door', ({ heading, manuscript, outline, adaptation, answer, next }) => {
  const headingOf = written(heading)
  const text = bookOf(headingOf)
  const titles = titlesIn(text)
  expect(titles[1]).toBe(manuscript)
  expect(libraryTitles(text)).toEqual(titles)
  expect(buildAdaptationChapterIndex(text)).toMatchObject([{}, { number: 2, title: adaptation }, {}, {}])
  // 一、 heads the parts of a plan.
  const plan = NAMES.map((name, at) => `${headingOf(name, at + 1)}\n她查到账本缺了一页。`).join('\n')
  expect(parseOutlineUnits(plan, 'novel')[1]?.title).toBe(outline)
  const units = titles.map((title) => ({ title, volumeId: 'v' }))
  expect(createUnitTitles([{ id: 'v', title: '' }], 'v', units)('灯')).toBe(next)
  // A model writes 第; in other forms, the number may belong to the name.
  if (!answer) return
  expect(cleanEpisodeTitleBody(headingOf('雾港', 2))).toBe(answer)
  expect(readAnswer(`${headingOf('雾港', 2)}\n\n她推开门。`, { title: manuscript })).toBe('她推开门。')
})

test.each<[string, string, string[]]>([
  ['a name on the next line', bookOf((name, number) => `第${number}章\n\n${name}`), named((number) => `第${number}章`)],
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
  [
    'contents, and volumes that count anew, below headings of their own',
    ['', STORY]
      .map((body) =>
        NAMES.map((name, at) => {
          const volume = `第${numeral(Math.floor(at / 2) + 1)}卷`
          return `${at % 2 ? '' : `${volume} 起势\n`}${volume} 第${(at % 2) + 1}章 ${name}\n${body}`
        }).join(''),
      )
      .join('\n'),
    named((number) => `第${2 - (number % 2)}章`),
  ],
])('with %s', (_, text, expected) => {
  expect(titlesIn(text)).toEqual(expected)
  expect(libraryTitles(text)).toEqual(expected)
  expect(buildAdaptationChapterIndex(text)).toHaveLength(expected.length)
})

test('chapters with a name in place of a number', () => {
  const title = (name: string, number: number) => ['楔子', `第1章 ${name}`, '番外一 旧灯', `第2章 ${name}`][number - 1]!
  const text = `${bookOf(title)}\n尾声\n${STORY}\n番外二\n${STORY}`
  const numbered = ['第1章：雾港', '番外一 旧灯', '第2章：归来', '尾声', '番外二']
  expect(titlesIn(text)).toEqual(['楔子', ...numbered])
  // A reference work counts its chapters by their places, so 楔子 opens the first.
  expect(libraryTitles(text)).toEqual(numbered)
  expect(buildAdaptationChapterIndex(text).map(({ number, title }) => `${number} ${title}`)).toEqual([
    '1 第1章 雾港',
    '2 番外一 旧灯',
    '2 第2章 归来',
    '3 尾声',
    '4 番外二',
  ])
})

test.each([
  ['a list', `${STORY}1、不要回头\n2、不要应声\n3、不要开灯\n4、不要出门\n${STORY}`],
  ['scenes', [1, 2, 3, 4].map((number) => `${number}、内景 客厅\n${STORY}`).join('\n')],
])('%s in a text makes no chapters', (_, text) => {
  expect(parseTextUnits(text, 'novel')).toMatchObject([{ isHeadless: true }])
  expect(parseTextUnits(text, 'novel', '第12章 考试.txt')).toMatchObject([{ title: '第12章：考试' }])
})

test('a chapter without a number that was exported alone comes back under its name', () => {
  const exported = parseTextUnits('灯下的猫\n\n　　猫叼来一截引线。', 'novel', '灯下的猫.txt')
  expect(exported).toEqual([{ title: '灯下的猫', content: '猫叼来一截引线。' }])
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
