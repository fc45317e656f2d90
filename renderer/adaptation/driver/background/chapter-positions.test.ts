import { buildAdaptationChapterIndex, numberChaptersForRun } from '@shared/adaptation/chapter-index'
import { expect, it } from 'vitest'
import { chapterPositions } from './chapter-positions'

const range = (sourceChapterStart: number, sourceChapterEnd: number) => ({ sourceChapterStart, sourceChapterEnd })
const chapters = (first: number, last: number) =>
  Array.from({ length: last - first + 1 }, (_, at) => `第${first + at}章 夜\n`).join('')

it.each([
  ['a text that begins later', chapters(101, 112), range(3, 5), range(103, 105)],
  ['a text without headings', '雨'.repeat(13_000), range(1, 3), range(1, 3)],
])('numbers %s as the run does, and back', (_, text, positions, numbers) => {
  const { toNumbers, withPositions } = chapterPositions(buildAdaptationChapterIndex(text))
  expect(toNumbers(positions)).toEqual(numbers)
  expect(withPositions(numbers)).toEqual(positions)
})

it('takes the heading of a volume for no chapter', () => {
  const text = `第一卷 江\n${chapters(1, 3)}第二卷 海\n${chapters(4, 6)}`
  const { toNumbers, withPositions } = chapterPositions(buildAdaptationChapterIndex(text))
  expect([range(1, 4), range(5, 8)].map(toNumbers)).toEqual([range(1, 3), range(4, 6)])
  expect(withPositions(range(4, 6))).toEqual(range(6, 8))
})

it.each([
  ['below its heading', `第一卷 江\n${chapters(1, 3)}第二卷 海\n${chapters(1, 3)}`, range(6, 7)],
  ['in each heading', '第一卷 第1章\n第一卷 第2章\n第一卷 第3章\n第二卷 第1章\n第二卷 第2章\n', range(4, 5)],
])('counts chapters through that begin anew with a volume, named %s', (_, text, positions) => {
  const { toNumbers, withPositions } = chapterPositions(numberChaptersForRun(buildAdaptationChapterIndex(text)))
  expect(toNumbers(positions)).toEqual(range(4, 5))
  expect(withPositions(range(4, 5))).toEqual(positions)
})

it('numbers evidence, too', () => {
  const { toNumbers } = chapterPositions(buildAdaptationChapterIndex(chapters(101, 112)))
  const storyBeats = ['原书第3章：拒婚', '原书第4-5章：出走，第6章的信没有寄出']
  const answered = {
    storyBeats,
    evidenceRefs: ['第2章：拒婚'],
    sourceRefs: [{ chapterNumber: 12 }],
    firstAppearanceChapter: 0,
  }
  expect(toNumbers(answered)).toEqual({
    storyBeats: ['原书第103章：拒婚', '原书第104-105章：出走，第6章的信没有寄出'],
    evidenceRefs: ['第102章：拒婚'],
    sourceRefs: [{ chapterNumber: 112 }],
    firstAppearanceChapter: 0,
  })
})
