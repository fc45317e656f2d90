import { expect, test } from 'vitest'
import { fallbackChapterIndex } from './fallback-chapters'
import { adaptationScriptLengthWarning, normalizeGeneratedTitle, normalizeGeneratedWordTarget } from './words'

test('word targets, lengths and titles of generated texts', () => {
  const targets = (kind: 'novel' | 'short-drama', ...values: string[]) =>
    values.map((value) => normalizeGeneratedWordTarget(kind, value)).join()
  expect(targets('novel', '1500字', '5000', '')).toBe('2000,4000,3000')
  expect(targets('short-drama', '', '0', '1,200', '800-1000字')).toBe('1000,1000,1200,800')
  const warnings = [799, 800, 1000, 1001].map((count) => adaptationScriptLengthWarning(`${'字'.repeat(count)}，a1`))
  expect(warnings.map(([warning = '']) => warning.slice(-3))).toEqual(['偏短。', '', '', '偏长。'])
  expect(normalizeGeneratedTitle('novel', 12, '第十一章 夜航')).toBe('第12章：夜航')
})

test('a book without an index is cut at its headings', () => {
  const chapters = fallbackChapterIndex('第十一章 夜\n雨停了。\n第十二章 灯\n灯亮了。')
  expect(chapters.map(({ number }) => number)).toEqual([11, 12])
  const text = '序\n第3章 夜航\n正文\nchapter 4 The end\n终'
  expect(fallbackChapterIndex(text)).toEqual([
    { id: 'source-chapter-3-0', number: 3, title: '第3章', characterCount: 10, startOffset: 1, endOffset: 11 },
    { id: 'source-chapter-4-1', number: 4, title: 'chapter 4', characterCount: 20, startOffset: 11, endOffset: 31 },
  ])
  // One that somebody has made to hold up its readers.
  expect(fallbackChapterIndex('\n'.repeat(500_000))).not.toHaveLength(0)
})
