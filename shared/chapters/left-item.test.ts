import { aChapter, anOutlineItem, aWorkspace } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { findLeftItem } from './plan-links'

const PLAN = ['葬礼', '遗嘱', '验尸', '对质'].map((name, at) =>
  anOutlineItem({ id: `i${at + 1}`, title: `第${at + 1}章：${name}` }),
)
/** The chapters bear the titles; the last one was 第4章：对质. */
function leftItem(...titles: string[]) {
  const chapters = titles.map((title, at) => aChapter({ id: `c${at + 1}`, outlineItemId: `i${at + 1}`, title }))
  return findLeftItem(aWorkspace({ chapters, outlineItems: PLAN }), `c${titles.length}`, '第4章：对质')?.title
}

test.each([
  ['half of another chapter', ['第1章：葬礼', '第2章：遗嘱', '第3章：验尸', '第2章：遗嘱（下）'], '第4章：对质'],
  ['a notice to the readers', ['第1章：葬礼', '第2章：遗嘱', '第3章：验尸', '上架感言'], '第4章：对质'],
  ['a better name', ['第1章：葬礼', '第2章：遗嘱', '第3章：验尸', '第4章：决裂'], undefined],
  ['another number', ['第1章：葬礼', '第2章：遗嘱', '第3章：验尸', '第5章：对质'], undefined],
  ['both, behind an inserted chapter', ['第1章：葬礼', '第2章：遗嘱', '第4章：验尸', '第5章：决裂'], undefined],
  ['a name alone, as all have', ['葬礼', '遗嘱', '验尸', '决裂'], undefined],
])('asks after a title with %s', (_, titles, expected) => expect(leftItem(...titles)).toBe(expected))
