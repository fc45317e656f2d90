// The table of shared/chapters/README.md, row by row.
import { readChapterInfo, saveChapterInfo, tellItem } from '@renderer/chapter-studio/dialogs/chapter-info'
import { startStore } from '@renderer/testing/store-fixture'
import { bookOf } from '@shared/chapters/book'
import { aChapter, anOutlineItem, aPayload, aVolume } from '@shared/testing/builders'
import { expect, test } from 'vitest'

const NAMES = ['葬礼', '遗嘱', '验尸', '对质', '出海']

/** Its third chapter is blank, and so are those behind it, or it is the last one and written. */
async function aBook(isBlank: boolean) {
  const units = NAMES.map((name, at) => ({ title: `第${at + 1}章：${name}`, summary: `${name}的经过` }))
  const outlineItems = units.map((unit, at) => anOutlineItem({ ...unit, id: NAMES[at] }))
  const chapters = units.slice(0, isBlank ? 5 : 3).map((unit, at) => {
    const content = isBlank && at > 1 ? '' : '<p>雾还没有散。</p>'
    return aChapter({ ...unit, id: `${at + 1}`, outlineItemId: NAMES[at], content })
  })
  const outlineVolumes = [aVolume(), aVolume({ id: 'v2', title: '下卷' })]
  return (await startStore(aPayload({ chapters, outlineItems, outlineVolumes }))).store
}
type Store = Awaited<ReturnType<typeof aBook>>
type Act = (store: Store) => unknown

const third = (store: Store) => store.chapters.find(({ id }) => id === '3')!

function called(title: string): Act {
  return (store) => {
    const former = third(store).title
    store.updateChapter('3', { title })
    store.tellNamesake('3', former)
  }
}
const chosen =
  (itemId: string): Act =>
  (store) =>
    tellItem(store, third(store), itemId)
const summedUp: Act = (store) =>
  saveChapterInfo(store, '3', { ...readChapterInfo(store, third(store)), summary: '船没有来。', summaryTyped: true })

function read(store: Store): Record<string, string> {
  const { title, summary, volumeId } = third(store)
  const item = bookOf(store).itemOf(third(store))?.id ?? ''
  return { title, item, plot: summary, place: volumeId + store.chapters.map(({ id }) => id).join('') }
}

async function changesOf(act: Act, isBlank: boolean): Promise<string> {
  const store = await aBook(isBlank)
  const before = read(store)
  await act(store)
  const after = read(store)
  const changed = Object.keys(before).filter((field) => before[field] !== after[field])
  return changed.join(', ') || 'nothing'
}

test.each<[string, Act, blank: string, written: string]>([
  ['calls it 第3章：夜宴', called('第3章：夜宴'), 'title', 'title'],
  ['calls it 第9章：验尸', called('第9章：验尸'), 'title', 'title'],
  ['calls it 第3章：对质', called('第3章：对质'), 'title, item, plot', 'title, item, plot'],
  ['calls it 第3章：遗嘱（下）', called('第3章：遗嘱（下）'), 'title, item, plot', 'title, item, plot'],
  ['chooses 对质', chosen('对质'), 'title, item, plot', 'item, plot'],
  ['chooses no item', chosen(''), 'item, plot', 'item, plot'],
  ['writes its 摘要', summedUp, 'plot', 'plot'],
  ['moves it', (store) => store.repositionChapter('3', 'up'), 'place', 'place'],
  ['renames the item', (store) => store.updateOutlineItem('验尸', { title: '第3章：真相' }), 'title', 'nothing'],
  ['renumbers the item', (store) => store.updateOutlineItem('验尸', { title: '第7章：验尸' }), 'title', 'nothing'],
  ['rewrites its plot', (store) => store.updateOutlineItem('验尸', { summary: '没有船。' }), 'plot', 'plot'],
  ['moves the item', (store) => store.moveOutlineItem('验尸', '葬礼'), 'place', 'nothing'],
  ['moves it to a volume', (store) => store.updateOutlineItem('验尸', { volumeId: 'v2' }), 'place', 'place'],
  ['deletes the item', (store) => store.deleteOutlineItem('验尸'), 'title, item, plot', 'item'],
  ['adds one before it', (store) => store.createOutlineItemsAfter('遗嘱', [{ title: '夜访' }]), 'nothing', 'nothing'],
])('an author %s', async (_, act, ...changes) => {
  expect(await Promise.all([changesOf(act, true), changesOf(act, false)])).toEqual(changes)
})
