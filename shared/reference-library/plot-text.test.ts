import { expect, test } from 'vitest'
import {
  buildPlotChapterGroups,
  type ReferenceForm,
  resolveRequestedWorkKind,
  splitReferenceTextForPlotGroups,
  textOfGroup,
} from './plot-text'
import { hasScreenplayMarkers } from './route'

const UNKNOWN: ReferenceForm = { sourceForm: '', workKind: '' }
const SCRIPT: ReferenceForm = { sourceForm: 'screenplay', workKind: 'short-drama' }

function groupsOf(text: string, form = UNKNOWN) {
  const plot = splitReferenceTextForPlotGroups(text, form)
  return { single: buildPlotChapterGroups(plot, 'single'), ten: buildPlotChapterGroups(plot, 'ten') }
}
const labels = (groups: { label: string }[]) => groups.map(({ label }) => label)

test('a title page opens the first chapter, and the last ten are what remains', () => {
  const chapters = Array.from({ length: 21 }, (_, index) => `第${index + 1}章 夜航\n灯船第${index + 1}次靠岸。`)
  const { single, ten } = groupsOf(`《灯船》\n作者：佚名\n\n${chapters.join('\n')}`)
  expect(single).toHaveLength(21)
  expect(single[0]).toMatchObject({ label: '第001章', chapterTitles: ['第1章：夜航'], startChapter: 1, endChapter: 1 })
  expect(single[0]!.text).toBe('《灯船》\n作者：佚名\n第1章：夜航\n灯船第1次靠岸。')
  expect(labels(ten)).toEqual(['第001-010章', '第011-020章', '第021章'])
  expect(ten[2]).toMatchObject({ index: 2, groupSize: 10, text: single[20]!.text })
})

test.each<[string, string, ReferenceForm, string[]]>([
  [
    'a table of contents',
    '目录\n第一章 起\n第二章 承\n\n第一章 起\n甲\n第二章 承\n乙',
    UNKNOWN,
    ['第001章', '第002章'],
  ],
  ['episodes of every form', 'EP01 开端\n甲\n【第2集】\n乙\nEpisode 3\n丙', SCRIPT, ['第001集', '第002集', '第003集']],
  ['an army in a novel', '第一章\n第三集团军到了。\n第二章\n乙', UNKNOWN, ['第001章', '第002章']],
  ['one heading', '第一章 起\n甲', UNKNOWN, ['第001章']],
  [
    'chapters in English',
    'Chapter 1\n甲\nCHAPTER 2: Rain\n乙\nChapter 3\n丙',
    UNKNOWN,
    ['第001章', '第002章', '第003章'],
  ],
  [
    'bare numbers, and a list and years between them',
    '序\n1 夜航\n1、米\n2、盐\n2 你是谁？\n1998\n3人走了\n3\n丙\n1\n丁',
    UNKNOWN,
    ['第001章', '第002章', '第003章', '第004章'],
  ],
  [
    'bare numerals, of which one is missing',
    '一、起\n甲\n二、承\n丙\n一、米\n丁\n四、合\n乙',
    UNKNOWN,
    ['第001章', '第002章', '第003章', '第004章'],
  ],
  ['no heading', '甲\n\n乙', UNKNOWN, ['全文片段']],
  ['nothing', ' \r\n', UNKNOWN, []],
])('a text with %s', (_, text, form, expected) => {
  expect(labels(groupsOf(text, form).single)).toEqual(expected)
})

test('a range that is too long is cut, and says so', () => {
  const [group] = groupsOf(`第一章\n${'长'.repeat(60_000)}`).single
  expect(group!.text.slice(59_998)).toMatch(/^长长\n\n【系统截断说明】本情节节点原文过长，已截取前 60,000 字，/)
})

test('the last of ten long chapters are told by their own nodes', () => {
  const text = Array.from({ length: 10 }, (_, at) => `第${at + 1}章\n${'长'.repeat(9000)}结局${at + 1}`).join('\n')
  const { single, ten } = groupsOf(text)
  const told = textOfGroup(ten[0]!, single, ({ startChapter }) => `情节${startChapter}`)
  expect(told.match(/结局\d+|情节\d+/g)).toEqual([
    ...[1, 2, 3, 4, 5, 6].map((number) => `结局${number}`),
    ...[7, 8, 9, 10].map((number) => `情节${number}`),
  ])
  expect(textOfGroup(ten[0]!, single, () => undefined)).toBe(ten[0]!.text)
  const onSmallLine = textOfGroup(ten[0]!, single, ({ startChapter }) => `情节${startChapter}`, 16_000)
  expect(onSmallLine.match(/结局\d+|情节\d+/g)).toHaveLength(10)
  expect(onSmallLine.length).toBeLessThan(16_000)
})

test.each([
  ['甲：一\n乙：二\n丙：三', false],
  ['甲：一\n乙：二\n丙：三\n△镜1', true],
  ['△镜1'.repeat(30), true],
  ['第一集\n第二集\n甲：一\n乙：二', false],
])('three marks make a script (%#)', (text, expected) => {
  expect(hasScreenplayMarkers(text)).toBe(expected)
})

test.each([
  [14_999, 'novel-short'],
  [15_000, 'auto'],
  [20_000, 'auto'],
  [20_001, 'novel-long'],
])('%i characters of unknown kind are asked for as "%s"', (length, expected) => {
  const text = '字 \n'.repeat(length)
  expect(resolveRequestedWorkKind(UNKNOWN, text)).toBe(expected)
  expect(resolveRequestedWorkKind(SCRIPT, text)).toBe('short-drama')
})
