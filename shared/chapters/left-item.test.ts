import { aChapter, anOutlineItem, aWorkspace } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { findLeftItem, findNamedItem } from './plan-links'

const PLAN = ['葬礼', '遗嘱', '验尸', '对质'].map((name, at) =>
  anOutlineItem({ id: `i${at + 1}`, title: `第${at + 1}章：${name}` }),
)
/** The chapters bear the titles. Asked about is the last one, or that of `at`, whose title was that of the plan. */
function leftItem(titles: string[], at = titles.length, lastVolume = 'v1') {
  const chapters = titles.map((title, index) => {
    const volumeId = index === titles.length - 1 ? lastVolume : 'v1'
    return aChapter({ id: `c${index + 1}`, outlineItemId: `i${index + 1}`, title, volumeId })
  })
  return findLeftItem(aWorkspace({ chapters, outlineItems: PLAN }), `c${at}`, PLAN[at - 1]!.title)?.title
}

test.each([
  ['half of another chapter', ['第1章：葬礼', '第2章：遗嘱', '第3章：验尸', '第2章：遗嘱（下）'], '第4章：对质'],
  ['a notice to the readers', ['第1章：葬礼', '第2章：遗嘱', '第3章：验尸', '上架感言'], '第4章：对质'],
  ['a better name', ['第1章：葬礼', '第2章：遗嘱', '第3章：验尸', '第4章：决裂'], undefined],
  ['another number', ['第1章：葬礼', '第2章：遗嘱', '第3章：验尸', '第5章：对质'], undefined],
  ['both, behind an inserted chapter', ['第1章：葬礼', '第2章：遗嘱', '第4章：验尸', '第5章：决裂'], undefined],
  ['a name alone', ['第1章：葬礼', '第2章：遗嘱', '第3章：验尸', '决裂'], undefined],
  ['a name alone, as all have', ['葬礼', '遗嘱', '验尸', '决裂'], undefined],
  ['a name alone, as another notice has', ['第1章：葬礼', '第2章：遗嘱', '请假条', '上架感言'], '第4章：对质'],
])('asks after a title with %s', (_, titles, expected) => expect(leftItem(titles)).toBe(expected))

test('asks after a notice that opens a volume', () => {
  expect(leftItem(['第1章：葬礼', '第2章：遗嘱', '上架感言'], 3, 'v2')).toBe('第3章：验尸')
})

test('asks nothing while one chapter after the other is renamed, though the plan goes on behind them', () => {
  const asked = ['送葬', '第3章：钟表铺', '船漆'].map((title, at) =>
    leftItem(
      PLAN.map((item, place) => (place === at ? title : item.title)),
      at + 1,
    ),
  )
  expect(asked).toEqual([undefined, undefined, undefined])
})

test.each([
  ['第9章：对质', '第5章：新章节', '第4章：对质'],
  ['第4章：对质', '第5章：对质', undefined],
  ['第9章：遗嘱', '第5章：新章节', undefined],
  ['第4章', '第5章：新章节', undefined],
])('a chapter called %s after %s tells what has that name and no chapter', (title, former, expected) => {
  const chapters = [aChapter({ id: 'c2', outlineItemId: 'i2' }), aChapter({ id: 'c5', outlineItemId: 'i3', title })]
  const book = aWorkspace({ chapters, outlineItems: PLAN })
  expect(findNamedItem(book, chapters[1]!, former)?.title).toBe(expected)
})
