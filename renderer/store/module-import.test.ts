import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { bookOf } from '@shared/chapters/book'
import { resolveWorkflowDocumentsInForce } from '@shared/outline/workflow-documents'
import type { ProjectKind } from '@shared/projects/types'
import { aChapter, aCharacter, anOutlineItem, aPayload, aProject, aVersion, aVolume } from '@shared/testing/builders'
import { sampleChapterBody } from '@shared/testing/large-workspace'
import { serializePlainTextToHtml } from '@shared/text/editor-html'
import { formatChineseNumber } from '@shared/text/unit-numbers'
import { readOutline } from '@shared/transfer/outline-units'
import { buildChapterTextImportPayload, buildOutlineTextImportPayload } from '@shared/transfer/payloads'
import { describeDropped } from '@shared/transfer/revision'
import type { ImportMode } from '@shared/transfer/types'
import { parseTextUnits } from '@shared/transfer/units'
import { expect, test } from 'vitest'

const chaptersOf = (text: string, projectKind: ProjectKind) =>
  buildChapterTextImportPayload({ projectKind, projectTitle: '' }, 'a.txt', parseTextUnits(text, projectKind))
const outlineOf = (text: string, projectKind: ProjectKind) =>
  buildOutlineTextImportPayload({ projectKind, projectTitle: '' }, 'a.txt', readOutline(text, projectKind))

test('an overwriting import changes nothing when an old text cannot be read', async () => {
  const { store, host } = await startStore(libraryOf(3))
  host.api.readChapterFromDb.mockResolvedValue({ success: false, error: '磁盘错误' })
  const payload = chaptersOf('第1章\n新\n第3章\n新', 'novel')
  await expect(store.importModuleData('chapters', payload, 'overwrite')).rejects.toThrow('“第3章”正文读取失败')
  await store.persistWorkspace()
  expect(host.storage.payload.workspaces.p1?.chapters.map(({ content }) => content)).toEqual([
    '<p>正文1</p>',
    '<p>正文2</p>',
    '<p>正文3</p>',
  ])
})

test('an overwriting import backs up what is written, the last words included, and else does not go on', async () => {
  const library = aPayload(
    { characters: [aCharacter({ id: 'hero' })] },
    { projects: [aProject(), aProject({ id: 'p2' })] },
  )
  const { store, host } = await startStore(library)
  const cast = { characters: [aCharacter({ id: 'hero', description: '来自别的书' })] }
  const importCast = (mode: ImportMode, projectId?: string) =>
    store.importModuleData('characters', cast, mode, projectId)
  const backUp = host.api.backUpBeforeImport
  backUp.mockResolvedValueOnce({ success: false, error: '磁盘已满' })
  store.updateCharacter('hero', { description: '刚写下' })
  await expect(importCast('overwrite')).rejects.toThrow('磁盘已满')
  expect(store.characters).toMatchObject([{ description: '刚写下' }])

  backUp.mockImplementationOnce(async () => {
    expect(host.storage.payload.workspaces.p1?.characters).toMatchObject([{ description: '刚写下' }])
    return { success: true }
  })
  await importCast('overwrite')
  expect(store.characters).toMatchObject([{ description: '来自别的书' }])
  await importCast('copy')
  await importCast('overwrite', 'p2')
  expect(backUp).toHaveBeenCalledTimes(2)
})

test.each(['', '<p>第1章：开篇</p>'])(
  'a chapter that comes back as it was keeps its bold words, and gets no version: %s',
  async (heading) => {
    const content = `${heading}<p>他说：<strong>别走</strong>。</p><p></p><p>雨停了。</p>`
    const { store } = await startStore(aPayload({ chapters: [aChapter({ content })] }))
    await store.importModuleData('chapters', chaptersOf('第1章 开篇\n　　他说：别走。\n雨停了。', 'novel'), 'overwrite')
    expect([store.chapters[0]?.content, store.currentWorkspace.chapterVersions]).toEqual([content, []])
    await store.importModuleData('chapters', chaptersOf('第1章 开篇\n他说：别走。雨停了。', 'novel'), 'overwrite')
    expect(store.chapters[0]?.content).toBe('<p>他说：别走。雨停了。</p>')
  },
)

test('a de-AI text outlives an import of changed words, as it does an edit', async () => {
  const humanizedContent = sampleChapterBody(600)
  const { store, host } = await startStore(
    aPayload({ chapters: [aChapter({ content: '<p>旧</p>', humanizedContent })] }),
  )
  await store.importModuleData('chapters', chaptersOf('第1章 开篇\n新', 'novel'), 'overwrite')
  await store.persistWorkspace()
  const { chapters, chapterVersions } = host.storage.payload.workspaces.p1!
  const texts = chapterVersions.map(({ content }) => content)
  expect([chapters[0]?.humanizedContent, ...texts]).toEqual([humanizedContent, '<p>旧</p>'])
})

test('the chapters of a manuscript stand in its volumes, and later ones join them', async () => {
  const { store } = await startStore(aPayload({ chapters: [aChapter({ title: '第1章：开篇', content: '' })] }))
  store.updateOutlineVolume(store.outlineVolumes[0]!.id, { wordTarget: '30万字' })
  const list = () =>
    store.outlineVolumes.map(({ id, title }) => [
      title,
      ...store.chapters.filter(({ volumeId }) => volumeId === id).map((chapter) => chapter.title),
    ])
  const book = '序章\n甲\n第一卷 夜航\n第一章\n乙\n第二卷 归航\n第二章\n丙'
  await store.importModuleData('chapters', chaptersOf(book, 'novel'), 'overwrite')
  expect(list()).toEqual([
    ['第一卷 夜航', '序章', '第一章'],
    ['第二卷 归航', '第二章'],
  ])
  expect(store.outlineVolumes[0]?.wordTarget).toBe('30万字')

  store.updateOutlineVolume(store.outlineVolumes[1]!.id, { title: '归航' })
  await store.importModuleData('chapters', chaptersOf(`${book}\n第三章\n丁\n第三卷\n第四章\n戊`, 'novel'), 'overwrite')
  await store.importModuleData('chapters', chaptersOf('第二卷 归航\n第五章\n己', 'novel'), 'copy')
  expect(list()).toEqual([
    ['第一卷 夜航', '序章', '第一章'],
    ['归航', '第二章', '第三章', '第五章'],
    ['第三卷', '第四章'],
  ])
})

test('the episodes of a script stand in its groups, also the first, which a new drama begins with', async () => {
  const [chapters, outlineVolumes] = [
    [aChapter({ title: '第1集：开篇', content: '' })],
    [aVolume({ title: '微短剧分集' })],
  ]
  const projects = [aProject({ projectKind: 'short-drama' })]
  const { store } = await startStore(aPayload({ chapters, outlineVolumes }, { projects }))
  const script = '第1-2集\n第1集 退婚\n甲\n第2集 账本\n乙\n第3-4集\n第3集 夜查\n丙'
  await store.importModuleData('chapters', chaptersOf(script, 'short-drama'), 'overwrite')
  const groups = new Map(store.outlineVolumes.map(({ id, title }) => [id, title]))
  expect(store.chapters.map(({ volumeId, title }) => [groups.get(volumeId), title])).toEqual([
    ['第1-2集', '第1集：退婚'],
    ['第1-2集', '第2集：账本'],
    ['第3-4集', '第3集：夜查'],
  ])
  expect(groups.size).toBe(2)
})

test('a chapter that went out alone under a title without a number comes back into its place', async () => {
  const planned = aChapter({ id: 'c2', title: '归人', content: '' })
  const starter = aChapter({ id: 'c3', title: '第3章：新章节', content: '' })
  const { store } = await startStore(
    aPayload({ chapters: [aChapter({ title: '灯塔', content: '<p>初稿</p>' }), planned, starter] }),
  )
  await store.importModuleData('chapters', chaptersOf('灯塔\n\n改过的第一句。\n第二句。', 'novel'), 'overwrite')
  expect(store.chapters.map(({ title, content }) => [title, content])).toEqual([
    ['灯塔', '<p>改过的第一句。</p><p>第二句。</p>'],
    ['归人', ''],
  ])
})

test('where every volume counts from one, an overwriting import finds each chapter in its own', async () => {
  const { store } = await startStore(aPayload({ chapters: [aChapter({ title: '第1章：开篇', content: '' })] }))
  const overwrite = async (text: string) => {
    await store.importModuleData('chapters', chaptersOf(text, 'novel'), 'overwrite')
    await store.importModuleData('outline', outlineOf(text, 'novel'), 'overwrite')
  }
  const texts = () => [
    store.chapters.map(({ content }) => content.replace(/<.*?>/g, '')).join(''),
    store.outlineItems.map(({ summary }) => summary).join(''),
  ]
  await overwrite('第一卷 夜航\n第一章\n甲')
  await overwrite('第二卷 归航\n第一章\n乙\n第二章\n丙')
  expect(texts()).toEqual(['甲乙丙', '甲乙丙'])
  await overwrite('第一卷 夜航\n第一章\n丁\n第二卷 归航\n第一章\n戊\n第二章\n己')
  expect(texts()).toEqual(['丁戊己', '丁戊己'])
  await overwrite('第二章\n庚')
  expect(texts()).toEqual(['丁戊庚', '丁戊庚'])
})

test('the second part of a novel, in a file of its own, replaces no chapter of the first', async () => {
  const { store } = await startStore(aPayload({ chapters: [aChapter({ title: '第1章：开篇', content: '' })] }))
  for (const text of ['第一部\n第一章\n甲', '第二部\n第一章\n乙'])
    await store.importModuleData('chapters', chaptersOf(text, 'novel'), 'overwrite')
  expect(store.chapters.map(({ content }) => content)).toEqual(['<p>甲</p>', '<p>乙</p>'])
})

test('script and outline of a short drama find each other by episode number', async () => {
  const chapters = [aChapter({ title: '第1集：重逢' })]
  const { store } = await startStore(aPayload({ chapters }, { projects: [aProject({ projectKind: 'short-drama' })] }))
  await store.importModuleData('chapters', chaptersOf('第一集\n甲\n第二集 离港\n乙', 'short-drama'), 'overwrite')
  const outline = '第一组 上\n第1集 相见\n剧情一\n第二组 下\n第2集 告别\n剧情二\n第3集 归来\n剧情三'
  await store.importModuleData('outline', outlineOf(outline, 'short-drama'), 'overwrite')
  await store.importModuleData('outline', outlineOf('第2集 诀别\n改过的剧情', 'short-drama'), 'overwrite')

  expect(store.outlineVolumes.map(({ title }) => title)).toEqual(['第一组 上', '第二组 下'])
  expect(store.outlineItems.map(({ summary }) => summary)).toEqual(['剧情一', '改过的剧情', '剧情三'])
  const bound = store.outlineItems.map(({ id, volumeId }) => ({ outlineItemId: id, volumeId }))
  expect(store.chapters).toMatchObject([
    { ...bound[0], id: 'c1', title: '第1集：重逢', content: '<p>甲</p>' },
    { ...bound[1], title: '第2集：离港', content: '<p>乙</p>' },
    { ...bound[2], title: '第3集：归来', content: '' },
  ])

  await store.importModuleData('outline', outlineOf(outline, 'short-drama'), 'copy')
  expect(store.chapters.slice(0, 3)).toMatchObject(bound)
  expect([store.outlineVolumes.length, store.outlineItems.length, store.chapters.length]).toEqual([4, 6, 6])
})

test('a number that the importer made up replaces no episode, and does not hinder the real one', async () => {
  const chapters = [aChapter({ title: '第1集：重逢', content: '<p>原稿</p>' })]
  const { store } = await startStore(aPayload({ chapters }, { projects: [aProject({ projectKind: 'short-drama' })] }))
  const overwrite = (text: string) => store.importModuleData('chapters', chaptersOf(text, 'short-drama'), 'overwrite')
  const firstEpisode = async () => (await store.readChapterWithBody('c1'))?.content

  for (const text of ['《逆袭》修订稿\n第11集\n甲', '没有标题', '楔子\n乙\n第12集\n丙']) await overwrite(text)
  expect(await firstEpisode()).toBe('<p>原稿</p>')
  await overwrite('《逆袭》二稿\n第1集 ： 再见\n改稿')
  expect(await firstEpisode()).toBe('<p>改稿</p>')
})

test('a prologue stands before the first chapter, though the outline has brought that one already', async () => {
  const { store } = await startStore(aPayload({ chapters: [aChapter({ title: '第1章：新章节', content: '' })] }))
  await store.importModuleData(
    'outline',
    outlineOf('第1章 夜航\n她上了船。\n第2章 雾港\n雾很大。', 'novel'),
    'overwrite',
  )
  await store.importModuleData('chapters', chaptersOf('楔子\n甲\n第1章 夜航\n乙\n第2章 雾港\n丙', 'novel'), 'overwrite')
  const { itemOf } = bookOf(store)
  expect(store.chapters.map((chapter) => [chapter.title, itemOf(chapter)?.title])).toEqual([
    ['楔子', undefined],
    ['第1章：夜航', '第1章：夜航'],
    ['第2章：雾港', '第2章：雾港'],
  ])
})

test('a plan for the rest of a half-written novel goes on in the volume where the text ends', async () => {
  const { store } = await startStore(aPayload({ chapters: [] }))
  const written = '第一卷 渡口\n第1章\n甲\n第2章\n乙\n第二卷 雾港\n第3章\n丙\n第4章\n丁'
  await store.importModuleData('chapters', chaptersOf(written, 'novel'), 'overwrite')
  await store.importModuleData('outline', outlineOf('第5章 旧伞\n第6章 灯塔', 'novel'), 'overwrite')
  store.createChapterFromOutlineItem(store.outlineItems[1]!)
  expect(store.chapters.map(({ title }) => title)).toEqual(['第1章', '第2章', '第3章', '第4章', '第6章：灯塔'])
  // The whole plan finds its chapters in all volumes.
  const whole = '第1章 夜航\n第2章 来信\n第3章 葬礼\n第4章 遗嘱\n第5章 旧伞\n第6章 灯塔'
  await store.importModuleData('outline', outlineOf(whole, 'novel'), 'overwrite')
  const told = store.chapters.map((chapter) => bookOf(store).itemOf(chapter))
  expect(told.map((item) => item?.title.slice(4))).toEqual(['夜航', '来信', '葬礼', '遗嘱', '灯塔'])
  expect(told.map((item) => item?.volumeId)).toEqual(store.chapters.map(({ volumeId }) => volumeId))
})

test.each([
  ['第二卷\n第5章 旧伞\n第三卷 归海\n第6章 灯塔', ['第5章：旧伞'], ['第6章：灯塔']],
  ['第5章 旧伞\n第三卷 归海\n第6章 灯塔', ['第5章：旧伞'], ['第6章：灯塔']],
  ['第三卷 归海\n第5章 旧伞\n第6章 灯塔', [], ['第5章：旧伞', '第6章：灯塔']],
])('a plan for the rest of a novel stands in the volumes that it names: %j', async (rest, second, third) => {
  const { store } = await startStore(aPayload({ chapters: [] }))
  const written = '第一卷 渡口\n第1章\n甲\n第2章\n乙\n第二卷 雾港\n第3章\n丙\n第4章\n丁'
  await store.importModuleData('chapters', chaptersOf(written, 'novel'), 'overwrite')
  await store.importModuleData('outline', outlineOf(rest, 'novel'), 'overwrite')
  const plan = store.outlineVolumes.map(({ id, title }) => [
    title,
    ...store.outlineItems.filter(({ volumeId }) => volumeId === id).map((item) => item.title),
  ])
  expect(plan).toEqual([['第一卷 渡口'], ['第二卷 雾港', ...second], ['第三卷 归海', ...third]])
})

test.each([
  ['第3章\n丙', '第二卷 雾港'],
  ['第二卷\n第3章\n丙', '第二卷'],
])('the next chapters of a manuscript tell the plan for its rest: %j', async (next, title) => {
  const { store } = await startStore(aPayload({ chapters: [] }))
  await store.importModuleData('chapters', chaptersOf('第1章\n甲\n第2章\n乙', 'novel'), 'overwrite')
  await store.importModuleData('outline', outlineOf('第二卷 雾港\n第3章 旧伞\n第4章 灯塔', 'novel'), 'overwrite')
  await store.importModuleData('chapters', chaptersOf(next, 'novel'), 'copy')
  const chapter = store.chapters.at(-1)!
  const volume = store.outlineVolumes.find(({ id }) => id === chapter.volumeId)
  expect([bookOf(store).itemOf(chapter)?.title, volume?.title]).toEqual(['第3章：旧伞', title])
})

test('a plan for one volume that begins within a text without volumes tells what is written of it', async () => {
  const { store } = await startStore(aPayload({ chapters: [] }))
  await store.importModuleData('chapters', chaptersOf('第1章\n甲\n第2章\n乙\n第3章\n丙', 'novel'), 'overwrite')
  await store.importModuleData('outline', outlineOf('第二卷\n第3章 葬礼\n第4章 遗嘱', 'novel'), 'overwrite')
  const told = store.chapters.map((chapter) => bookOf(store).itemOf(chapter)?.title)
  expect(told).toEqual([undefined, undefined, '第3章：葬礼'])
})

test('a plot that a revised outline has moved to the next volume takes no new one back with it', async () => {
  const { store } = await startStore(aPayload())
  const overwrite = (text: string) => store.importModuleData('outline', outlineOf(text, 'novel'), 'overwrite')
  await overwrite('第一卷 渡口\n第1章 夜航\n第2章 来信\n第二卷 雾港\n第3章 旧伞\n第4章 灯塔')
  const revised = '第一卷 渡口\n第1章 夜航\n第二卷 雾港\n第2章 来信\n第3章 红伞\n第4章 灯塔'
  await overwrite(revised)
  const inSecond = store.outlineItems.filter(({ volumeId }) => volumeId === store.outlineVolumes[1]!.id)
  expect(inSecond.map(({ title }) => title)).toEqual(['第2章：来信', '第3章：红伞', '第3章：旧伞', '第4章：灯塔'])
})

test('a plot that a revised outline only calls by another name is not planned twice', async () => {
  const { store } = await startStore(aPayload())
  const overwrite = (text: string) => store.importModuleData('outline', outlineOf(text, 'novel'), 'overwrite')
  await overwrite('第1章 夜航\n她上了船。\n第2章 嫡母上门\n嫡母来收铺子。')
  await overwrite('第1章 夜航\n她上了船。\n第2章 来客\n来了个老妇。\n第3章 柳氏上门\n嫡母来收铺子。')
  expect(store.outlineItems.map(({ title }) => title)).toEqual(['第1章：夜航', '第2章：来客', '第3章：柳氏上门'])
})

test.each([
  ['第1章 夜航\n第2章 来信', '第3章 旧伞'],
  ['第1章 夜航\n第2章 葬礼\n第3章 来信', '第4章 旧伞'],
])('a volume that a revised outline has parted becomes two, with the chapters of each: %s', async (first, second) => {
  const { store } = await startStore(aPayload({ chapters: [] }))
  const overwrite = (text: string) => store.importModuleData('outline', outlineOf(text, 'novel'), 'overwrite')
  await overwrite('第一卷 渡口\n第1章 夜航\n第2章 来信\n第3章 旧伞')
  const chapterId = store.createChapterFromOutlineItem(store.outlineItems[2]!)
  store.updateChapter(chapterId, { content: '<p>伞还在。</p>' })
  for (const added of ['', '\n第9章 灯塔']) {
    await overwrite(`第一卷 渡口\n${first}\n第二卷 雾港\n${second}${added}`)
    const plan = store.outlineVolumes.map(({ id, title }) => [
      title,
      ...store.outlineItems.filter(({ volumeId }) => volumeId === id).map((item) => item.title.replace('：', ' ')),
    ])
    expect(plan.map((lines) => lines.join('\n'))).toEqual([`第一卷 渡口\n${first}`, `第二卷 雾港\n${second}${added}`])
    expect(store.chapters.find(({ id }) => id === chapterId)?.volumeId).toBe(store.outlineVolumes[1]!.id)
  }
})

test('where volumes count anew, a plot that a revised outline has moved takes its chapter to the other volume', async () => {
  const { store } = await startStore(aPayload({ chapters: [] }))
  const overwrite = (text: string) => store.importModuleData('outline', outlineOf(text, 'novel'), 'overwrite')
  await overwrite('第一卷 渡口\n第1章 夜航\n第2章 来信\n旧信。\n第二卷 雾港\n第1章 旧伞\n第2章 灯塔')
  const letter = store.outlineItems[1]!
  const chapterId = store.createChapterFromOutlineItem(letter)
  store.updateChapter(chapterId, { content: '<p>信到了。</p>' })
  // The third volume has a chapter of the same name.
  const revised =
    '第一卷：渡口\n第1章 夜航\n第2卷 雾港\n第1章 来信\n新信。\n第2章 旧伞\n第3章 灯塔\n第三卷 归海\n第1章 夜航'
  for (const _time of ['once', 'again']) {
    await overwrite(revised)
    const titles = store.outlineVolumes.map(({ id }) =>
      store.outlineItems.filter((item) => item.volumeId === id).map((item) => item.title),
    )
    expect(titles).toEqual([['第1章：夜航'], ['第1章：来信', '第2章：旧伞', '第3章：灯塔'], ['第1章：夜航']])
    expect(store.outlineItems[1]).toMatchObject({ id: letter.id, summary: '新信。' })
    const written = store.chapters.find(({ id }) => id === chapterId)
    expect(written?.volumeId).toBe(store.outlineVolumes[1]!.id)
  }
})

test('both halves of a split chapter follow the plot of a revised outline, and so does the number of a planned one', async () => {
  const { store } = await startStore(aPayload({ chapters: [] }))
  const overwrite = (text: string) => store.importModuleData('outline', outlineOf(text, 'novel'), 'overwrite')
  await overwrite('第1章 夜航\n她上了船。\n第2章 来信\n信是旧的。')
  const [voyage, letter] = store.outlineItems.map(store.createChapterFromOutlineItem)
  const { outlineItemId } = store.chapters[0]!
  const half = store.createChapter()
  store.updateChapter(half, { title: '第1章：夜航（下）', outlineItemId })
  for (const id of [voyage!, half]) store.updateChapter(id, { content: '<p>船离了岸。</p>' })
  await overwrite('第1章 夜航\n她错过了船。\n第2章 旧伞\n第3章 来信\n信是假的。')
  const told = [voyage, half, letter].map((id) => store.chapters.find((chapter) => chapter.id === id)!)
  expect(told.map(bookOf(store).plotOf)).toEqual(['她错过了船。', '她错过了船。', '信是假的。'])
  expect(told.at(-1)?.title).toBe('第3章：来信')
})

test('a volume that a revised outline has set between others stands there', async () => {
  const { store } = await startStore(aPayload({ chapters: [] }))
  const overwrite = (text: string) => store.importModuleData('outline', outlineOf(text, 'novel'), 'overwrite')
  await overwrite('第一卷 渡口\n第1章 夜航\n第二卷 雾港\n第2章 旧伞')
  await overwrite('第一卷 渡口\n第1章 夜航\n第二卷 新城\n第2章 灯塔\n第三卷 雾港\n第3章 旧伞')
  expect(store.outlineItems.map(({ title }) => title)).toEqual(['第1章：夜航', '第2章：灯塔', '第3章：旧伞'])
  expect(store.outlineVolumes.map(({ title }) => title)).toEqual(['第一卷 渡口', '第二卷 新城', '第二卷 雾港'])
})

test('an outline of bare titles leaves the summary and conflict that the author wrote', async () => {
  const { store } = await startStore(aPayload({}, { projects: [aProject({ projectKind: 'short-drama' })] }))
  const overwrite = (text: string) => store.importModuleData('outline', outlineOf(text, 'short-drama'), 'overwrite')
  await overwrite('第1集 相见\n剧情\n第2集 告别\n旧剧情')
  store.updateOutlineItem(store.outlineItems[0]!.id, { conflict: '师徒反目' })
  await overwrite('第1集 重逢\n第2集\n新剧情')
  await overwrite('没有标题')
  expect(store.outlineItems.slice(0, 2)).toMatchObject([
    { title: '第1集：重逢', summary: '剧情', conflict: '师徒反目' },
    { title: '第2集：告别', summary: '新剧情', conflict: '新剧情' },
  ])
})

test.each(['outline', 'chapters'] as const)(
  'a revision of a short drama that inserts an episode: %s',
  async (first) => {
    const { store } = await startStore(aPayload({}, { projects: [aProject({ projectKind: 'short-drama' })] }))
    const fileOf = (names: string[], tell: (name: string) => string) =>
      names.map((name, at) => `第${at + 1}集：${name}\n${tell(name)}`).join('\n')
    const importers = {
      outline: (names: string[]) =>
        store.importModuleData(
          'outline',
          outlineOf(
            fileOf(names, (name) => `${name}的剧情。`),
            'short-drama',
          ),
          'overwrite',
        ),
      chapters: (names: string[]) =>
        store.importModuleData(
          'chapters',
          chaptersOf(
            fileOf(names, (name) => `${name}的正文。`),
            'short-drama',
          ),
          'overwrite',
        ),
    }
    const names = ['雨夜', '账本', '对质', '假死', '真相']
    await importers.outline(names)
    await importers.chapters(names)
    for (const { id, title } of store.outlineItems) store.updateOutlineItem(id, { conflict: `${title.slice(4)}的冲突` })
    const before = new Map(store.chapters.map(({ id, title }) => [id, title.slice(4)]))

    // 对质 has another name, and 假死 is left out.
    const revised = ['雨夜', '管家', '账本', '当面对质', '真相']
    for (const module of first === 'outline'
      ? (['outline', 'chapters'] as const)
      : (['chapters', 'outline'] as const)) {
      const ids = await importers[module](revised)
      const units = module === 'outline' ? store.outlineItems : store.chapters
      expect(describeDropped(units, ids, { counter: '集' })).toContain('文件里没有“第4集：假死”，')
    }
    const titles = ['第1集：雨夜', '第2集：管家', '第3集：账本', '第4集：当面对质', '第4集：假死', '第5集：真相']
    expect(store.outlineItems.map(({ title }) => title)).toEqual(titles)
    expect(store.outlineItems.map(({ conflict }) => conflict.slice(0, 2)).join()).toBe('雨夜,管家,账本,对质,假死,真相')
    expect(store.chapters.map(({ title }) => title)).toEqual(titles)
    expect(store.chapters.map(({ id }) => before.get(id) ?? '新').join()).toBe('雨夜,新,账本,对质,假死,真相')
    for (const { id, title } of store.chapters)
      expect((await store.readChapterWithBody(id))?.content).toBe(`<p>${title.slice(4)}的正文。</p>`)
  },
)

test('what an outline says above its first group is told in all of them, and leaves what the author has written', async () => {
  const { store } = await startStore(aPayload({}, { projects: [aProject({ projectKind: 'short-drama' })] }))
  const people = '苏念：真千金。\n顾霆：前夫。'
  const plan = '第一阶段 退婚\n第1集 离婚\n她签字。\n第二阶段 掉马\n第2集 酒会\n她上台。'
  const overwrite = (above: string, below = '') =>
    store.importModuleData('outline', outlineOf(`${above}\n${plan}${below}`, 'short-drama'), 'overwrite')
  const told = () =>
    resolveWorkflowDocumentsInForce(store.outlineVolumes, store.outlineVolumes.at(-1)!.id).map(({ content }) => content)
  await overwrite(people)
  expect(told()).toEqual([people])
  const summaries = store.outlineVolumes.map(({ summary }) => summary)
  await overwrite(people, '\n第3集 和解\n他道歉。')
  expect([told(), store.outlineVolumes.map(({ summary }) => summary)]).toEqual([[people], summaries])
  await store.importModuleData('outline', outlineOf(`林晚：记者。\n沈砚：看守。\n${plan}`, 'short-drama'), 'copy')
  expect([told(), store.outlineVolumes[2]?.summary]).toEqual([[people], expect.stringContaining('林晚：记者。')])
})

// A manuscript that came first has named the volume.
test.each(['故事开端', '第一卷 渡口'])('an outline tells of %s below the premise of a new work', async (title) => {
  const outlineVolumes = [aVolume({ title, summary: '她回乡查案。' })]
  const { store } = await startStore(aPayload({ outlineVolumes, chapters: [] }))
  const summaries = () => store.outlineVolumes.map(({ summary }) => summary)
  for (const _ of [1, 2]) {
    await store.importModuleData('outline', outlineOf('第一卷 渡口\n她上船。\n第1章 来信\n甲', 'novel'), 'overwrite')
    expect(summaries()).toEqual(['她回乡查案。\n她上船。'])
  }
})

test('an episode that was written without a plan stands as the imported one has it', async () => {
  const planned = ['归航', '账本'].map((name, at) => anOutlineItem({ id: name, title: `第${at * 3 + 1}集：${name}` }))
  const chapters = [
    aChapter({ id: 'a', title: '第1集：归航', outlineItemId: '归航', content: '' }),
    aChapter({ id: 'b', title: '第3集：夜渡', content: '<p>她上了船。</p>' }),
    aChapter({ id: 'c', title: '第4集：账本', outlineItemId: '账本', content: '' }),
  ]
  const projects = [aProject({ projectKind: 'short-drama' })]
  const { store } = await startStore(aPayload({ outlineItems: planned, chapters }, { projects }))
  const plan = '第1集 归航\n她回乡。\n第2集 账本\n账本缺页。\n第3集 旧伞\n伞在船上。'
  await store.importModuleData('outline', outlineOf(plan, 'short-drama'), 'overwrite')
  expect(store.chapters.map(({ id }) => id)).toEqual(['a', 'c', 'b'])
})

test.each([
  ['written', '<p>她上了船。</p>', ['第1集：归航', '第3集：旧伞', '第2集：账本', '第3集：夜渡']],
  ['empty', '', ['第1集：归航', '第3集：旧伞', '第2集：账本']],
])('beside a %s episode without a plan, an outline with other numbers comes in twice', async (_, content, expected) => {
  const planned = ['归航', '账本'].map((name, at) => anOutlineItem({ id: name, title: `第${at + 2}集：${name}` }))
  const told = planned.map(({ id }, at) =>
    aChapter({ id: `c${at}`, title: `第${at + 1}集：${id}`, outlineItemId: id, content: '<p>她上了船。</p>' }),
  )
  const chapters = [...told, aChapter({ title: '第3集：夜渡', content })]
  const projects = [aProject({ projectKind: 'short-drama' })]
  const { store } = await startStore(aPayload({ outlineItems: planned, chapters }, { projects }))
  const plan = '第2集 归航\n她回乡。\n第3集 旧伞\n伞在船上。\n第4集 账本\n账本缺页。'
  for (const _time of ['once', 'again']) {
    await store.importModuleData('outline', outlineOf(plan, 'short-drama'), 'overwrite')
    expect(store.chapters.map(({ title }) => title)).toEqual(expected)
  }
})

test('a revised plan of a novel keeps its items when one was inserted and the others were numbered anew', async () => {
  const chapters = [aChapter({ title: '第3章：账本', content: '<p>账本缺页。</p>' })]
  const { store } = await startStore(aPayload({ chapters }))
  const planOf = (names: string[], first = 1) =>
    names.map((name, at) => `第${at + first}章 ${name}\n剧情：${name}`).join('\n')
  const overwrite = (text: string) => store.importModuleData('outline', outlineOf(text, 'novel'), 'overwrite')
  await overwrite(planOf(['夜航', '雾港', '账本', '归来', '对质']))
  const ids = new Map(store.outlineItems.map(({ id, summary }) => [summary, id]))
  const titles = () => store.outlineItems.map(({ title }) => title)
  store.appendWorkflowDocumentEntry('v1', 'task_plan', '分卷补全：雾起', '- 节点1：第3章：账本')

  await overwrite(planOf(['夜航', '管家', '雾港', '账本', '归来', '对质']))
  expect(store.outlineVolumes[0]?.workflowDocuments[0]?.content).toContain('- 节点1：第4章：账本')
  expect(titles()).toEqual(['第1章：夜航', '第2章：管家', '第3章：雾港', '第4章：账本', '第5章：归来', '第6章：对质'])
  expect(
    [...ids].every(([summary, id]) => store.outlineItems.find((item) => item.id === id)?.summary === summary),
  ).toBe(true)
  expect(store.chapters[0]?.outlineItemId).toBe(ids.get('剧情：账本'))

  store.updateOutlineVolume(store.outlineVolumes[0]!.id, { title: '雾起' })
  await overwrite(planOf(['楼船', '夜航', '管家', '雾港', '账本', '归来', '对质']))
  expect([titles()[0], titles().length, store.outlineVolumes.length]).toEqual(['第1章：楼船', 7, 1])

  await overwrite(planOf(['楼船', '雾港', '夜航', '管家', '账本', '归来', '对质']))
  expect(titles().slice(0, 4)).toEqual(['第1章：楼船', '第2章：雾港', '第3章：夜航', '第4章：管家'])

  const left = await overwrite(planOf(['雾港', '管家', '账本', '归来'], 2))
  expect(describeDropped(store.outlineItems, left, { counter: '章' })).toContain('文件里没有“第3章：夜航”，')
  const changed = await overwrite(planOf(['楼船', '雾港', '夜航', '管家', '账本', '归来', '旧伞']))
  expect(describeDropped(store.outlineItems, changed, { counter: '章' })).toContain('文件里没有“第7章：对质”，')
  store.deleteOutlineItem(changed.at(-1)!)

  store.updateOutlineItem(store.outlineItems[0]!.id, { title: '第1章：楼船：她登船，灯灭了。' })
  await overwrite('第1章 楼船：她登船，灯灭了。')
  expect([titles()[0], titles().length]).toEqual(['第1章：楼船', 7])
})

test.each(['named', 'bare', 'bound'] as const)(
  'a revised manuscript of 60 chapters comes back into its book (%s)',
  async (form) => {
    const titleOf = (number: number, name: string) => (form === 'bare' ? `第${number}章` : `第${number}章：${name}`)
    const textOf = (name: string) => `${name}那天他在渡口等了一夜。\n天亮时船来了，没有人说起${name}。\n他走了。`
    const names = Array.from({ length: 60 }, (_, at) => `夜${formatChineseNumber(at + 1)}`)
    const item = (name: string, at: number) => anOutlineItem({ id: name, title: titleOf(at + 1, name), summary: name })
    const chapter = (name: string, at: number) => {
      const text = serializePlainTextToHtml(textOf(name))
      const outlineItemId = form === 'bound' ? name : ''
      return aChapter({ id: name, title: titleOf(at + 1, name), summary: name, content: text, outlineItemId })
    }
    const { store } = await startStore(aPayload({ chapters: names.map(chapter), outlineItems: names.map(item) }))
    const revised = names.toSpliced(29, 1).toSpliced(10, 0, '新章')
    const file = revised.map((name, at) => {
      const text = ['夜五', '夜二十', '夜五十'].includes(name) ? `${textOf(name)}\n他又回来了。` : textOf(name)
      return `${titleOf(at + 1, name === '夜四十' ? '潮落' : name)}\n${text}`
    })
    await store.importModuleData('chapters', chaptersOf(file.join('\n\n'), 'novel'), 'overwrite')

    const inBook = names.toSpliced(10, 0, '新章')
    expect(store.chapters.map(({ id, content }) => content.slice(3).split('那天')[0] || id)).toEqual(inBook)
    expect(store.chapters.filter(({ content }) => content.includes('又回来')).map(({ id }) => id)).toHaveLength(3)
    expect(store.chapters.find(({ id }) => id === '夜四十')?.title).toBe(titleOf(40, '潮落'))
    const plots = store.chapters.map(bookOf(store).plotOf)
    expect(plots.filter((_, at) => at !== 10)).toEqual(names)
    expect(store.currentWorkspace.chapterVersions).toHaveLength(3)
  },
)

test('no two nodes get one number from a renumbered manuscript, where only one had that of its chapter', async () => {
  const texts = ['渡口', '账本', '旧伞'].map((name) => `${name}那天他等了一夜。\n天亮时没有人说起${name}。\n他走了。`)
  const chapters = ['第5章：渡口', '第6章：账本', '第8章'].map((title, at) =>
    aChapter({ id: `c${at}`, title, outlineItemId: `i${at}`, content: serializePlainTextToHtml(texts[at]!) }),
  )
  const outlineItems = ['第6章', '第7章', '第8章'].map((title, at) => anOutlineItem({ id: `i${at}`, title }))
  const { store } = await startStore(aPayload({ chapters, outlineItems }))
  const file = ['第5章：渡口', '第6章：账本', '第7章'].map((title, at) => `${title}\n${texts[at]}`).join('\n\n')
  await store.importModuleData('chapters', chaptersOf(file, 'novel'), 'overwrite')
  expect(store.chapters[2]).toMatchObject({ title: '第7章', outlineItemId: 'i2' })
  expect(store.outlineItems.map(({ title }) => title)).toEqual(['第6章', '第7章', '第8章'])
})

test('a chapter that a revised novel sets before the first one of a volume belongs to that volume', async () => {
  const { store } = await startStore(aPayload({ chapters: [] }))
  const overwrite = (lines: readonly string[]) =>
    store.importModuleData('chapters', chaptersOf(`第一卷 起航\n${lines.join('\n')}`, 'novel'), 'overwrite')
  await overwrite(['第1章 夜航\n她上了船。', '第二卷 落潮', '第2章 归来\n天亮了。'])
  await overwrite(['第1章 夜航\n她上了船。', '第二卷 落潮', '第2章 空船\n没有人。', '第3章 归来\n天亮了。'])
  const volumes = new Map(store.outlineVolumes.map(({ id, title }) => [id, title]))
  expect(store.chapters.map(({ volumeId }) => volumes.get(volumeId))).toEqual([
    '第一卷 起航',
    '第二卷 落潮',
    '第二卷 落潮',
  ])
})

test('what a file sets between others that lie in one volume stays there, though its counterpart lies in the next', async () => {
  const titles = ['第1章：夜航', '第2章：空船', '第3章：归来']
  const texts = ['她上了船。', '没有人。', '天亮了。']
  const file = titles.map((title, at) => `${title}\n${texts[at]}`).join('\n')
  const outlineVolumes = ['v1', 'v2'].map((id) => aVolume({ id }))
  const itemsIn = (...volumeIds: string[]) =>
    titles.map((title, at) => anOutlineItem({ id: title, title, volumeId: volumeIds[at]! }))
  const chaptersIn = (...volumeIds: string[]) =>
    itemsIn(...volumeIds).map(({ id, title, volumeId }, at) =>
      aChapter({ id: `c${at}`, title, outlineItemId: id, volumeId, content: `<p>${texts[at]}</p>` }),
    )
  const [one, two] = [
    ['v1', 'v1', 'v1'],
    ['v1', 'v2', 'v2'],
  ] as const

  const chapters = chaptersIn(...one).toSpliced(1, 1)
  const text = await startStore(aPayload({ outlineVolumes, chapters, outlineItems: itemsIn(...two) }))
  await text.store.importModuleData('chapters', chaptersOf(file, 'novel'), 'overwrite')
  expect(text.store.chapters.map(({ title }) => title)).toEqual(titles)

  const outlineItems = itemsIn(...one).toSpliced(1, 1)
  const plan = await startStore(aPayload({ outlineVolumes, chapters: chaptersIn(...two), outlineItems }))
  await plan.store.importModuleData('outline', outlineOf(file, 'novel'), 'overwrite')
  expect(plan.store.outlineItems.map(({ title }) => title)).toEqual(titles)
})

test('chapters that come into an empty volume stand before those of the next one', async () => {
  const outlineVolumes = ['第一卷', '第二卷', '第三卷'].map((title) => aVolume({ id: title, title }))
  const chapterOf = (volumeId: string) => aChapter({ id: volumeId, volumeId, title: `${volumeId}的开头` })
  const { store } = await startStore(aPayload({ outlineVolumes, chapters: [chapterOf('第一卷'), chapterOf('第三卷')] }))
  await store.importModuleData('chapterRecords', { outlineVolumes, chapters: [chapterOf('第二卷')] }, 'overwrite')
  expect(store.chapters.map(({ volumeId }) => volumeId)).toEqual(['第一卷', '第二卷', '第三卷'])
})

test('an overwriting import knows the versions that only the host has', async () => {
  const blank = aChapter({ id: 'c2', title: '第2章：新章节', content: '' })
  const chapterVersions = ['c1', 'c2'].map((chapterId) => aVersion({ id: `of-${chapterId}`, chapterId }))
  const { store, host } = await startStore(
    aPayload({ chapters: [aChapter({ content: '<p>旧</p>' }), blank], chapterVersions }),
  )
  const versionIds = async () => {
    await store.persistWorkspace()
    return host.storage.payload.workspaces.p1!.chapterVersions.map(({ id }) => id)
  }
  await store.importModuleData('chapters', chaptersOf('第1章 开篇\n新', 'novel'), 'overwrite')
  expect(store.chapters.map(({ id }) => id)).toEqual(['c1', 'c2'])
  const [lost, ...others] = await versionIds()
  expect(others).toEqual(['of-c1', 'of-c2'])

  // The same book under other ids.
  const { chapters } = host.storage.payload.workspaces.p1!
  const copies = chapterVersions.map((version) => ({ ...version, id: `copy-${version.id}` }))
  await store.importModuleData('chapterRecords', { chapters, chapterVersions: copies }, 'overwrite')
  expect(await versionIds()).toEqual([lost, ...others])
})
