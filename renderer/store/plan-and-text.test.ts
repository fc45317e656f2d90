// The plan and what is written from it stay together.
import { readNeighbourhood } from '@renderer/ai/context/neighbourhood'
import { buildRawEpisodeOutlineProposal, pastedEpisodes } from '@renderer/assistant/global/episode-import'
import { buildReviewFiles, findNewItems, writeBack } from '@renderer/assistant/global/review-files'
import { startStore } from '@renderer/testing/store-fixture'
import { createEmptySettingProposalDraft } from '@shared/assistant/proposals'
import { bookOf } from '@shared/chapters/book'
import { sourceMarkOf } from '@shared/chapters/source-mark'
import type { ProjectKind } from '@shared/projects/types'
import { aChapter, anOutlineItem, aPayload, aProject, aVolume } from '@shared/testing/builders'
import { readOutline } from '@shared/transfer/outline-units'
import { buildOutlineTextImportPayload } from '@shared/transfer/payloads'
import { expect, test } from 'vitest'

const NAMES = ['葬礼', '遗嘱', '验尸', '对质', '出海']
const PLOTS = ['全镇送葬。', '遗嘱留下钟表铺。', '指甲里有船漆。', '两人绝交。', '船在夜里离港。']
const TEXT = `<p>${'雾还没有散，钟停在三点十七分。'.repeat(20)}</p>`

/** Its first chapters are written; `volumeOf` is told the place of each, from 0. */
async function aBook(kind: ProjectKind, written: number, volumeOf: (at: number) => string = () => 'v1') {
  const units = NAMES.map((name, at) => ({
    volumeId: volumeOf(at),
    title: `第${at + 1}${kind === 'novel' ? '章' : '集'}：${name}`,
    summary: PLOTS[at],
    wordTarget: '1500',
  }))
  const outlineItems = units.map((unit, at) => anOutlineItem({ ...unit, id: `i${at + 1}` }))
  const chapters = units
    .slice(0, written)
    .map((unit, at) => aChapter({ ...unit, id: `c${at + 1}`, outlineItemId: `i${at + 1}`, content: TEXT }))
  const outlineVolumes = [...new Set(units.map(({ volumeId }) => volumeId))].map((id) => aVolume({ id }))
  const projects = [aProject({ projectKind: kind })]
  const { store } = await startStore(aPayload({ chapters, outlineItems, outlineVolumes }, { projects }))
  return store
}
const titles = (units: readonly { title: string }[]) => units.map(({ title }) => title)

test('a chapter that leaves its node leaves the summary there, and the next one gets the plot', async () => {
  const store = await aBook('novel', 3)
  const half = store.createChapter('v1')
  store.updateChapter(half, { content: TEXT })
  store.updateChapter(half, { title: '第2章：遗嘱（下）' })
  store.repositionChapter(half, 'up')
  store.updateChapter(half, { outlineItemId: '' })
  expect(store.chapters.find(({ id }) => id === half)?.summary).toBe('待补充章节摘要')
  store.createChapter('v1')
  expect(store.chapters.at(-1)).toMatchObject({ title: '第4章：对质', summary: '两人绝交。' })
})

/** As over the text. */
function retitle(store: Awaited<ReturnType<typeof aBook>>, id: string, title: string): void {
  const former = store.chapters.find((chapter) => chapter.id === id)!.title
  store.updateChapter(id, { title })
  store.tellNamesake(id, former)
}
const told = (chapters: readonly { title: string; outlineItemId: string }[]) =>
  chapters.map(({ title, outlineItemId }) => `${title} ${outlineItemId}`)

test('half of a chapter, one of the author’s own and a notice take no plot from those behind them', async () => {
  const store = await aBook('novel', 2)
  retitle(store, store.createChapter('v1'), '第3章：遗嘱（下）')
  retitle(store, store.createChapter('v1'), '第4章：夜宴')
  retitle(store, store.createChapter('v1'), '第5章：验尸')
  retitle(store, store.createChapter('v1'), '上架感言')
  store.createChapter('v1')
  expect(told(store.chapters.slice(2))).toEqual([
    '第3章：遗嘱（下） i2',
    '第4章：夜宴 ',
    '第5章：验尸 i3',
    '上架感言 ',
    '第6章：对质 i4',
  ])
})

test.each(['第3章（下）', '第3章 下'])(
  '%s has no name of its own, and tells what the third chapter does',
  async (half) => {
    const store = await aBook('novel', 3)
    store.updateChapter('c1', { title: '第1章' })
    retitle(store, 'c3', '第3章（上）')
    retitle(store, store.createChapter('v1'), half)
    expect(told(store.chapters)).toEqual(['第1章 i1', '第2章：遗嘱 i2', '第3章（上） i3', `${half} i3`])
  },
)

test('a chapter that is set between others takes no plot, also where its author has made room for its number', async () => {
  const store = await aBook('novel', 3)
  retitle(store, 'c3', '第4章：验尸')
  const own = store.createChapter('v1')
  retitle(store, own, '第3章：夜宴')
  store.repositionChapter(own, 'up')
  retitle(store, store.createChapter('v1'), '第5章 验尸 下')
  store.createChapter('v1')
  expect(told(store.chapters.slice(2))).toEqual([
    '第3章：夜宴 ',
    '第4章：验尸 i3',
    '第5章 验尸 下 i3',
    '第6章：对质 i4',
  ])
  // These are no parts of one.
  retitle(store, 'c1', 'Chapter 1')
  retitle(store, store.createChapter('v1'), 'Chapter 7')
  expect(told(store.chapters).at(-1)).toBe('Chapter 7 i5')
})

test('what is cut out of a chapter and gets a name of its own tells the plot of that, unless its author says otherwise', async () => {
  const store = await aBook('novel', 2)
  const partOf = (sign: string) => Array.from({ length: 40 }, (_, at) => `<p>${sign}船过了第${at}个渡口。</p>`).join('')
  /** Out of the second chapter into a new one. */
  function cut(part: string) {
    store.updateChapter('c2', { content: partOf('灯') + part })
    store.updateChapterContent(partOf('灯'), 'c2')
    return store.createChapter('v1')
  }
  const last = () => told(store.chapters).at(-1)
  const half = cut(partOf('火'))
  store.updateChapterContent(partOf('火'), half)
  expect(last()).toBe('第3章：验尸 i3')
  retitle(store, half, '第3章：账房起火')
  expect(last()).toBe('第3章：账房起火 i2')
  store.updateChapter(half, { outlineItemId: 'i3' })
  retitle(store, half, '第3章：火')
  expect(last()).toBe('第3章：火 i3')
  // Named before the text is there.
  const other = cut(partOf('灰'))
  retitle(store, other, '第4章：灰')
  store.updateChapterContent(partOf('灰'), other)
  expect(last()).toBe('第4章：灰 i4')
  store.createChapter('v1')
  expect(told(store.chapters).slice(3)).toEqual(['第4章：灰 i2', '第5章：对质 i4'])
  // The scene that was moved is not all that the chapter tells.
  const own = cut(partOf('烬'))
  store.updateChapterContent(`${partOf('烬')}<p>他写下去。</p>`, own)
  retitle(store, own, '第6章：烬')
  expect(last()).toBe('第6章：烬 i5')
})

test.each([
  ['说两句心里话', '谢谢大家。'],
  ['今日无更', '临时加班，赶不出来了。'],
  ['晚点发', '各位，今天的章节要晚一点，十一点左右发出来。'],
  ['关于沈砚', '有读者问，沈砚还会不会回来。'],
])('the notice %s leaves the plot that it was offered, and its number, to the next chapter', async (title, text) => {
  const store = await aBook('novel', 2)
  const notice = store.createChapter('v1')
  retitle(store, notice, title)
  store.updateChapter(notice, { content: `<p>${text}</p>` })
  store.createChapter('v1')
  expect(told(store.chapters.slice(2))).toEqual([`${title} `, '第3章：验尸 i3'])
})

test.each([
  ['夜雨', '雨下了一整夜，没有人来。'],
  ['道歉', '“大家都在等你。”她说，“谢谢各位。”'],
  ['新年', '“祝大家新年快乐！”台下没有人鼓掌。'],
  ['一封信', '亲爱的读者：等你读到这里，我已经不在了。'],
])('%s, which was just begun and names nobody yet, keeps its plot', async (title, text) => {
  const store = await aBook('novel', 2)
  const night = store.createChapter('v1')
  retitle(store, night, title)
  store.updateChapter(night, { content: `<p>${text}</p>` })
  store.createChapter('v1')
  expect(told(store.chapters.slice(2))).toEqual([`${title} i3`, '第4章：对质 i4'])
})

test.each([
  [0, '新书求收藏', ['新书求收藏 ', '第1章：葬礼 i1']],
  [1, '说两句心里话', ['第1章：葬礼 i1', '说两句心里话 ', '第2章：遗嘱 i2']],
])('a notice among the first chapters, behind %d of them, leaves their plots to them', async (written, title, all) => {
  const store = await aBook('novel', written)
  const notice = store.createChapter('v1')
  retitle(store, notice, title)
  store.updateChapter(notice, { content: '<p>谢谢大家。</p>' })
  store.createChapter('v1')
  expect(told(store.chapters)).toEqual(all)
})

test.each(['第4章：遗嘱（下）', '夜雨'])(
  'behind a text that was there before its plan, %s leaves the first plot to the next chapter',
  async (title) => {
    const store = await aBook('novel', 3)
    for (const id of ['i1', 'i2', 'i3']) await store.deleteOutlineItem(id)
    const own = store.createChapter('v1')
    expect(told(store.chapters).at(-1)).toBe('第4章：对质 i4')
    store.updateChapter(own, { title, outlineItemId: '', content: TEXT })
    store.updateChapter(store.createChapter('v1'), { title: '番外：旧钟', outlineItemId: '', content: TEXT })
    for (const _ of ['对质', '出海']) store.createChapter('v1')
    expect(told(store.chapters).slice(4)).toEqual(['番外：旧钟 ', '第5章：对质 i4', '第6章：出海 i5'])
  },
)

test('a volume whose plan was typed over its first chapters goes on by numbers, behind what stands beside the story', async () => {
  const store = await aBook('novel', 3, (at) => (at < 2 ? 'v1' : 'v2'))
  store.updateChapter('c3', { title: '第3章：夜雨', outlineItemId: '' })
  const own = store.createChapter('v2')
  expect(told(store.chapters).at(-1)).toBe('第4章：对质 i4')
  store.updateChapter(own, { title: '番外：旧钟', outlineItemId: '', content: TEXT })
  store.createChapter('v2')
  expect(told(store.chapters).slice(3)).toEqual(['番外：旧钟 ', '第4章：对质 i4'])
})

test('what is planned for a new volume leaves the chapters of the first one alone', async () => {
  const text = ['第1章', '第2章：新章节'].map((title, at) => aChapter({ id: `c${at + 1}`, title, content: TEXT }))
  const planned = anOutlineItem({ id: 'i3', title: '第3章：验尸', summary: '指甲里有船漆。' })
  const outlineVolumes = [aVolume(), aVolume({ id: 'v2' })]
  const { store } = await startStore(aPayload({ chapters: text, outlineItems: [planned], outlineVolumes }))
  const first = store.createOutlineItem({ volumeId: 'v2', title: '第1章：盐仓', summary: '盐仓空了。' })
  expect(told(store.chapters)).toEqual(['第1章 ', '第2章：新章节 '])
  store.createChapter('v2')
  expect(store.chapters.at(-1)).toMatchObject({ summary: '盐仓空了。', outlineItemId: first })
})

test('two planned chapters that exchange their names exchange their plots', async () => {
  const store = await aBook('novel', 3)
  retitle(store, 'c2', '第2章：验尸')
  retitle(store, 'c3', '第3章：遗嘱')
  expect(told(store.chapters)).toEqual(['第1章：葬礼 i1', '第2章：验尸 i3', '第3章：遗嘱 i2'])
})

test('a prologue typed over the first planned chapter leaves the plot to the next one', async () => {
  const store = await aBook('novel', 1)
  retitle(store, 'c1', '序章')
  store.createChapter('v1')
  expect(told(store.chapters)).toEqual(['序章 ', '第1章：葬礼 i1'])
})

test.each(['v1', 'v2'])('behind a text in one volume, a new chapter in %s goes on with the plan', async (volumeId) => {
  const store = await aBook('novel', 2, (at) => (at < 2 ? 'v1' : 'v2'))
  store.createChapter(volumeId)
  expect(told(store.chapters).at(-1)).toBe('第3章：验尸 i3')
})

test('of two plots with one name, a chapter tells the one that is left', async () => {
  const store = await aBook('novel', 3)
  store.updateOutlineItem('i5', { title: '第5章：遗嘱' })
  retitle(store, store.createChapter('v1'), '第4章：遗嘱')
  expect(told(store.chapters.slice(1))).toEqual(['第2章：遗嘱 i2', '第3章：验尸 i3', '第4章：遗嘱 i5'])
})

test('behind a plot that was brought forward, the others follow once one of them is named', async () => {
  const store = await aBook('novel', 1)
  retitle(store, store.createChapter('v1'), '第2章：对质')
  retitle(store, store.createChapter('v1'), '第3章：遗嘱')
  for (const _ of ['验尸', '出海']) store.createChapter('v1')
  expect(told(store.chapters.slice(1))).toEqual([
    '第2章：对质 i4',
    '第3章：遗嘱 i2',
    '第4章：验尸 i3',
    '第5章：出海 i5',
  ])
})

test.each(['by hand', 'by the assistant'])(
  'a blank chapter goes along with its plot that is moved %s, and no written one',
  async (by) => {
    const store = await aBook('novel', 2)
    for (const _ of ['验尸', '对质']) store.createChapter('v1')
    if (by === 'by hand') {
      store.moveOutlineItem('i4', 'i3')
      store.moveOutlineItem('i2', 'i1')
    } else {
      const update = (matchTitle: string, title: string) => ({ matchTitle, title, reason: '对调' })
      const outlineUpdates = [
        ...[update('第3章：验尸', '第4章：验尸'), update('第4章：对质', '第3章：对质')],
        ...[update('第1章：葬礼', '第2章：葬礼'), update('第2章：遗嘱', '第1章：遗嘱')],
      ]
      writeBack(
        store,
        buildReviewFiles(store, { summary: '', ...createEmptySettingProposalDraft(), outlineUpdates }, {}),
        {},
      )
    }
    expect(store.outlineItems.map(({ id }) => id)).toEqual(['i2', 'i1', 'i4', 'i3', 'i5'])
    expect(store.chapters.map(({ outlineItemId }) => outlineItemId)).toEqual(['i1', 'i2', 'i4', 'i3'])
  },
)

test('the next chapter counts one whose title tells no number', async () => {
  const store = await aBook('novel', 3)
  store.updateChapter('c3', { title: '验尸' })
  store.createChapter('v1')
  expect(store.chapters.at(-1)?.title).toBe('第4章：对质')
})

test('the next chapter stands before an epilogue that was written first', async () => {
  const store = await aBook('novel', 2)
  const last = store.createOutlineItem({ title: '尾声：归航', volumeId: 'v1' })
  store.updateChapter(store.createChapterFromOutlineItem(store.outlineItems.find(({ id }) => id === last)!), {
    content: TEXT,
  })
  store.createChapter('v1')
  expect(told(store.chapters.slice(1))).toEqual(['第2章：遗嘱 i2', '第3章：验尸 i3', `尾声：归航 ${last}`])
})

test('an epilogue that is written over the first plot of a volume leaves that to the next chapter, and all go before it', async () => {
  const store = await aBook('novel', 2, (at) => (at < 2 ? 'v1' : 'v2'))
  const epilogue = store.createChapter('v2')
  store.updateChapter(epilogue, { title: '尾声：归航', content: TEXT })
  store.tellNamesake(epilogue, '第3章：验尸')
  store.updateChapter(store.createChapter('v2'), { content: TEXT })
  store.createChapter('v2')
  expect(told(store.chapters.slice(2))).toEqual(['第3章：验尸 i3', '第4章：对质 i4', '尾声：归航 '])
})

test('a chapter of its author’s own at the end leaves the plot to the one behind it', async () => {
  const store = await aBook('novel', 4)
  store.updateChapter('c4', { title: '第4章：夜宴', outlineItemId: '' })
  store.createChapter('v1')
  expect(store.chapters.at(-1)).toMatchObject({ title: '第5章：对质', outlineItemId: 'i4' })
})

test('a new chapter tells no plot that a later volume has told', async () => {
  const store = await aBook('novel', 4, (at) => (at < 4 ? 'v1' : 'v2'))
  store.updateChapter('c4', { volumeId: 'v2' })
  const id = store.createChapter('v1')
  expect(store.chapters.find((chapter) => chapter.id === id)?.outlineItemId).toBe('')
})

test('a chapter without a number comes to stand at the end of its new volume', async () => {
  const store = await aBook('novel', 4, (at) => (at < 2 ? 'v1' : 'v2'))
  for (const { id, title } of store.chapters) store.updateChapter(id, { title: title.replace(/.*：/, '') })
  store.updateChapter('c1', { volumeId: 'v2' })
  expect(titles(store.chapters)).toEqual(['遗嘱', '验尸', '对质', '葬礼'])
})

test('both halves of a split chapter are written anew from the plan of today, also where one is an earlier version again', async () => {
  const store = await aBook('novel', 3)
  const half = store.createChapter('v1')
  store.updateChapter(half, { title: '第2章：遗嘱（下）', content: TEXT, outlineItemId: 'i2' })
  await store.saveChapterVersion('c2')
  store.updateOutlineItem('i2', { summary: '遗嘱是假的。' })
  await store.restoreChapterVersion(store.chapterVersions[0]!.id)
  const plots = store.chapters.map(bookOf(store).plotOf)
  expect(plots).toEqual(['全镇送葬。', '遗嘱是假的。', '指甲里有船漆。', '遗嘱是假的。'])
})

test('the next chapter goes on with the numbers of the text', async () => {
  const store = await aBook('novel', 3)
  store.updateChapter('c3', { title: '第4章：验尸' })
  store.createChapter('v1')
  expect(titles(store.chapters).slice(-2)).toEqual(['第4章：验尸', '第5章：对质'])
  const notice = store.createChapter('v1')
  store.updateChapter(notice, { title: '上架感言', content: TEXT, outlineItemId: '' })
  store.createChapter('v1')
  const next = store.chapters.at(-1)!
  expect(next).toMatchObject({ title: '第6章：出海', summary: '船在夜里离港。' })
  const { previous } = await readNeighbourhood(store, next, async (ids) => new Map(ids.map((id) => [id, TEXT])))
  expect(previous?.title).toBe('第5章：对质')
})

test('behind chapters without numbers, the next one does not tell the plan of the beginning again', async () => {
  const store = await aBook('novel', 3)
  for (const [at, title] of ['夜渡', '账本', '灯塔'].entries())
    store.updateChapter(`c${at + 1}`, { title, outlineItemId: '' })
  store.createChapter('v1')
  expect(store.chapters.at(-1)).toMatchObject({ title: '第4章：对质', outlineItemId: 'i4' })
})

test('a conflict that was read out of the plot changes with that, and one of its own stays', async () => {
  const store = await aBook('novel', 0)
  const conflictAfter = (conflict: string) => {
    store.updateOutlineItem('i2', { summary: '签收人是二叔。二叔就是内鬼。', conflict })
    store.updateOutlineItem('i2', { summary: '签收人是顾南枝。', conflict }, { fromForm: true })
    return store.outlineItems[1]?.conflict
  }
  expect(['签收人是二叔', '信任与背叛'].map(conflictAfter)).toEqual(['签收人是顾南枝', '信任与背叛'])
})

test('a pasted outline brings its conflicts, and keeps the lengths', async () => {
  const store = await aBook('short-drama', 2)
  store.updateOutlineItem('i1', { conflict: '送葬的人各怀鬼胎' })
  const text = '导入集纲：\n第1集：退婚\n沈念当众退婚。顾家翻脸。\n第2集：打脸\n顾家跪求。'
  const pasted = pastedEpisodes(text, store.currentProject!)
  writeBack(store, buildReviewFiles(store, buildRawEpisodeOutlineProposal(pasted, store.outlineItems), {}), {})
  expect(store.outlineItems[0]).toMatchObject({ title: '第1集：退婚', conflict: '沈念当众退婚', wordTarget: '1500' })
})

test('a written episode has the plot that its node is given, whatever was told of it before', async () => {
  const store = await aBook('short-drama', 2)
  const ofText = { summary: '二叔签收了遗嘱。', summarySource: sourceMarkOf('二叔签收。') }
  store.updateChapter('c2', ofText)
  store.updateOutlineItem('i2', { summary: ofText.summary })
  expect(store.chapters[1]).toMatchObject(ofText)
  store.updateOutlineItem('i1', { summary: '只有二叔送葬。' })
  store.updateOutlineItem('i2', { summary: '签收人是顾南枝。' })
  expect(store.chapters.map(({ summary }) => summary).slice(0, 2)).toEqual(['只有二叔送葬。', '签收人是顾南枝。'])
  expect(store.chapters[1]!.summarySource).toBeUndefined()
  const file = readOutline('第1集 葬礼\n全镇都没有来。', 'short-drama')
  const project = { projectKind: 'short-drama', projectTitle: '' } as const
  await store.importModuleData('outline', buildOutlineTextImportPayload(project, 'a.txt', file), 'overwrite')
  expect(store.chapters[0]).toMatchObject({ summary: '全镇都没有来。', content: TEXT })
})

test('a plan that comes behind its episodes tells them, and what they told otherwise stays as a version', async () => {
  const own = { summary: '二叔签收了遗嘱。', summarySource: sourceMarkOf('二叔签收。') }
  const chapters = NAMES.map((name, at) =>
    aChapter({ id: `c${at + 1}`, title: `第${at + 1}集：${name}`, content: at < 4 ? TEXT : '', ...own }),
  )
  const { store } = await startStore(aPayload({ chapters }, { projects: [aProject({ projectKind: 'short-drama' })] }))
  const file = readOutline('第1集 葬礼\n全镇都没有来。\n第2集 遗嘱\n第5集 出海\n船不开。', 'short-drama')
  const project = { projectKind: 'short-drama', projectTitle: '' } as const
  await store.importModuleData('outline', buildOutlineTextImportPayload(project, 'a.txt', file), 'overwrite')
  store.createOutlineItem({ title: '第3集：验尸', summary: '没有尸体。' })
  store.createOutlineItem({ title: '第4集：对质' })
  const plots = store.chapters.map(({ summary }) => summary)
  expect(plots).toEqual(['全镇都没有来。', own.summary, '没有尸体。', own.summary, '船不开。'])
  expect(store.chapterVersions.map(({ chapterId }) => chapterId).toSorted()).toEqual(['c1', 'c3', 'c5'])

  const kept = store.chapterVersions.find(({ chapterId }) => chapterId === 'c1')!
  const present = { title: '第1集：无人送葬', status: 'done' } as const
  store.updateChapter('c1', present)
  expect(await store.restoreChapterVersion(kept.id, 'p1', true)).toEqual({ success: true })
  expect(store.chapters[0]).toMatchObject({ ...own, ...present, content: TEXT })
})

test('the new episodes of a file are as long as the others', async () => {
  const store = await aBook('short-drama', 2)
  const file = readOutline('第5集 出海\n船离港。\n第6集 回港\n船回来了。', 'short-drama')
  const project = { projectKind: 'short-drama', projectTitle: '' } as const
  await store.importModuleData('outline', buildOutlineTextImportPayload(project, 'a.txt', file), 'overwrite')
  expect(store.outlineItems.find(({ title }) => title === '第6集：回港')).toMatchObject({ wordTarget: '1500' })
})

test.each([
  [1, '60集'],
  [2, '1集 1集'],
])(
  'a drama is as long as its author has set it, unless a file has more than one group of episodes: %i',
  async (groups, expected) => {
    const outlineVolumes = [aVolume({ title: '微短剧分集', wordTarget: '60集' })]
    const projects = [aProject({ projectKind: 'short-drama' })]
    const { store } = await startStore(
      aPayload({ chapters: [aChapter({ title: '第1集：开篇' })], outlineVolumes }, { projects }),
    )
    const plots = ['第1集 葬礼\n全镇送葬。', '第2集 遗嘱\n签收人是二叔。']
    const text = groups > 1 ? `第一组 渡口\n${plots[0]}\n第二组 海上\n${plots[1]}` : plots.join('\n')
    const project = { projectKind: 'short-drama', projectTitle: '' } as const
    const payload = buildOutlineTextImportPayload(project, 'a.txt', readOutline(text, 'short-drama'))
    await store.importModuleData('outline', payload, 'overwrite')
    expect(store.outlineVolumes.map((volume) => volume.wordTarget).join(' ')).toBe(expected)
  },
)

test('a new episode in an earlier group moves those behind it on, and back when it goes', async () => {
  const store = await aBook('short-drama', 5, (at) => (at < 3 ? 'v1' : 'v2'))
  for (const [id, title] of Object.entries({ v1: '第1-3集', v2: '第4-5集' })) store.updateOutlineVolume(id, { title })
  // As a pasted plot does, it begins with the title.
  const pasted = { summary: '第5集：出海\n船离港。' }
  store.updateOutlineItem('i5', pasted)
  store.updateChapter('c5', pasted)
  store.appendWorkflowDocumentEntry('v2', 'task_plan', '分集组补全：第4-5集', '- 节点1：第4集：对质')
  const shown = () => [
    ...[store.outlineVolumes, store.outlineItems, store.chapters].map(titles),
    [store.outlineItems, store.chapters].map((units) => units.at(-1)?.summary),
    /节点1：.*/.exec(store.outlineVolumes[1]!.workflowDocuments.map(({ content }) => content).join('\n'))?.[0],
  ]
  const before = shown()
  expect(titles(store.episodesMovedBy([{ volumeId: 'v1' }]))).toEqual(['第4集：对质', '第5集：出海'])
  const added = store.createOutlineItem({ volumeId: 'v1', title: '夜宴', summary: '仇人都在席上。' })
  const expected = ['第1集：葬礼', '第2集：遗嘱', '第3集：验尸', '第4集：夜宴', '第5集：对质', '第6集：出海']
  const plot = '第6集：出海\n船离港。'
  expect(shown()).toEqual([['第1-4集', '第5-6集'], expected, expected, [plot, plot], '节点1：第5集：对质'])
  await store.deleteOutlineItem(added)
  expect(shown()).toEqual(before)
})

test('written episodes that lose their nodes first leave no gap either', async () => {
  const store = await aBook('short-drama', 5)
  for (const id of ['i2', 'i3']) await store.deleteOutlineItem(id)
  expect(titles(store.chapters)).toHaveLength(5)
  expect(titles(store.episodesMovedWithoutEpisodes(['c2']))).toEqual(['第3集：验尸', '第4集：对质', '第5集：出海'])
  expect(store.deleteChapters(['c2'])).toBe(1)
  expect([store.outlineItems, store.chapters].map(titles)).toEqual([
    ['第1集：葬礼', '第3集：对质', '第4集：出海'],
    ['第1集：葬礼', '第2集：验尸', '第3集：对质', '第4集：出海'],
  ])
  store.deleteChapters(['c3'])
  const expected = ['第1集：葬礼', '第2集：对质', '第3集：出海']
  expect([store.outlineItems, store.chapters].map(titles)).toEqual([expected, expected])
  // The next one's item would bring it back.
  store.deleteChapters(['c4'])
  expect(titles(store.outlineItems)).toEqual(expected)
})

test('what was kept of a deleted episode goes with its plan, which would else be ordered again', async () => {
  const store = await aBook('short-drama', 5)
  const present = ['第2集：遗嘱（冲突副本）', '第2集：验尸', '第3集：对质', '第4集：出海']
  for (const [at, title] of present.entries()) store.updateOutlineItem(`i${at + 2}`, { title })
  store.deleteChapter('c2')
  store.ensureCurrentShortDramaChaptersFromOutline()
  const expected = ['第1集：葬礼', ...present.slice(1)]
  expect([store.outlineItems, store.chapters].map(titles)).toEqual([expected, expected])
})

test('what was kept of a deleted episode has its number again once its author gives it back', async () => {
  const store = await aBook('short-drama', 5)
  const copy = { title: '第2集：遗嘱（冲突副本）' }
  store.updateChapter('c2', copy)
  store.updateOutlineItem('i2', copy)
  for (const [at, name] of ['验尸', '对质', '出海'].entries())
    store.updateOutlineItem(`i${at + 3}`, { title: `第${at + 2}集：${name}` })
  const back = { title: '第2集：遗嘱', volumeId: 'v1' }
  store.updateChapter('c2', back)
  expect(titles(store.episodesMovedBy([back]))).toEqual(['第2集：验尸', '第3集：对质', '第4集：出海'])
  store.updateOutlineItem('i2', back)
  const expected = NAMES.map((name, at) => `第${at + 1}集：${name}`)
  expect([store.outlineItems, store.chapters].map(titles)).toEqual([expected, expected])
})

test.each([
  ['第3集：验尸', true],
  ['第3集', true],
  ['第3集：开棺', false],
])(
  '“%s” is the plot of 第3集：验尸, which was written without one, and makes no second episode: %s',
  async (title, isIts) => {
    const store = await aBook('short-drama', 4)
    await store.deleteOutlineItem('i3')
    expect(titles(store.episodesMovedBy([{ title }]))).toEqual(isIts ? [] : ['第3集：验尸', '第4集：对质'])
    const told = store.createOutlineItem({ title, summary: '棺材是空的。' })
    expect(store.chapters.find(({ outlineItemId }) => outlineItemId === told)?.id === 'c3').toBe(isIts)
    const [third, ...behind] = titles(store.chapters).slice(2)
    expect([third, behind[0]]).toEqual(isIts ? ['第3集：验尸', '第4集：对质'] : ['第3集：开棺', '第4集：验尸'])
  },
)

test('a plot that is added to the first group of a script leaves the episodes of the second there', async () => {
  const chapters = NAMES.map((name, at) =>
    aChapter({ id: name, volumeId: at < 3 ? 'v1' : 'v2', title: `第${at + 1}集：${name}`, content: TEXT }),
  )
  const outlineVolumes = ['v1', 'v2'].map((id) => aVolume({ id }))
  const { store } = await startStore(
    aPayload({ chapters, outlineVolumes }, { projects: [aProject({ projectKind: 'short-drama' })] }),
  )
  for (const title of ['', '第5集：夜宴']) store.createOutlineItem({ volumeId: 'v1', title })
  expect(store.chapters.map(({ volumeId, title }) => `${volumeId} ${title}`)).toEqual([
    ...['v1 第1集：葬礼', 'v1 第2集：遗嘱', 'v1 第3集：验尸', 'v1 第4集：新剧情节点', 'v1 第5集：夜宴'],
    ...['v2 第6集：对质', 'v2 第7集：出海'],
  ])
})

test.each(['short-drama', 'novel'] as const)(
  'a whole plan that comes behind its %s tells that, whatever it calls the chapters, as a file or as a proposal',
  async (kind) => {
    const counter = kind === 'novel' ? '章' : '集'
    const plan = ['送葬', '铺子', '船漆', '绝交'].map((name, at) => `第${at + 1}${counter}：${name}`)
    const tiesAfter = async (bring: (store: Awaited<ReturnType<typeof aBook>>) => unknown) => {
      const { store } = await startStore(
        aPayload(
          {
            chapters: NAMES.slice(0, 3).map((name, at) =>
              aChapter({ id: `c${at}`, title: `第${at + 1}${counter}：${name}`, content: TEXT }),
            ),
          },
          { projects: [aProject({ projectKind: kind })] },
        ),
      )
      await bring(store)
      const { itemOf } = bookOf(store)
      return [titles(store.outlineItems), store.chapters.map((chapter) => `${chapter.title} ${itemOf(chapter)?.title}`)]
    }
    const proposed = await tiesAfter((store) => {
      const outlineCreates = plan.map((title) => ({ title, summary: `${title}那天。`, conflict: '', wordTarget: '' }))
      const files = buildReviewFiles(store, { summary: '', ...createEmptySettingProposalDraft(), outlineCreates }, {})
      expect(store.episodesMovedBy(findNewItems(store, files, {}))).toEqual([])
      writeBack(store, files, {})
    })
    const file = readOutline(plan.map((title) => `${title}\n那天起了雾。`).join('\n'), kind)
    const payload = buildOutlineTextImportPayload({ projectKind: kind, projectTitle: '' }, 'a.txt', file)
    expect(await tiesAfter((store) => store.importModuleData('outline', payload, 'overwrite'))).toEqual(proposed)
    const told = plan.slice(0, 3).map((title, at) => `第${at + 1}${counter}：${NAMES[at]} ${title}`)
    expect(proposed).toEqual([plan, kind === 'novel' ? told : [...told, `${plan[3]} ${plan[3]}`]])
  },
)

test('a new episode that its author has numbered anew in the review stays one of its own', async () => {
  const store = await aBook('short-drama', 2, (at) => (at < 3 ? 'v1' : 'v2'))
  const outlineCreates = [{ title: '第6集：夜宴', summary: '仇人都在席上。', conflict: '不能先动手', wordTarget: '' }]
  const files = buildReviewFiles(store, { summary: '', ...createEmptySettingProposalDraft(), outlineCreates }, {})
  writeBack(store, files, { [files[0]!.id]: files[0]!.newText.replace('第6集', '第2集') })
  expect(store.outlineItems.slice(0, 3).map(({ title, summary }) => [title, summary])).toEqual([
    ['第1集：葬礼', '全镇送葬。'],
    ['第2集：夜宴', '仇人都在席上。'],
    ['第3集：遗嘱', '遗嘱留下钟表铺。'],
  ])
})

const THANKS = '感谢“盐多必失”的打赏，'.repeat(90)
const ENDING = '她把伞推了回去。'

test.each([
  ['a note to the readers does not take the place of it', `${ENDING}\n作者有话说：${THANKS}`],
  ['nor does one of several lines', `${ENDING}\n\n【作者的话】\n${THANKS}\n明天加更。\n`],
  ['nor does a long list of thanks', `${ENDING}\n作者有话说：\n${'感谢“盐多必失”的打赏。\n'.repeat(30)}`],
  ['a sentence that begins alike belongs to the story', `作者的话音刚落，全场起立。\n${ENDING}`],
  ['a note in the middle ends nothing', `作者有话说：第一更送上。\n${'沈舟没有动。\n'.repeat(20)}${ENDING}`],
])('the ending of a chapter: %s', async (_, end) => {
  const store = await aBook('novel', 2)
  store.createCharacter({ name: '沈舟' })
  const text = `${'雾没有散。\n'.repeat(100)}${end}`
  const { previous } = await readNeighbourhood(store, store.chapters[1]!, async () => new Map([['c1', text]]))
  expect(previous?.endingText.endsWith(ENDING)).toBe(true)
})
