import { expect, test } from 'vitest'
import { adaptationRunMark } from './adaptation-runs'

test.each([
  ['failed', 0, '上次失败'],
  ['failed', 3, '有部分结果'],
  ['waiting-user', 3, '待你确认'],
  ['later', 0, '已有结果'],
])('a run that is %s with %s stages shows as %s', (status, stageCount, label) => {
  expect(adaptationRunMark({ status, stageCount, cardCount: 0 }).label).toBe(label)
})
