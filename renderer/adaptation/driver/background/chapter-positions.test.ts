import { buildAdaptationChapterIndex, CHAPTER_READING } from '@shared/adaptation/chapter-index'
import { expect, it } from 'vitest'
import { chapterPositions, numberChaptersForRun } from './chapter-positions'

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

it('reads the numerals of long books in new runs, and leaves those of old ones', () => {
  const titles = [
    '第九十九章',
    '第一百章',
    '第一百零一章',
    '第一百零九章',
    '第九百九十九章',
    '第一千章',
    '第一千零二章',
    '第一〇〇三章',
    '第一○○四章',
  ]
  const text = titles.map((title) => `${title} 夜\n雨。\n`).join('')
  const numbersBy = (reading?: number) => buildAdaptationChapterIndex(text, reading).map(({ number }) => number)
  expect(numbersBy(CHAPTER_READING)).toEqual([99, 100, 101, 109, 999, 1000, 1002, 1003, 1004])
  expect(numbersBy(4)).toEqual([99, 100, 101, 109, 999, 1000, 1002, 3])
  expect(numbersBy()).toEqual([99, 100, 100, 100, 999])
  const chapters = numberChaptersForRun(buildAdaptationChapterIndex(text, CHAPTER_READING))
  expect(chapterPositions(chapters).withPositions(range(101, 1000))).toEqual(range(3, 6))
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
