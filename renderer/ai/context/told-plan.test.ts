import { startStore } from '@renderer/testing/store-fixture'
import { aChapter, anOutlineItem, aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { readToldPlan } from './told-plan'

test('whoever may change the plan hears which chapters tell its items, where these are called otherwise', async () => {
  const outlineItems = ['葬礼', '遗嘱', '验尸'].map((name, at) =>
    anOutlineItem({ id: `i${at}`, title: `第${at + 1}章：${name}`, summary: `${name}的剧情` }),
  )
  const written = [
    ['第1章：葬礼', 'i0'],
    ['第2章：敲门声', ''],
    ['第3章：遗嘱（上）', 'i1'],
    ['第4章：遗嘱（下）', 'i1'],
  ]
  const chapters = written.map(([title, outlineItemId], at) => aChapter({ id: `c${at}`, title, outlineItemId }))
  const { store } = await startStore(aPayload({ chapters, outlineItems }))
  const told = await readToldPlan(store, 'p1', outlineItems)
  expect(told.map(({ title, summary }) => `${title}：${summary}`)).toEqual([
    expect.stringMatching(/^第1章：葬礼：(?!（正文中是)/),
    expect.stringMatching(/^第2章：遗嘱：（正文中是“第3章：遗嘱（上）、第4章：遗嘱（下）”）/),
    '第3章：验尸：验尸的剧情',
  ])
})
