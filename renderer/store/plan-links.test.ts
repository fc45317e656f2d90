import { startStore } from '@renderer/testing/store-fixture'
import { buildBatchRequest } from '@renderer/workbench/outline/outline-requests'
import type { ProjectKind } from '@shared/projects/types'
import { aChapter, anOutlineItem, aPayload, aProject, aVolume } from '@shared/testing/builders'
import { serializePlainTextToHtml } from '@shared/text/editor-html'
import { readOutline } from '@shared/transfer/outline-units'
import { buildChapterTextImportPayload, buildOutlineTextImportPayload } from '@shared/transfer/payloads'
import type { ImportMode } from '@shared/transfer/types'
import { parseTextUnits } from '@shared/transfer/units'
import { expect, test } from 'vitest'

type Store = Awaited<ReturnType<typeof startStore>>['store']
const request = (projectKind: ProjectKind) => ({ projectKind, projectTitle: '' })
const importText = (store: Store, text: string, kind: ProjectKind = 'novel') =>
  store.importModuleData(
    'chapters',
    buildChapterTextImportPayload(request(kind), '正文.txt', parseTextUnits(text, kind)),
    'overwrite',
  )
const importPlan = (store: Store, text: string, mode: ImportMode = 'overwrite') =>
  store.importModuleData(
    'outline',
    buildOutlineTextImportPayload(request('novel'), '大纲.txt', readOutline(text, 'novel')),
    mode,
  )
const units = (names: readonly string[]) =>
  names.map((name, at) => `第${at + 1}章：${name}\n${name}那天的事他记得很清楚。`).join('\n\n')
const VOLUMES = [aVolume({ id: 'v1', title: '第一卷：潮' }), aVolume({ id: 'v2', title: '第二卷：盐' })]
const written = (names: readonly string[], volumeOf = (_: number) => 'v1') =>
  names.map((name, at) =>
    aChapter({ id: `c${at + 1}`, volumeId: volumeOf(at), title: `第${at + 1}章：${name}`, content: `<p>${name}</p>` }),
  )
/** Which node each chapter is tied to. */
const told = ({ chapters, outlineItems }: Store) =>
  chapters.map(({ title, outlineItemId }) => [title, outlineItems.find(({ id }) => id === outlineItemId)?.title ?? ''])
const plots = (store: Store) => told(store).map(([, plot]) => plot)

test('a node is dropped from the plan, the others are numbered anew', async () => {
  const { store } = await startStore(aPayload({ chapters: written(['归航', '雾港', '账本']) }))
  await importPlan(store, units(['回乡', '夜航', '缺页', '来信']))
  const [, dropped, third, fourth] = store.outlineItems
  await store.deleteOutlineItem(dropped!.id)
  store.updateOutlineItem(third!.id, { title: '第2章：缺页' })
  store.updateOutlineItem(fourth!.id, { title: '第3章：来信' })
  expect(told(store)).toEqual([
    ['第1章：归航', '第1章：回乡'],
    ['第2章：雾港', ''],
    ['第3章：账本', '第2章：缺页'],
  ])
})

test('a node is inserted, the others are numbered anew, and the next chapters come from a file', async () => {
  const { store } = await startStore(aPayload({ chapters: written(['归航', '雾港']) }))
  await importPlan(store, units(['回乡', '夜航', '缺页', '来信', '退潮']))
  for (const [at, { id, title }] of store.outlineItems.entries())
    if (at > 0) store.updateOutlineItem(id, { title: title.replace(/\d+/, String(at + 2)) })
  store.createOutlineItem({ volumeId: 'v1', title: '第2章：搁浅' })
  await importText(store, units(['归航', '雾港', '账本', '渡口']))
  expect(plots(store)).toEqual(['第1章：回乡', '第3章：夜航', '第4章：缺页', '第5章：来信'])
})

test('what bears only its number goes by how far the numbers have moved', async () => {
  const outlineItems = [1, 2, 3, 4, 5].map((n) => anOutlineItem({ id: `i${n}`, title: `第${n}章` }))
  const ties = ['i1', 'i3']
  const chapters = ties.map((outlineItemId, at) =>
    aChapter({ id: `c${at + 1}`, title: `第${at + 1}章`, outlineItemId, content: `<p>${at}</p>` }),
  )
  const { store } = await startStore(aPayload({ chapters, outlineItems }))
  await importText(store, [1, 2, 3, 4].map((n) => `第${n}章\n那天下着雨，第${n}次他没有回头。`).join('\n\n'))
  expect(plots(store)).toEqual(['第1章', '第3章', '第4章', '第5章'])
})

test('a node gets a better name', async () => {
  const { store } = await startStore(aPayload({ chapters: written(['归航', '雾港']) }))
  await importPlan(store, units(['归航', '雾港']))
  const [, second] = store.outlineItems
  store.updateOutlineItem(second!.id, { title: '第2章：雾锁旧港' })
  expect(told(store)[1]).toEqual(['第2章：雾港', '第2章：雾锁旧港'])
})

test('a plot that is typed under the number of a chapter with another name is not what that tells', async () => {
  const [, second, third] = written(['归航', '雾港', '夜宴'])
  const { store } = await startStore(aPayload({ chapters: [{ ...second!, title: '第2章' }, third!] }))
  for (const title of ['第2章：遗嘱', '第3章：验尸']) store.createOutlineItem({ volumeId: 'v1', title })
  expect(told(store)).toEqual([
    ['第2章', '第2章：遗嘱'],
    ['第3章：夜宴', ''],
  ])
})

test('a plan that is typed with volumes over a text without any goes on behind that', async () => {
  const chapters = [...written(['归航', '雾港']), aChapter({ id: 'c3', title: '第3章', content: '<p>夜宴</p>' })]
  const { store } = await startStore(aPayload({ chapters, outlineVolumes: VOLUMES }))
  const plan = [['v1', '第1章：归航'], ...['第2章：雾港', '第3章：夜宴', '第4章：遗嘱'].map((title) => ['v2', title])]
  for (const [volumeId, title] of plan) store.createOutlineItem({ volumeId, title })
  store.createChapter('v2')
  expect(plots(store)).toEqual(plan.map(([, title]) => title))
})

test('a text in one volume goes on with a plan that has come into new ones', async () => {
  const { store } = await startStore(aPayload({ chapters: written(['归航', '雾港']) }))
  await importPlan(store, '第一卷 潮\n第1章 归航\n船回来。\n第2章 雾港\n起雾。\n第二卷 盐\n第3章 夜宴\n散席。', 'copy')
  store.createChapter('v1')
  expect(plots(store)).toEqual(['第1章：归航', '第2章：雾港', '第3章：夜宴'])
})

test('plots that an opening has for written chapters are theirs, also under other names', async () => {
  const { store } = await startStore(aPayload({ chapters: written(['归航', '雾港']) }))
  const outlineItems = ['第1章：回乡', '第2章：夜航', '第3章：缺页'].map((title) => ({
    ...{ title, summary: `${title}的剧情。`, conflict: '', wordTarget: '3000', volumeTitle: '第一卷：潮' },
  }))
  store.applyStoryOpeningResult({
    ...{ workflowDocuments: {}, worldviewEntries: [], characters: [], organizations: [], characterRelationships: [] },
    ...{ outlineVolumes: [], outlineItems, chapters: [], plotThreads: [] },
  })
  expect(plots(store)).toEqual(['第1章：回乡', '第2章：夜航'])
})

test('AI 补全分卷 is told each chapter once', async () => {
  const { store } = await startStore(aPayload({ chapters: written(['归航', '雾港']) }))
  await importPlan(store, units(['回乡', '夜航', '缺页']))
  const { context } = await buildBatchRequest(store, store.outlineVolumes[0]!)
  expect(context.currentVolumeOutlineItems).toHaveLength(3)
})

const PLAN = ['空船', '秤匠', '旧信', '对峙', '渡口']
const OWN = ['轻了二两', '秤匠', '父亲的信', '对峙', '火', '尾巴']

test('a manuscript over a book that an opening has planned', async () => {
  const outlineItems = PLAN.map((name, at) => anOutlineItem({ id: `i${at}`, title: `第${at + 1}章：${name}` }))
  const chapters = outlineItems.map(({ id, title }) =>
    aChapter({ id: `c${id}`, title, outlineItemId: id, content: '' }),
  )
  const { store } = await startStore(aPayload({ chapters, outlineItems }))
  await importText(store, units(OWN))
  expect(told(store)).toEqual(
    OWN.map((name, at) => [`第${at + 1}章：${name}`, PLAN[at] ? `第${at + 1}章：${PLAN[at]}` : '']),
  )
})

test('a synopsis above the first episode takes neither its plot nor its number', async () => {
  const outlineItems = ['雨夜', '旧账'].map((name, at) =>
    anOutlineItem({ id: `i${at}`, title: `第${at + 1}集：${name}` }),
  )
  const projects = [aProject({ projectKind: 'short-drama' })]
  const { store } = await startStore(aPayload({ outlineItems, chapters: [] }, { projects }))
  await importText(store, '人物：林晚，船娘。\n\n第1集\n林晚：走。\n\n第2集\n林晚：停。', 'short-drama')
  expect(plots(store)).toEqual(['', '第1集：雨夜', '第2集：旧账'])
  store.createOutlineItem({ volumeId: store.outlineVolumes[0]!.id, title: '第1集：渡口' })
  expect(plots(store)).toEqual(['', '第1集：渡口', '第2集：雨夜', '第3集：旧账'])
})

test('a text in two volumes, then a plan without any', async () => {
  const chapters = written(['甲', '乙', '丙', '丁'], (at) => (at < 2 ? 'v1' : 'v2'))
  const { store } = await startStore(aPayload({ chapters, outlineVolumes: VOLUMES }))
  await importPlan(store, units(['一', '二', '三', '四', '五']))
  expect(store.outlineItems.map(({ volumeId }) => volumeId)).toEqual(['v1', 'v1', 'v2', 'v2', 'v2'])
  store.createChapter('v2')
  expect(store.selectedChapter?.title).toBe('第5章：五')
})

test('episodes that bear only a number, and a new one among them', async () => {
  const script = (name: string) => `场景 客厅 日 内\n苏锦：${name}的秘密我不会告诉你。\n顾言：那我就等到${name}那天。`
  const names = ['甲', '乙', '丙', '丁']
  const chapters = names.map((name, at) =>
    aChapter({ id: name, title: `第${at + 1}集`, content: serializePlainTextToHtml(script(name)) }),
  )
  const { store } = await startStore(aPayload({ chapters }, { projects: [aProject({ projectKind: 'short-drama' })] }))
  const file = ['甲', '乙', '新', '丙', '丁'].map((name, at) => `第${at + 1}集\n${script(name)}`).join('\n\n')
  await importText(store, file, 'short-drama')
  expect(store.chapters.map(({ id }) => (names.includes(id) ? id : '新'))).toEqual(['甲', '乙', '新', '丙', '丁'])
  for (const { id, content } of store.chapters) if (names.includes(id)) expect(content).toContain(`${id}的秘密`)
})

test('第30章 重逢 is not 第3章 重逢', async () => {
  const { store } = await startStore(
    aPayload({ chapters: [aChapter({ id: 'c30', title: '第30章：重逢', content: '<p>文</p>' })] }),
  )
  await importPlan(store, units(['归航', '雾港', '重逢', '来信']))
  expect(told(store)).toEqual([['第30章：重逢', '']])
})

test('a range is split, and then planned chapter by chapter', async () => {
  const { store } = await startStore(aPayload({ chapters: written(['甲', '乙', '丙', '丁']) }))
  store.createOutlineItem({ title: '第1-4章：潮' })
  store.updateOutlineItem(store.outlineItems[0]!.id, { title: '第1-2章：潮' })
  store.createOutlineItem({ title: '第3-4章：盐' })
  expect(plots(store)).toEqual(['第1-2章：潮', '第1-2章：潮', '第3-4章：盐', '第3-4章：盐'])
  store.createOutlineItem({ title: '第2章：夜航' })
  expect(plots(store)[1]).toBe('第2章：夜航')
})

test('a revised plan with the same numbers and other plots, whose old nodes the author deletes', async () => {
  const { store } = await startStore(aPayload({ chapters: written(['甲', '乙', '丙']) }))
  await importPlan(store, units(['甲', '乙', '丙', '丁']))
  const old = store.outlineItems.map(({ id }) => id)
  await importPlan(store, units(['子', '丑', '寅', '卯']))
  for (const id of old) await store.deleteOutlineItem(id)
  expect(plots(store)).toEqual(['第1章：子', '第2章：丑', '第3章：寅'])
})

test('a plan for volume 2 alone, which counts anew', async () => {
  const chapters = written(['甲', '乙', '丙', '丁'], (at) => (at < 2 ? 'v1' : 'v2'))
  const { store } = await startStore(aPayload({ chapters, outlineVolumes: VOLUMES }))
  await importPlan(store, `第二卷：盐\n${units(['丙计', '丁计'])}`)
  expect(plots(store)).toEqual(['', '', '', ''])
  expect(store.outlineItems.map(({ volumeId }) => volumeId)).toEqual(['v2', 'v2'])
})

test('the text of volume 3 leaves the planned chapters of volume 2 alone', async () => {
  const outlineItems = ['丁', '戊'].map((name, at) =>
    anOutlineItem({ id: `i${at}`, volumeId: 'v2', title: `第${at + 1}章：${name}` }),
  )
  const planned = outlineItems.map(({ id, title }) =>
    aChapter({ id: `p${id}`, volumeId: 'v2', title, outlineItemId: id, content: '' }),
  )
  const chapters = [...written(['甲', '乙']), ...planned]
  const { store } = await startStore(aPayload({ chapters, outlineItems, outlineVolumes: VOLUMES }))
  await importText(store, `第三卷：火\n${units(['子', '丑'])}`)
  expect(store.chapters.map(({ title }) => title)).toEqual([
    ...chapters.map(({ title }) => title),
    '第1章：子',
    '第2章：丑',
  ])
})

test('one imported chapter moves no node that stood there', async () => {
  const outlineVolumes = [aVolume({ id: 'v0', title: '总纲' }), ...VOLUMES]
  const outlineItems = ['甲', '乙'].map((name, at) =>
    anOutlineItem({ id: `i${at}`, volumeId: 'v0', title: `第${at + 1}章：${name}` }),
  )
  const chapters = written(['甲', '乙'], (at) => (at < 1 ? 'v1' : 'v2'))
  const { store } = await startStore(aPayload({ chapters, outlineVolumes, outlineItems }))
  await importText(store, '第3章 戊\n戊那天的事他记得很清楚。')
  expect(store.outlineItems.map(({ volumeId }) => volumeId)).toEqual(['v0', 'v0'])
})
