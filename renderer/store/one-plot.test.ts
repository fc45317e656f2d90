// By whatever door a blank chapter comes by its plot, its draft is told that one, and goes on from the chapter before it.
import { readNeighbourhood, textsIn } from '@renderer/ai/context/neighbourhood'
import { readChapterInfo, saveChapterInfo, tellItem } from '@renderer/chapter-studio/dialogs/chapter-info'
import { startStore } from '@renderer/testing/store-fixture'
import { aChapter, anOutlineItem, aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'

const NAMES = ['葬礼', '遗嘱', '验尸', '对质', '出海']

/** As older openings left it: each plot has its blank chapter, which sums it up in a sentence. The first two are written. */
async function anOpenedBook(present: readonly number[]) {
  const outlineItems = NAMES.map((name, at) =>
    anOutlineItem({ id: name, title: `第${at + 1}章：${name}`, summary: `${name}的经过。` }),
  )
  const chapters = present.map((number) =>
    aChapter({
      id: `c${number}`,
      title: `第${number}章：${NAMES[number - 1]}`,
      outlineItemId: NAMES[number - 1],
      summary: `${NAMES[number - 1]}那天。`,
      content: number < 3 || present.length < 5 ? '<p>雾还没有散。</p>' : '',
    }),
  )
  const { store } = await startStore(aPayload({ chapters, outlineItems }))
  const chapterOf = (id: string) => store.chapters.find((chapter) => chapter.id === id)!
  const retitle = (id: string, title: string) => {
    const former = chapterOf(id).title
    store.updateChapter(id, { title })
    store.tellNamesake(id, former)
  }
  async function toldOf(id: string) {
    const readTexts = textsIn(store, 'p1')
    const around = await readNeighbourhood(store.currentWorkspace, chapterOf(id), readTexts, true)
    const { chapter, currentOutlineItem, outlineChapterSplit, previous } = around
    const part = outlineChapterSplit?.currentPart ?? 1
    return [chapter.title, chapter.summary, currentOutlineItem?.summary, part, previous?.title]
  }
  return { store, chapterOf, retitle, toldOf }
}
type Book = Awaited<ReturnType<typeof anOpenedBook>>

const ALL = [1, 2, 3, 4, 5]
const chosen = (itemId: string) => (id: string, book: Book) => tellItem(book.store, book.chapterOf(id), itemId)
const typed = (title: string) => (id: string, book: Book) => book.retitle(id, title)
const inInfo =
  (title: string) =>
  (id: string, { store, chapterOf }: Book) =>
    saveChapterInfo(store, id, { ...readChapterInfo(store, chapterOf(id)), title })

test.each([
  ['half of the one before', ALL, typed('第3章：遗嘱（下）'), '第3章：遗嘱（下）', '遗嘱', 2, '第2章：遗嘱'],
  ['a later plot, by its name', ALL, typed('第3章：对质'), '第3章：对质', '对质', 1, '第2章：遗嘱'],
  ['a later plot that is chosen', ALL, chosen('对质'), '第3章：对质', '对质', 1, '第2章：遗嘱'],
  ['an earlier plot, by its name', [1, 2, 4], typed('第3章：验尸'), '第3章：验尸', '验尸', 1, '第2章：遗嘱'],
  ['… in its information', [1, 2, 4], inInfo('第3章：验尸'), '第3章：验尸', '验尸', 1, '第2章：遗嘱'],
  ['… that is chosen', [1, 2, 4], chosen('验尸'), '第3章：验尸', '验尸', 1, '第2章：遗嘱'],
] as const)('a chapter tells %s', async (_, present, tell, title, name, part, previous) => {
  const book = await anOpenedBook(present)
  const id = present.length === ALL.length ? 'c3' : book.store.createChapter()
  tell(id, book)
  const plot = `${name}的经过。`
  expect(await book.toldOf(id)).toEqual([title, plot, plot, part, previous])
  // Nobody else tells it, and none is left out.
  const told = book.store.chapters.map(({ outlineItemId }) => outlineItemId).filter(Boolean)
  if (name === '对质') expect(told.toSorted()).toEqual(NAMES.toSorted())
})

test('of two blank chapters with one name, each tells a plot, and what an author has planned goes along with his', async () => {
  const { store, chapterOf, retitle, toldOf } = await anOpenedBook(ALL)
  store.updateChapter('c4', { summary: '两人在码头摊牌。' })
  retitle('c4', '第4章：验尸')
  expect(await toldOf('c4')).toEqual(['第4章：验尸', '验尸的经过。', '验尸的经过。', 1, '第3章：对质'])
  retitle('c3', '第3章：对质')
  expect(store.chapters.map(({ outlineItemId }) => outlineItemId)).toEqual(['葬礼', '遗嘱', '对质', '验尸', '出海'])
  expect(chapterOf('c3').summary).toBe('两人在码头摊牌。')
})

test('prepared chapters without numbers exchange their plots where they stand', async () => {
  const outlineItems = NAMES.map((id, at) => anOutlineItem({ id, title: `第${at + 1}章：${id}` }))
  const chapters = NAMES.map((title) => aChapter({ id: title, title, outlineItemId: title }))
  const { store } = await startStore(aPayload({ chapters, outlineItems }))
  store.updateChapter('验尸', { title: '对质' })
  store.tellNamesake('验尸', '验尸')
  const told = ['葬礼', '遗嘱', '对质', '验尸', '出海']
  expect(store.chapters.map(({ title }) => title)).toEqual(told)
  expect(store.chapters.map(({ outlineItemId }) => outlineItemId)).toEqual(told)
})

test('the newest chapter takes the place of the blank one whose title it gets', async () => {
  const { store, retitle, toldOf } = await anOpenedBook(ALL)
  const id = store.createChapter()
  retitle(id, '第4章：对质')
  expect(await toldOf(id)).toEqual(['第4章：对质', '对质的经过。', '对质的经过。', 1, '第3章：验尸'])
  expect(store.chapters.slice(4).map(({ title }) => title)).toEqual(['第5章：出海', '第6章：新章节'])
})

test('of two who share a plot, one may begin with the second half, and what an author has planned alone comes back', async () => {
  const { store, chapterOf, toldOf } = await anOpenedBook(ALL)
  tellItem(store, chapterOf('c4'), '验尸')
  expect(await toldOf('c4')).toEqual(['第4章：验尸', '验尸的经过。', '验尸的经过。', 2, '第3章：验尸'])
  tellItem(store, chapterOf('c5'), '')
  saveChapterInfo(store, 'c5', {
    ...readChapterInfo(store, chapterOf('c5')),
    summary: '船没有来。',
    summaryTyped: true,
  })
  for (const itemId of ['出海', '']) tellItem(store, chapterOf('c5'), itemId)
  expect(chapterOf('c5').summary).toBe('船没有来。')
  for (const itemId of ['出海', '对质']) tellItem(store, chapterOf('c5'), itemId)
  expect(store.chapterVersions.map(({ summary }) => summary)).toContain('船没有来。')
})

test('a prepared chapter that becomes half of the one before leaves a plot, and its author hears of that', async () => {
  const { store, retitle } = await anOpenedBook(ALL)
  const heard: string[] = []
  store.onNotice((text) => heard.push(text))
  retitle('c4', '第4章：出海')
  expect(heard).toEqual([])
  retitle('c3', '第3章：遗嘱（下）')
  expect(heard).toEqual([expect.stringContaining('“第3章：验尸”')])
  retitle('c3', '第3章：验尸')
  // The last plot goes to the next new chapter.
  retitle('c5', '第5章：验尸（下）')
  expect(heard).toHaveLength(1)
})

test('what its author has planned in a chapter alone is not mixed with the plot of a blank namesake', async () => {
  const { store, retitle, toldOf } = await anOpenedBook(ALL)
  const id = store.createChapter()
  retitle(id, '第6章：归来')
  store.updateChapter(id, { summary: '她带着养父回港。' })
  retitle(id, '第6章：对质')
  expect(await toldOf(id)).toEqual(['第6章：对质', '她带着养父回港。', undefined, 1, '第5章：出海'])
})
