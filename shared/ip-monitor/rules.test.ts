/*
 * Pins the order in which the rules are tried and the values at their limits, for classification,
 * stored settings and scheduling. Each case spreads a few fields over one valid set of rules or
 * one qualifying work, so those fields alone decide the outcome. Months and times are passed in,
 * which keeps the results independent of the day of the run.
 */
import { expect, test } from 'vitest'
import { classifyIp } from './classify'
import type { IpRecord } from './record'
import {
  defaultIpSettings,
  type IpMonitorSettings,
  ipRangeStart,
  ipScheduleDue,
  resolveIpScanMode,
  validateIpSettings,
} from './settings'

/**
 * The month is fixed because the default one comes from the clock.
 */
const RULES: IpMonitorSettings = { ...defaultIpSettings(), month: '2026-11' }
const WORK: IpRecord = {
  id: '1',
  bookId: '',
  title: '示例',
  author: '',
  kind: 'novel',
  words: null,
  readers: 10_000,
  score: null,
  selected: 0,
  tags: [],
  month: '',
  description: '',
}

// Several rows break two rules at once to show which reason wins: an excluded genre comes before
// missing numbers, and the pick count before the kind.
test.each<[Partial<IpRecord>, string, string, string]>([
  [{ tags: ['历史', '都市脑洞'] }, 'A', '都市', 'A 档 · 网文，不限字数 · 在读 10,000 · 被挑选 0 次'],
  [{ readers: 9999, tags: ['脑洞'] }, 'B', '玄幻/脑洞', 'B 档 · 网文，不限字数 · 在读 9,999 · 被挑选 0 次'],
  [{ kind: 'story', readers: 3000 }, 'S', '其他', '短故事达标 · 在读 3,000 · 被挑选 0 次'],
  [{ kind: 'story', readers: 2999 }, '', '其他', '在读 2,999，低于 3000'],
  [{ tags: ['同人小说', '抗战'], readers: null }, '', '其他', '排除题材：抗战'],
  [{ selected: null }, '', '其他', '在读数或被挑选次数缺失，待核验'],
  [{ selected: 2, kind: 'other' }, '', '其他', '被挑选 2 次，未低于 2'],
  [{ kind: 'other' }, '', '其他', '非网文/短故事'],
])('%o is of tier "%s" and category %s', (fields, tier, category, reason) => {
  expect(classifyIp({ ...WORK, ...fields }, RULES)).toEqual({ tier, category, reason })
})

test.each<[object, string]>([
  [{ time: '24:00' }, '监控时间或上架月份无效'],
  [{ month: '2026-13' }, '监控时间或上架月份无效'],
  [{ lookbackMonths: 13 }, '滚动采集月份必须为 1–12 个月'],
  [{ selectedBelow: 1.5 }, '筛选门槛必须为有效的非负整数'],
  [{ tierAReaders: 900 }, 'A 档在读数不能低于长篇门槛'],
  [{ excluded: [' '] }, '排除题材最多 20 项，每项 1–30 字'],
])('rules with %o are refused: %s', (fields, message) => {
  expect(() => validateIpSettings({ ...RULES, ...fields })).toThrow(message)
})

// An A threshold equal to that for novels is still accepted, and the unknown field is dropped.
test('older rules get a length for their range, and genres are trimmed once each', () => {
  const { lookbackMonths: _, ...older } = RULES
  const excluded = ['抗战 ', '抗战', '谍战']
  expect(validateIpSettings({ ...older, tierAReaders: 1000, excluded, extra: 1 })).toEqual({
    ...RULES,
    tierAReaders: 1000,
    excluded: ['抗战', '谍战'],
  })
})

test('ranges, the daily time and the scan mode follow the calendar of China', () => {
  expect(ipRangeStart(RULES, '2026-01')).toBe('2025-12')
  expect(ipRangeStart({ ...RULES, followCurrentMonth: false }, '2026-01')).toBe('2026-11')

  // 01:00 UTC is 09:00 in China, the default time.
  const daily = { ...RULES, enabled: true }
  expect(ipScheduleDue(daily, false, new Date('2026-11-11T00:59:59Z'))).toBe(false)
  expect(ipScheduleDue(daily, false, new Date('2026-11-11T01:00:00Z'))).toBe(true)
  expect(ipScheduleDue(daily, true, new Date('2026-11-11T01:00:00Z'))).toBe(false)

  // Seven days since the last full scan call for another; six do not.
  expect(resolveIpScanMode('auto', '2026-11-04', '2026-11-11')).toBe('full')
  expect(resolveIpScanMode('auto', '2026-11-05', '2026-11-11')).toBe('incremental')
  expect(resolveIpScanMode(undefined, '2026-11-10', '2026-11-11', false)).toBe('full')
})
