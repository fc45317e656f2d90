import { expect, it } from 'vitest'
import { readScore, readSeverity, readVerdict } from './audit'

it.each([
  ['critical', ['Critical', ' 严重 ', '致命', 'HIGH', '严重问题', '嚴重']],
  ['warning', ['Warning', '警告', '建议', '中等', '一般', 'medium', '🟡', '', undefined]],
  ['hint', ['Hint', '提示', '轻微', '輕微', 'low', '不严重']],
])('takes for %s', (severity, words) => {
  expect(words.map(readSeverity)).toEqual(words.map(() => severity))
})

it.each([
  ['pass', [true, 'Pass', 'passed', '通过', '通過', '合格', '未发现问题', 'True']],
  ['needs-revision', ['needs-revision', 'Needs Revision', '需修改', '基本通过', '有条件通过']],
  ['fail', [false, 'Fail', 'FAILED', '不合格', '未通过', '不通过', 'not passed', 'false']],
  [undefined, ['', undefined, null]],
])('takes for %s', (verdict, words) => {
  expect(words.map(readVerdict)).toEqual(words.map(() => verdict))
})

it('reads scores of ten', () => {
  expect([7, '7/10', '7分', '七分', '85/100', 12, '-', null].map(readScore)).toEqual([
    7,
    7,
    7,
    7,
    9,
    10,
    undefined,
    undefined,
  ])
})
