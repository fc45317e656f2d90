import type { Question } from '@renderer/design/confirm'
import { startStore } from '@renderer/testing/store-fixture'
import { aChapter, anOutlineItem, aPayload, aProject, aVolume } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { afterDeletion, carryEditToItem, deleteChapters, giveBack } from '../episode-item'
import { bindOutlineItem, outlineBindingOptions, readChapterInfo, saveChapterInfo, tellItem } from './chapter-info'

const outlineItems = [
  anOutlineItem({ summary: '大纲' }),
  anOutlineItem({ id: 'o2', title: '另一节点', summary: '别处' }),
]
const bound = (id: string, summary: string) => aChapter({ id, outlineItemId: 'o1', summary })

it.each([
  ['alone on its item', [bound('c1', '自己')], '大纲', '新写'],
  ['sharing its item', [bound('c1', '自己'), bound('c2', '邻章')], '自己', '大纲'],
])('shows a typed summary again for a chapter %s', async (_, chapters, shownAtFirst, itemSummary) => {
  const { store } = await startStore(aPayload({ chapters, outlineItems }))
  const read = () => readChapterInfo(store, store.chapters[0]!)
  expect(read().summary).toBe(shownAtFirst)
  saveChapterInfo(store, 'c1', { ...read(), summary: '新写', summaryTyped: true })
  expect([read().summary, store.outlineItems[0]?.summary]).toEqual(['新写', itemSummary])
})

it('offers to delete a plot with the last chapter that tells it', async () => {
  const chapters = [bound('c1', ''), bound('c2', ''), aChapter({ id: 'c3' })]
  const { store } = await startStore(aPayload({ chapters, outlineItems }))
  const offers = (...ids: string[]) => afterDeletion(store, ids).includes('请把节点也删除')
  expect([offers('c2'), offers('c1', 'c2'), offers('c3')]).toEqual([false, true, false])
})

it('writes no plot again whose chapter was joined with another one, unless its author says that it is not told there', async () => {
  const names = ['葬礼', '遗嘱', '验尸', '对质']
  const items = names.map((name, at) => anOutlineItem({ id: name, title: `第${at + 1}章：${name}` }))
  // Scripts name their cast again and again.
  const textOf = (name: string) => `<p>${`${name}那天雾没有散。`.repeat(30)}${'人物：林晚、顾沉。'.repeat(10)}</p>`
  const chapters = items
    .slice(0, 3)
    .map(({ id, title }) => aChapter({ id, title, outlineItemId: id, content: textOf(id) }))
  const { store } = await startStore(aPayload({ chapters, outlineItems: items }))
  async function nextWithout(id: string, answer: 'accept' | 'acceptOther' = 'accept') {
    const questions: Question[] = []
    const confirm = async (question: Question) => !!questions.push(question)
    deleteChapters(store, confirm, [id])
    for (const question of questions) await question[answer]?.()
    store.createChapter()
    return [...questions.map(({ title }) => title), store.selectedChapter?.title]
  }
  await store.ensureChapterBodiesLoaded(['遗嘱', '验尸'])
  store.updateChapterContent(textOf('遗嘱') + textOf('验尸'), '遗嘱')
  expect(await nextWithout('验尸')).toEqual(['“第3章：验尸”的剧情写完了吗？', '第3章：对质'])
  store.updateChapterContent(textOf('对质'))
  expect(await nextWithout(store.selectedChapterId)).toEqual(['第3章：对质'])
  // Half a chapter that was put back.
  store.updateChapterContent(textOf('遗嘱'))
  const asked = '“第3章：对质”的剧情写完了吗？'
  expect(await nextWithout(store.selectedChapterId, 'acceptOther')).toEqual([asked, '第3章：对质'])
})

it('has an empty field for a chapter that nobody has summed up, and saves no blank', async () => {
  const { store } = await startStore(aPayload({ chapters: [aChapter()] }))
  const [standIn, form] = [store.chapters[0]!.summary, readChapterInfo(store, store.chapters[0]!)]
  saveChapterInfo(store, 'c1', { ...form, title: '夜渡', summaryTyped: true })
  expect([form.summary, store.chapters[0]]).toEqual(['', expect.objectContaining({ title: '夜渡', summary: standIn })])
})

it('writes no summary that was not typed, and none into an item that merely has the same title', async () => {
  const items = [anOutlineItem({ title: '番外', summary: '大纲' })]
  const chapters = [bound('c1', '生成的'), aChapter({ id: 'c2', title: '番外', summary: '自己' })]
  const { store } = await startStore(aPayload({ chapters, outlineItems: items }))
  const read = (at: number) => readChapterInfo(store, store.chapters[at]!)
  saveChapterInfo(store, 'c1', { ...read(0), wordTarget: '2500' })
  saveChapterInfo(store, 'c2', { ...read(1), summary: '新写', summaryTyped: true })
  expect(store.chapters).toMatchObject([{ summary: '生成的', wordTarget: '2500' }, { summary: '新写' }])
  expect([read(1).summary, store.outlineItems[0]?.summary]).toEqual(['新写', '大纲'])
})

it('gives the node of a script the plot of a version that is restored, but none in the place of another one', async () => {
  const chapters = [aChapter({ outlineItemId: 'o1', summary: '大纲', content: '<p>写好了。</p>' })]
  const projects = [aProject({ projectKind: 'short-drama' })]
  const { store } = await startStore(aPayload({ chapters, outlineItems }, { projects }))
  store.updateChapter('c1', { summary: '那时的剧情' })
  carryEditToItem(store, 'c1')
  const plotAfter = (former: string) => {
    carryEditToItem(store, 'c1', undefined, former)
    return store.outlineItems[0]!.summary
  }
  expect([plotAfter('别的'), plotAfter('大纲')]).toEqual(['大纲', '那时的剧情'])
})

it('leaves a chapter bound to an item that only a teammate has, until the author binds it to another one', async () => {
  const { store } = await startStore(aPayload({ chapters: [aChapter({ outlineItemId: 'elsewhere' })], outlineItems }))
  const save = (fields: object) =>
    saveChapterInfo(store, 'c1', { ...readChapterInfo(store, store.chapters[0]!), ...fields })
  save({ status: 'final' })
  expect(store.chapters).toMatchObject([{ outlineItemId: 'elsewhere', status: 'final' }])
  save({ outlineItemId: 'o2' })
  save({ outlineItemId: '' })
  expect(store.chapters).toMatchObject([{ outlineItemId: '' }])
})

it('shows what the chapter will tell under another item, and keeps what the author has typed', async () => {
  const { store } = await startStore(aPayload({ chapters: [bound('c1', '大纲')], outlineItems }))
  const form = readChapterInfo(store, store.chapters[0]!)
  const shownFor = (itemId: string) => {
    bindOutlineItem(store, store.chapters[0]!, form, itemId)
    return form.summary
  }
  expect(['o2', '', 'o1'].map(shownFor)).toEqual(['别处', '', '大纲'])
  Object.assign(form, { summary: '新写', summaryTyped: true })
  expect(shownFor('o2')).toBe('新写')
})

it('gives a blank chapter the name of its new item, and never one that its author has named or written', async () => {
  const chapters = [
    aChapter({ title: '第7章：开篇', outlineItemId: 'o1' }),
    aChapter({ id: 'c2', title: '第8章：夜宴', outlineItemId: 'o1' }),
    aChapter({ id: 'c3', title: '第9章：开篇', outlineItemId: 'o1', content: '<p>雨</p>' }),
  ]
  const { store } = await startStore(aPayload({ chapters, outlineItems }))
  for (const chapter of store.chapters) tellItem(store, chapter, 'o2')
  expect(store.chapters.map(({ title }) => title)).toEqual(['另一节点', '第8章：夜宴', '第9章：开篇'])
  expect(store.chapters.every(({ outlineItemId }) => outlineItemId === 'o2')).toBe(true)
})

const NAMES = ['葬礼', '遗嘱', '验尸', '对质', '出海']
const plan = NAMES.map((name, at) => anOutlineItem({ id: name, title: `第${at + 1}章：${name}`, summary: name }))

it.each(['初稿', '章节信息'])('takes a new chapter to an earlier plot that it gets in %s', async (door) => {
  const written = [0, 1, 3].map((at) => aChapter({ ...plan[at], outlineItemId: NAMES[at], content: '<p>雨</p>' }))
  const start = async () => (await startStore(aPayload({ chapters: written, outlineItems: plan }))).store
  const planned = await start()
  planned.createChapterFromOutlineItem(plan[2]!)
  const store = await start()
  const id = store.createChapter()
  const chapterOf = (chapterId: string) => store.chapters.find((chapter) => chapter.id === chapterId)!
  function tell(itemId: string, chapterId = id) {
    if (door === '初稿') return tellItem(store, chapterOf(chapterId), itemId)
    const form = readChapterInfo(store, chapterOf(chapterId))
    for (const chosen of ['出海', '', itemId]) bindOutlineItem(store, chapterOf(chapterId), form, chosen)
    saveChapterInfo(store, chapterId, form)
  }
  const told = ({ chapters }: typeof store) => chapters.map(({ title, outlineItemId }) => title + outlineItemId)
  tell('验尸')
  expect(told(store)).toEqual(told(planned))
  // What is written or was moved by hand stays where its author has put it.
  store.repositionChapter(id, 'first')
  tell('出海')
  tell('葬礼', '对质')
  expect(store.chapters.map((chapter) => chapter.outlineItemId)).toEqual(['出海', '葬礼', '遗嘱', '葬礼'])
})

it('takes a blank chapter to its plot in another volume', async () => {
  const names = ['夜渡', '旧账', '关灯', '归航']
  const items = names.map((name, at) => anOutlineItem({ id: name, title: name, volumeId: at ? 'v2' : 'v1' }))
  const chapters = items.filter(({ id }) => id !== '关灯').map((item) => aChapter({ ...item, outlineItemId: item.id }))
  const outlineVolumes = [aVolume(), aVolume({ id: 'v2' })]
  const { store } = await startStore(aPayload({ chapters, outlineVolumes, outlineItems: items }))
  const form = { ...readChapterInfo(store, store.chapters[0]!), volumeId: 'v2' }
  bindOutlineItem(store, store.chapters[0]!, form, '关灯')
  saveChapterInfo(store, '夜渡', form)
  expect(store.chapters.map(({ title }) => title)).toEqual(['旧账', '关灯', '归航'])
})

it('counts a blank chapter that tells one of ten planned together', async () => {
  const range = anOutlineItem({ id: 'o9', title: '第11-20章：潮落' })
  const chapters = [aChapter({ title: '第12章：开篇', outlineItemId: 'o1' })]
  const { store } = await startStore(aPayload({ chapters, outlineItems: [...outlineItems, range] }))
  tellItem(store, store.chapters[0]!, 'o9')
  expect(store.chapters[0]).toMatchObject({ title: '第12章：新章节', outlineItemId: 'o9' })
})

it('leaves the summary of an item with that', async () => {
  const chapters = [bound('c1', '大纲'), bound('c2', '自己')]
  const { store } = await startStore(aPayload({ chapters, outlineItems }))
  for (const chapter of store.chapters)
    saveChapterInfo(store, chapter.id, { ...readChapterInfo(store, chapter), outlineItemId: '' })
  expect(store.chapters.map(({ summary }) => summary)).toEqual(['待补充章节摘要', '自己'])
  expect(store.outlineItems).toMatchObject([{ summary: '大纲' }, { summary: '别处' }])
})

it.each(['第1集：夜城', '第1集：夜城（冲突副本）'])(
  'keeps the edits of %s although its item is copied onto it',
  async (title) => {
    const workspace = {
      outlineVolumes: [aVolume()],
      chapters: [bound('c1', '自己')],
      outlineItems: outlineItems.slice(0, 1),
    }
    const { store } = await startStore(aPayload(workspace, { projects: [aProject({ projectKind: 'short-drama' })] }))
    const edits = { title, summary: '新写', summaryTyped: true, wordTarget: '2500' }
    saveChapterInfo(store, 'c1', { ...readChapterInfo(store, store.chapters[0]!), ...edits })
    store.openChapterStudio('c1')
    expect(store.chapters).toMatchObject([{ title, summary: '新写', wordTarget: '1800' }])
    expect(store.outlineItems).toMatchObject([{ title }])
  },
)

it('gives a copy its number back only when the others may move', async () => {
  const units = ['第1集：夜城（冲突副本）', '第1集：旧信'].map((title, at) => ({ id: `u${at}`, volumeId: 'v1', title }))
  const workspace = {
    outlineVolumes: [aVolume({ id: 'v1' })],
    chapters: units.map((unit) => aChapter({ ...unit, outlineItemId: unit.id })),
    outlineItems: units.map(anOutlineItem),
  }
  const { store } = await startStore(aPayload(workspace, { projects: [aProject({ projectKind: 'short-drama' })] }))
  for (const [mayMove, expected] of [
    [false, units.map(({ title }) => title)],
    [true, ['第1集：夜城', '第2集：旧信']],
  ] as const) {
    saveChapterInfo(store, 'u0', { ...readChapterInfo(store, store.chapters[0]!), title: '第1集：夜城' })
    await giveBack(store, 'u0', async () => mayMove)
    for (const episodes of [store.outlineItems, store.chapters])
      expect(episodes.map(({ title }) => title)).toEqual(expected)
  }
})

it('takes the outline item of a chapter along to another volume, unless the author unties it', async () => {
  const chapters = [bound('c1', ''), aChapter({ id: 'c2', title: '第十章', outlineItemId: 'o2' })]
  const items = [anOutlineItem({ title: '第九章' }), anOutlineItem({ id: 'o2', title: '渡口' })]
  const outlineVolumes = [aVolume(), aVolume({ id: 'v2' })]
  const { store } = await startStore(aPayload({ chapters, outlineVolumes, outlineItems: items }))
  const chapterOf = (chapterId: string) => store.chapters.find(({ id }) => id === chapterId)!
  const save = (id: string, fields: object) =>
    saveChapterInfo(store, id, { ...readChapterInfo(store, chapterOf(id)), ...fields })
  save('c1', { volumeId: 'v2' })
  save('c1', { volumeId: 'v1', outlineItemId: '' })
  save('c2', { volumeId: 'v2' })
  expect(['c1', 'c2'].map((id) => chapterOf(id).outlineItemId)).toEqual(['', 'o2'])
  expect(store.outlineItems).toMatchObject([{ volumeId: 'v2' }, { volumeId: 'v2' }])
  // A prologue leaves the plot that it was offered.
  save('c2', { volumeId: 'v1', title: '楔子' })
  expect(chapterOf('c2').outlineItemId).toBe('')
  expect(store.outlineItems).toMatchObject([{ volumeId: 'v2' }, { volumeId: 'v2' }])
})

it.each(['', '<p>正文</p>'])('moves an episode with the text %j to another group for good', async (content) => {
  const workspace = {
    outlineVolumes: [aVolume(), aVolume({ id: 'v2' })],
    chapters: [aChapter({ id: 'c1', title: '第1集：雨', outlineItemId: 'o1', content })],
    outlineItems: [anOutlineItem({ title: '第1集：雨' })],
  }
  const { store } = await startStore(aPayload(workspace, { projects: [aProject({ projectKind: 'short-drama' })] }))
  const form = readChapterInfo(store, store.chapters[0]!)
  saveChapterInfo(store, 'c1', { ...form, volumeId: 'v2', title: '第1集：夜城' })
  store.openChapterStudio('c1')
  expect(store.chapters).toMatchObject([{ id: 'c1', volumeId: 'v2', outlineItemId: 'o1', title: '第1集：夜城' }])
})

it('keeps a chapter tied to an item of another volume, until the author unties it', async () => {
  const outlineVolumes = [aVolume(), aVolume({ id: 'v2' })]
  const elsewhere = outlineItems.map((item) =>
    item.id === 'o1' ? { ...item, volumeId: 'v2', summary: '新的安排' } : item,
  )
  const workspace = { outlineVolumes, chapters: [bound('c1', '自己')], outlineItems: elsewhere }
  const { store } = await startStore(aPayload(workspace))
  const form = readChapterInfo(store, store.chapters[0]!)
  expect(form).toMatchObject({ outlineItemId: 'o1', summary: '新的安排' })
  expect(outlineBindingOptions(store, { ...form, id: 'c1' }).map(({ value }) => value)).toEqual(['o1', '', 'o2'])
  saveChapterInfo(store, 'c1', { ...form, outlineItemId: '' })
  expect(store.chapters).toMatchObject([{ volumeId: 'v1', outlineItemId: '' }])
})
