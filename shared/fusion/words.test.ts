/*
 * Checks the limits and fallbacks that apply to word targets, script lengths and titles of
 * generated texts.
 */
import { expect, test } from 'vitest'
import { adaptationScriptLengthWarning, normalizeGeneratedTitle, normalizeGeneratedWordTarget } from './words'

test('word targets, lengths and titles of generated texts', () => {
  const targets = (kind: 'novel' | 'short-drama', ...values: string[]) =>
    values.map((value) => normalizeGeneratedWordTarget(kind, value)).join()
  // 1500 is raised to the lower bound, 5000 cut to the upper one, and an empty value becomes 3000.
  expect(targets('novel', '1500字', '5000', '')).toBe('2000,4000,3000')
  // Short dramas have no bounds, and a range counts by its first number.
  expect(targets('short-drama', '', '0', '1,200', '800-1000字')).toBe('1000,1000,1200,800')
  // The comma, the letter and the digit do not count, so 800 and 1000 are still within the limits.
  const warnings = [799, 800, 1000, 1001].map((count) => adaptationScriptLengthWarning(`${'字'.repeat(count)}，a1`))
  expect(warnings.map(([warning = '']) => warning.slice(-3))).toEqual(['偏短。', '', '', '偏长。'])
  expect(normalizeGeneratedTitle('novel', 12, '第十一章 夜航')).toBe('第12章：夜航')
})
