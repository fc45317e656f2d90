import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { bookOf } from '@shared/chapters/book'
import { chapterKey } from '@shared/chapters/chapter-key'
import { buildStarterChapter } from '@shared/chapters/normalize'
import { sourceFieldsOf, sourceMarkOf } from '@shared/chapters/source-mark'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { buildAssetExtractionRecord } from '@shared/extraction/state'
import { withStateAfter } from '@shared/outline/told-documents'
import { createDefaultWorkflowDocuments } from '@shared/outline/workflow-documents'
import { newPropItem } from '@shared/props/editing'
import { checkedSourceOf } from '@shared/storyboard/check-text'
import { normalizeStoryboardOptions } from '@shared/storyboard/options'
import { latestSplitDocument } from '@shared/storyboard/source-context'
import { createFinalStaticReport } from '@shared/storyboard/static-report'
import {
  aChapter,
  anOutlineItem,
  aParallelDocument,
  aPayload,
  aProject,
  aVersion,
  aVolume,
} from '@shared/testing/builders'
import { sampleChapterBody } from '@shared/testing/large-workspace'
import { digestOf } from '@shared/text/digest'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { conflictCopyTitle } from '@shared/text/title-marks'
import { describe, expect, it, vi } from 'vitest'
import { isReactive } from 'vue'
import type { AppStore } from '..'
import { delayNextAnswer, pass, settle, useFakeClock } from '../testing'

useFakeClock()

const ids = (store: AppStore) => store.chapters.map(({ id }) => id)
const warmIds = (store: AppStore) => store.chapters.filter(({ content }) => content).map(({ id }) => id)

describe('bodies', () => {
  it('stay as they are stored when ten of sixty are opened and one title changes', async () => {
    const library = libraryOf(60)
    library.workspaces.p1!.chapters[59]!.content = '字'.repeat(12_118)
    const texts = () => host.storage.payload.workspaces.p1?.chapters.map((c) => [c.content, c.humanizedContent])
    const { store, host } = await startStore(library)
    const before = texts()
    expect(store.currentProject?.wordCount).toBe('12,345 字')

    for (const id of ids(store).slice(10, 20)) {
      store.selectChapter(id)
      await pass(0)
    }
    store.updateChapter('p1-c40', { title: '改名' })
    expect(await store.persistWorkspace()).toMatchObject({ success: true })

    expect(texts()).toEqual(before)
    expect(host.chapter('p1', 'p1-c40')?.title).toBe('改名')
    expect(warmIds(store)).toEqual(ids(store).slice(15, 20))
    expect([store.currentProject?.wordCount, store.getChapterWordCount('p1-c11')]).toEqual(['12,345 字', 4])
    expect(store.getChapterBodyLoadState('p1-c40')).toBe('unloaded')
    expect(isReactive(store.selectedChapter)).toBe(false)
  })

  it('are answered whole while unsaved ones and the open one fill the memory', async () => {
    const { store } = await startStore(libraryOf(9))
    for (const id of ids(store).slice(1, 6)) store.updateChapter(id, { content: '<p>未存</p>' })
    const copies = await store.ensureChapterBodiesLoaded([' p1-c7 ', 'p1-c7', '', 'gone', 'p1-c8'])
    expect(copies.map(({ content }) => content)).toEqual(['<p>正文7</p>', '<p>正文8</p>'])
    expect(warmIds(store)).toEqual([...ids(store).slice(0, 6), 'p1-c8'])
  })

  it('are read once each by readers that run side by side', async () => {
    const { store, host } = await startStore(libraryOf(12))
    const copies = await Promise.all(ids(store).map((id) => store.readChapterWithBody(id)))
    expect(copies.map((copy) => copy?.content)).toEqual(ids(store).map((_, index) => `<p>正文${index + 1}</p>`))
    expect(host.api.readChapterFromDb).toHaveBeenCalledTimes(12)
  })

  it('that came by import leave memory only once a save has stored them', async () => {
    const { store, host } = await startStore()
    const projectId = store.importProjectData(libraryOf(9).workspaces.p1)
    await store.ensureChapterBodiesLoaded(ids(store))
    expect(warmIds(store)).toHaveLength(9)

    await settle()
    expect(warmIds(store)).toHaveLength(5)
    expect(host.storage.payload.workspaces[projectId]?.chapters.every(({ content }) => content)).toBe(true)
    expect(store.currentProject?.wordCount).toBe('27 字')
  })

  it('tell a failed read and are read again when asked', async () => {
    const { store, host } = await startStore()
    host.api.readChapterFromDb.mockRejectedValueOnce(new Error('连接中断'))
    await expect(store.ensureChapterBodiesLoaded(['p1-c2'])).rejects.toThrow('“第2章”正文读取失败')
    expect(store.getChapterBodyLoadState('p1-c2')).toBe('error')
    await store.ensureChapterBodyLoaded('p1-c2')
    expect(store.getChapterBodyLoadState('p1-c2')).toBe('loaded')
  })

  const retitle = (store: AppStore) => store.updateChapter('p1-c2', { title: '新' })
  const retitleBySnapshot = (store: AppStore) => {
    store.updateChapter('p1-c2', { title: '新' }, { persistMutation: false })
    store.schedulePersist('fast')
  }
  const retitleElsewhere = (_: AppStore, { host, bridge }: Awaited<ReturnType<typeof startStore>>) => {
    const payload = host.coldPayload()
    payload.workspaces.p1!.chapters[1]!.title = '新'
    bridge.emit('onWorkspaceSync', payload)
  }
  const type = (store: AppStore) => store.updateChapterContent('<p>新</p>', 'p1-c2')
  const retitled = { title: '新', content: '<p>正文2</p>' }

  it.each([
    { name: 'a queued title', before: retitle, expected: retitled },
    { name: 'a title that waits for a snapshot', before: retitleBySnapshot, expected: retitled },
    { name: 'a title from another window that is not stored yet', before: retitleElsewhere, expected: retitled },
    { name: 'a title changed meanwhile', during: retitle, expected: retitled },
    { name: 'text typed meanwhile', during: type, expected: { content: '<p>新</p>' } },
  ])('are read without undoing $name', async ({ before, during, expected }) => {
    const page = await startStore()
    const { store, host } = page
    before?.(store, page)
    const answer = delayNextAnswer(host.api.readChapterFromDb)
    const loading = store.ensureChapterBodyLoaded('p1-c2')
    during?.(store)
    await settle()
    answer()
    await loading
    expect(store.chapters[1]).toMatchObject(expected)
    expect(store.getChapterBodyLoadState('p1-c2')).toBe('loaded')
  })

  it('are reloaded from storage, but never over text that is not saved', async () => {
    const { store, host } = await startStore()
    host.chapter('p1', 'p1-c1')!.content = '<p>助手所改</p>'
    const answer = delayNextAnswer(host.api.readChapterFromDb)
    const reloading = store.reloadChapterFromDb('p1-c1')
    await settle()
    expect(store.serializeWorkspaceState().__coldChapterIds).toContain(chapterKey('p1', 'p1-c1'))
    answer()
    await reloading
    expect(store.selectedChapter?.content).toBe('<p>助手所改</p>')

    host.api.mutateWorkspaceBatch.mockResolvedValue({ success: false })
    store.updateChapterContent('<p>未存</p>')
    await store.reloadChapterFromDb('p1-c1')
    expect(store.selectedChapter?.content).toBe('<p>未存</p>')
  })
})

describe('editing', () => {
  it('queues nothing for blank or unchanged fields', async () => {
    const { store } = await startStore()
    store.updateChapter('p1-c2', { ...store.chapters[1], title: '  ', summary: '' })
    expect(store.isPersistencePending).toBe(false)
  })

  it('saves a move to another volume, and keeps the book in the order of its volumes', async () => {
    const { store, host } = await startStore()
    const [middle, last] = [store.createOutlineVolume(), store.createOutlineVolume()]
    const first = store.chapters[0]?.volumeId
    await settle()
    store.updateChapter('p1-c1', { volumeId: last })
    store.updateChapter('p1-c2', { volumeId: last })
    store.createChapter(middle)
    store.updateChapter('p1-c2', { volumeId: first })
    await settle()
    expect(host.chapter('p1', 'p1-c2')).toMatchObject({ volumeId: first, content: '<p>正文2</p>' })
    expect(store.chapters.map(({ volumeId }) => volumeId)).toEqual([first, first, middle, last])
  })

  it('puts chapters that move to another volume or are written from the outline in the order of their numbers', async () => {
    const { store } = await startStore()
    const last = store.createOutlineVolume()
    for (const id of ['p1-c1', 'p1-c3', 'p1-c2']) store.updateChapter(id, { volumeId: last })
    expect(ids(store)).toEqual(['p1-c1', 'p1-c2', 'p1-c3'])

    const [sixth, fifth] = ['第6章', '第5章'].map((title) => {
      const id = store.createOutlineItem({ title, volumeId: last })
      return store.createChapterFromOutlineItem(store.outlineItems.find((item) => item.id === id)!)
    })
    expect(ids(store).slice(3)).toEqual([fifth, sixth])
  })

  it.each([
    ['', ['c1']],
    ['<p>雾</p>', ['c1', 'new']],
  ])('makes the first planned chapter of a starter that holds %j', async (content, expected) => {
    const item = anOutlineItem({ title: '第1章：雾夜', summary: '捡到账本' })
    const { store } = await startStore(aPayload({ chapters: [aChapter({ content })], outlineItems: [item] }))
    const made = store.createChapterFromOutlineItem(item)
    expect(ids(store)).toEqual(expected.map((id) => (id === 'new' ? made : id)))
    expect(store.selectedChapter).toMatchObject({ title: item.title, summary: item.summary, outlineItemId: item.id })
  })

  it('makes the planned chapter of the empty one that was waiting for its plan, with its pictures', async () => {
    const { store } = await startStore()
    const waiting = store.createChapter()
    const image = { id: 't', name: '门.png', path: 'assets/projects/p1/t.png', createdAt: '2026-01-01T00:00:00.000Z' }
    await store.addTemporaryImages('p1', waiting, [image])
    const id = store.createOutlineItem({ title: '第四章：雾夜' })
    expect(store.createChapterFromOutlineItem(store.outlineItems.find((item) => item.id === id)!)).toBe(waiting)
    expect(store.chapters).toHaveLength(4)
    expect(store.selectedChapter?.assetAssociationOverrides.temporaryImages).toEqual([image])
  })

  it('ties a renamed chapter to the outline item of its old title', async () => {
    const { store } = await startStore()
    const outlineItemId = store.createOutlineItem({ title: '第1章' })
    store.updateChapterTitle('别名')
    expect(store.selectedChapter).toMatchObject({ title: '别名', outlineItemId })
  })

  it.each([
    ['its title', '<p>第3集：夜渡 &amp; 灯</p><p>3-1 夜 外 渡口</p>', '<p>第3集：归来</p><p>3-1 夜 外 渡口</p>'],
    ['its title, in plain text', '第3集：夜渡 & 灯\n3-1 夜 外 渡口', '第3集：归来\n3-1 夜 外 渡口'],
    ["its author's own heading", '<p>第三集 夜渡</p><p>3-1 夜 外 渡口</p>', undefined],
    ['a scene', '<p>3-1 夜 外 渡口</p><p>第3集：夜渡 &amp; 灯</p>', undefined],
  ])('renames an episode together with the heading of its text, which begins with %s', async (_, content, renamed) => {
    const episode = aChapter({ id: 'c3', title: '第3集：夜渡 & 灯', content })
    const text = getPlainTextFromEditorContent(content)
    const document = aParallelDocument({
      chapterId: 'c3',
      ...sourceFieldsOf(text),
      storyboardSoftCheck: createFinalStaticReport({
        ...{ source: text, output: '', modelKey: '' },
        options: normalizeStoryboardOptions({}),
      }),
    })
    const books = { chapters: [aChapter(), episode], chapterParallelDocuments: [document] }
    const { store, host } = await startStore(aPayload(books, { projects: [aProject({ projectKind: 'short-drama' })] }))
    store.markAssetExtractionChapters('scenes', [buildAssetExtractionRecord({ ...episode, text })])

    store.updateChapter('c3', { title: '归来' })
    await store.followTitle('c3', episode.title)
    await settle()
    const stored = host.chapter('p1', 'c3')
    expect(stored).toMatchObject({ title: '第3集：归来', content: renamed ?? content })
    // Nobody pays for reading or splitting the same story again.
    const now = getPlainTextFromEditorContent(stored?.content)
    expect(store.getPendingAssetExtractionChapters('scenes', [{ id: 'c3', text: now }])).toEqual([])
    const [{ storyboardSoftCheck, ...made }] = store.chapterParallelDocuments as [ChapterParallelDocument]
    expect(made).toMatchObject(sourceFieldsOf(now))
    expect(storyboardSoftCheck).toMatchObject(checkedSourceOf(now))
  })

  it.each([
    ['for a moment', false],
    ['before the page ended', true],
  ])('renumbers the scenes of an episode whose text could not be read %s', async (_, ends) => {
    const episode = aChapter({ id: 'c3', title: '第3集：夜渡', content: '<p>3-1 夜 外 渡口</p>' })
    const books = { chapters: [aChapter(), episode] }
    const { store, host } = await startStore(aPayload(books, { projects: [aProject({ projectKind: 'short-drama' })] }))
    const read = host.api.readChapterFromDb.getMockImplementation()!
    host.api.readChapterFromDb.mockRejectedValue(new Error('连接中断'))
    for (const number of [4, 5]) {
      const { title } = store.chapters[1]!
      store.updateChapter('c3', { title: `第${number}集：夜渡` })
      await store.followTitle('c3', title)
    }
    await settle()
    if (ends) vi.clearAllTimers()
    else host.api.readChapterFromDb.mockImplementation(read)
    const next = ends ? (await startStore(host.storage.payload)).host : host
    await settle()
    expect(next.chapter('p1', 'c3')).toMatchObject({ title: '第5集：夜渡', content: '<p>5-1 夜 外 渡口</p>' })
  })

  it('reads each text once that the last page has left with old scene numbers', async () => {
    const chapters = Array.from({ length: 8 }, (_, at) =>
      aChapter({ id: `c${at}`, title: `第${at + 1}集：夜渡${at}`, content: `<p>${at + 1}-1 夜 外 渡口</p>` }),
    )
    const { store, host } = await startStore(
      aPayload({ chapters }, { projects: [aProject({ projectKind: 'short-drama' })] }),
    )
    host.api.readChapterFromDb.mockRejectedValue(new Error('连接中断'))
    for (const [at, { id, title }] of chapters.entries()) {
      store.updateChapter(id, { title: `第${at + 2}集：夜渡${at}` })
      await store.followTitle(id, title)
    }
    await settle()
    vi.clearAllTimers()
    const { host: next } = await startStore(host.storage.payload)
    await settle()
    expect(next.api.readChapterFromDb).toHaveBeenCalledTimes(chapters.length)
    for (const [at, { id }] of chapters.entries())
      expect(next.chapter('p1', id)?.content).toBe(`<p>${at + 2}-1 夜 外 渡口</p>`)
  })

  it('takes the things of nameless episodes and how the story stood along when they are renumbered by hand, the last one first', async () => {
    const chapters = [3, 4].map((number) => aChapter({ id: `c${number}`, title: `第${number}集：导入正文` }))
    const propItems = chapters.map(({ id, title }, at) => newPropItem({ name: id, chapterTitles: [title] }, id, at))
    const workflowDocuments = createDefaultWorkflowDocuments().map((document) =>
      chapters.reduce((held, { id, title }) => withStateAfter(held, title, id), document),
    )
    const books = { chapters, propItems, outlineVolumes: [aVolume({ workflowDocuments })] }
    const { store } = await startStore(aPayload(books, { projects: [aProject({ projectKind: 'short-drama' })] }))
    for (const { id, title } of chapters.toReversed()) {
      store.updateChapter(id, { title: `第${Number(id[1]) + 1}集：导入正文` })
      await store.followTitle(id, title)
    }
    expect(store.propItems.map(({ chapterTitles }) => chapterTitles)).toEqual([
      ['第4集：导入正文'],
      ['第5集：导入正文'],
    ])
    const [document] = store.outlineVolumes[0]!.workflowDocuments
    expect(document?.content).toMatch(/《第4集：导入正文》时\nc3\n\n.*《第5集：导入正文》时\nc4/)
  })

  it('takes along what names a chapter when an earlier version brings its former title back', async () => {
    const title = '第1章：雨夜'
    const workflowDocuments = createDefaultWorkflowDocuments().map((held) => withStateAfter(held, title, '灯还亮着'))
    const books = {
      chapters: [aChapter({ title, content: '<p>雨停了。</p>' })],
      propItems: [newPropItem({ name: '灯', chapterTitles: [title] }, 'lamp', 0)],
      outlineVolumes: [aVolume({ workflowDocuments })],
    }
    const { store } = await startStore(aPayload(books))
    const { id } = store.chapters[0]!
    const saved = await store.saveChapterVersion(id)
    store.updateChapterTitle('第1章：停电')
    await store.followTitle(id, title)
    expect(store.propItems[0]?.chapterTitles).toEqual(['第1章：停电'])
    await store.restoreChapterVersion(saved.success ? saved.version.id : '')
    expect(store.propItems[0]?.chapterTitles).toEqual([title])
    expect(store.outlineVolumes[0]?.workflowDocuments[0]?.content).toContain(`写到《${title}》时`)
  })

  it.each<[string, (store: AppStore) => void]>([
    ['another chapter', (store) => store.selectChapter('p1-c2')],
    ['another project', (store) => store.openProject('p2')],
    ['the workbench', (store) => store.setPanel('outline')],
    ['the project list', (store) => store.backToProjects()],
  ])("sends the editor's last words at once on the way to %s", async (_, leave) => {
    const { store, host } = await startStore(libraryOf(2, 1))
    store.openChapterStudio()
    const remove = store.registerEditorFlush(() => {
      remove()
      store.updateChapterContent('<p>最后一句</p>')
    })
    leave(store)
    await pass(0)
    expect(host.chapter('p1', 'p1-c1')?.content).toBe('<p>最后一句</p>')
  })

  it('keeps the last words of a document when a work was opened that stands behind others on the shelf', async () => {
    const library = libraryOf(1, 1, 1)
    library.workspaces.p3!.chapterParallelDocuments = [aParallelDocument({ id: 'd1', chapterId: 'p3-c1' })]
    const { store, host } = await startStore(library)
    await store.openProject('p3')
    await store.openProject('p1')
    store.updateChapterParallelDocument('d1', { content: '<p>最后一句</p>' })
    await pass(2000)
    expect(host.storage.payload.workspaces.p3?.chapterParallelDocuments[0]?.content).toBe('<p>最后一句</p>')
  })

  it('takes the storyboard that was written last for the latest, though a wrong clock has dated another one ahead', async () => {
    const library = libraryOf(1)
    const ahead = aParallelDocument({ id: 'ahead', chapterId: 'p1-c1', updatedAt: '2101-01-01T00:00:00.000Z' })
    library.workspaces.p1!.chapterParallelDocuments = [ahead]
    const { store } = await startStore(library)
    const latest = () => latestSplitDocument(store.chapterParallelDocuments)?.id
    store.upsertChapterParallelDocument('p1', aParallelDocument({ id: 'new', chapterId: 'p1-c1' }))
    expect(latest()).toBe('new')
    store.updateChapterParallelDocument('ahead', { content: '<p>又改了</p>' })
    expect(latest()).toBe('ahead')
  })

  it('takes a storyboard that an undo brings back for one of the script that it was made from', async () => {
    const { store } = await startStore()
    const split = (line: string, script: string) =>
      store.upsertChapterParallelDocument(
        'p1',
        aParallelDocument({
          id: 'd1',
          chapterId: 'p1-c1',
          content: `<ul><li>${line}</li></ul>`,
          ...sourceFieldsOf(script),
        }),
      )
    // The editor writes a list otherwise.
    const type = (line: string) => {
      store.updateChapterParallelDocument('d1', { content: `<ul><li><p>${line}</p></li></ul>` })
      return store.chapterParallelDocuments[0]?.sourceText
    }
    split('雨停了', '旧剧本')
    split('天亮了', '新剧本')
    expect(['天亮了。', '雨停了', '雨停了。', '天亮了。'].map(type)).toEqual(['新剧本', '旧剧本', '旧剧本', '新剧本'])
    split('雨停了', '又一稿')
    expect(['雨停了！', '雨停了'].map(type)).toEqual(['又一稿', '又一稿'])
  })
})

describe('the list', () => {
  it('makes, orders and deletes chapters', async () => {
    const { store } = await startStore()
    const added = store.createChapter()
    expect(store.selectedChapter).toMatchObject({
      title: '第4章：新章节',
      summary: '待补充章节摘要',
      wordTarget: '3000',
    })

    store.updateChapter(added, { title: '第二十一章 回响' })
    const next = store.createChapter()
    expect([store.selectedChapter?.title, store.deleteChapter(next)]).toEqual(['第二十二章：新章节', 1])

    store.moveChapter('p1-c1', 'p1-c3')
    expect([store.repositionChapter(added, 'up'), store.repositionChapter('p1-c2', 'first')]).toEqual([true, false])
    expect(ids(store)).toEqual(['p1-c2', 'p1-c3', added, 'p1-c1'])

    expect([store.deleteChapters(ids(store)), store.deleteChapter(added)]).toEqual([0, 1])
    await pass(0)
    expect(store.selectedChapter).toMatchObject({ id: 'p1-c3', content: '<p>正文3</p>' })
  })
})

it('goes on with the plan, and puts a chapter where its item stands', async () => {
  const outlineItems = [1, 2, 5, 3, 4].map((n) => anOutlineItem({ id: `o${n}`, title: `第${n}章：信${n}` }))
  const chapters = [aChapter({ title: '第一章 夜渡' })]
  const { store } = await startStore(aPayload({ chapters, outlineItems }))
  for (const _ of ['new', 'in place of one that the team has deleted']) {
    store.createChapter()
    expect(store.selectedChapter).toMatchObject({ title: '第2章：信2', outlineItemId: 'o2' })
    store.updateChapter(store.selectedChapterId, { title: conflictCopyTitle('第2章：信2') })
  }
  store.updateChapter(store.selectedChapterId, { title: '第2章：信2' })
  for (const at of [4, 3, 2]) store.createChapterFromOutlineItem(store.outlineItems[at]!)
  expect(store.chapters.map(({ outlineItemId }) => outlineItemId)).toEqual(['', 'o2', 'o2', 'o5', 'o3', 'o4'])
  store.createChapter()
  expect(store.selectedChapter).toMatchObject({ title: '第6章：新章节', outlineItemId: '' })
})

it('a new episode of the plan stands behind two that have changed places in the list alone', async () => {
  const titles = ['第1集：雾起', '第2集：旧债', '第3集：灯塔']
  const outlineItems = titles.map((title, at) => anOutlineItem({ id: `o${at}`, title }))
  const chapters = titles.map((title, at) => aChapter({ id: `c${at}`, title, outlineItemId: `o${at}`, content: '雾' }))
  const projects = [aProject({ projectKind: 'short-drama' })]
  const { store } = await startStore(aPayload({ chapters, outlineItems }, { projects }))
  store.repositionChapter('c2', 'up')
  store.updateChapter('c2', { title: '第2集：灯塔' })
  store.updateChapter('c1', { title: '第3集：旧债' })
  store.createOutlineItem({ title: '船票' })
  expect(store.chapters.map(({ title }) => title)).toEqual([titles[0], '第2集：灯塔', '第3集：旧债', '第4集：船票'])
})

it('goes on behind the copy of an episode that the team has deleted, and not with another copy', async () => {
  const titles = ['第1集：雾起', conflictCopyTitle('第2集：旧债')]
  const outlineItems = titles.map((title, at) => anOutlineItem({ id: `o${at}`, title }))
  const chapters = titles.map((title, at) => aChapter({ id: `c${at}`, title, outlineItemId: `o${at}`, content: '雾' }))
  const projects = [aProject({ projectKind: 'short-drama' })]
  const { store } = await startStore(aPayload({ chapters, outlineItems }, { projects }))
  store.createChapter()
  expect(store.selectedChapter).toMatchObject({ title: '第2集：新分集', outlineItemId: '' })
})

const NAMES = ['山门', '客栈', '夜追', '入门', '演武', '丹会', '古城', '妖族', '执法堂', '重返', '问鼎', '宗主']

it.each([
  ['by ranges', ['第1-5章：山门', '第6章：客栈', '7-20章：夜追'], [0, 0, 0, 0, 0, 1, 2, 2, 2, 2, 2, 2]],
  ['with plain names', NAMES, NAMES.map((_, at) => at)],
])('a novel planned %s is written to its twelfth chapter, each with its item', async (_, titles, expected) => {
  const { store } = await startStore(aPayload({ chapters: [buildStarterChapter('volume-1')] }))
  for (const title of titles) store.createOutlineItem({ title, summary: `${title}的剧情` })
  const items = store.outlineItems
  const told = NAMES.map((_, at) => {
    if (at > 0) store.createChapter()
    const chapter = store.selectedChapter!
    store.updateChapterContent(`<p>正文${at + 1}</p>`)
    return items.indexOf(bookOf(store).itemOf(chapter)!)
  })
  expect(told).toEqual(expected)
  if (titles !== NAMES)
    expect(store.chapters.at(-1)).toMatchObject({ title: '第12章：新章节', summary: '待补充章节摘要' })
})

it('the next planned chapter stands behind those that were written without the plan', async () => {
  const titles = ['第1章', '第2章', '第3章']
  const chapters = titles.map((title, at) => aChapter({ id: `c${at}`, title, content: '<p>雨</p>' }))
  const { store } = await startStore(aPayload({ chapters }))
  const [, , deleted] = ['第1章：山门', '第4章：客栈', '第5章：夜追', '第6章：入门'].map((title) =>
    store.createOutlineItem({ title }),
  )
  for (const _ of titles.slice(1)) store.createChapter()
  store.updateChapterContent('<p>写好了</p>')
  await store.deleteOutlineItem(deleted!)
  store.createChapter()
  expect(store.chapters.map(({ title }) => title)).toEqual([...titles, '第4章：客栈', '第5章：夜追', '第6章：入门'])
})

it('an unwritten chapter goes by what its item says now, unless its author has said otherwise', async () => {
  const { store } = await startStore(aPayload({ chapters: [aChapter({ title: '序章', content: '<p>雨</p>' })] }))
  const ids = ['夜航', '归航'].map((title) => store.createOutlineItem({ title, wordTarget: '3000' }))
  for (const _ of ids) store.createChapter()
  store.updateChapter(store.chapters[2]!.id, { wordTarget: '4000' })
  for (const id of ids) store.updateOutlineItem(id, { title: `${id}改`, wordTarget: '5000' })
  expect(store.chapters.slice(1)).toMatchObject([
    { title: `${ids[0]}改`, wordTarget: '5000' },
    { title: `${ids[1]}改`, wordTarget: '4000' },
  ])
  store.updateChapterContent('<p>写好了</p>', store.chapters[1]!.id)
  store.updateOutlineItem(ids[0]!, { title: '又改', wordTarget: '6000' })
  expect(store.chapters[1]).toMatchObject({ title: `${ids[0]}改`, wordTarget: '5000' })
})

it('an unwritten chapter behind an inserted one has the new name of its item, under its own number', async () => {
  const { store } = await startStore(
    aPayload({
      outlineItems: [anOutlineItem({ id: 'o1', title: '第2章：密码' })],
      chapters: [aChapter({ title: '第3章：密码', content: '', outlineItemId: 'o1' })],
    }),
  )
  store.updateOutlineItem('o1', { title: '第2章：错认的警号' })
  expect(store.chapters[0]?.title).toBe('第3章：错认的警号')
})

describe('versions', () => {
  it('hold the real body of a chapter that was not loaded, or are not made', async () => {
    const { store, host } = await startStore()
    expect(await store.saveChapterVersion('p1-c2')).toMatchObject({ version: { content: '<p>正文2</p>' } })
    host.api.readChapterFromDb.mockResolvedValue({ success: false })
    expect(await store.saveChapterVersion('p1-c3')).toEqual({ success: false, error: '“第3章”正文读取失败' })
    expect(host.storage.payload.workspaces.p1?.chapterVersions).toHaveLength(1)
  })

  it('are not made again by what replaces a text that its author has just kept', async () => {
    const { store } = await startStore()
    await store.saveCurrentChapterVersion()
    await store.saveChapterVersion('p1-c1')
    expect(store.chapterVersions).toHaveLength(1)
    store.updateChapterContent('<p>改过</p>')
    await store.saveChapterVersion('p1-c1')
    expect(store.chapterVersions).toHaveLength(2)
  })

  it('without text are refused over a written chapter, which storage would keep anyway', async () => {
    const { store } = await startStore()
    const chapterId = store.createChapter()
    await store.saveCurrentChapterVersion()
    store.updateChapterContent('<p>新写</p>')
    await settle()
    const restored = await store.restoreChapterVersion((await store.getChapterVersions(chapterId))[0]!.id)
    expect([restored.success, store.selectedChapter?.content]).toEqual([false, '<p>新写</p>'])
  })

  it('are restored without losing the text that they replace', async () => {
    const withdrawChapterState = vi.fn(async () => ({ success: true as const }))
    const { store, host } = await startStore(undefined, { withdrawChapterState })
    await store.saveCurrentChapterVersion()
    const [version] = store.chapterVersions
    store.updateChapterContent('<p>第2章：改了名</p><p>正文1</p>')
    await store.restoreChapterVersion(version!.id)
    expect(withdrawChapterState).not.toHaveBeenCalled()
    const remove = store.registerEditorFlush(() => {
      remove()
      store.updateChapterContent('<p>后来所写</p>')
    })
    expect(await store.restoreChapterVersion(version!.id)).toEqual({ success: true })
    expect(withdrawChapterState).toHaveBeenCalledExactlyOnceWith({ projectId: 'p1', chapterId: 'p1-c1' })

    const stored = host.storage.payload.workspaces.p1
    expect(stored?.chapters[0]?.content).toBe('<p>正文1</p>')
    expect(stored?.chapterVersions.map(({ content }) => content)).toEqual([
      '<p>后来所写</p>',
      '<p>第2章：改了名</p><p>正文1</p>',
      '<p>正文1</p>',
    ])
    expect(await store.restoreChapterVersion('gone')).toEqual({ success: false, error: '未找到对应的历史版本。' })
  })

  it('keep a title and summary that are newer than the text, once', async () => {
    const { store } = await startStore()
    store.updateChapter('p1-c1', { summary: '林晚上了船。' })
    await store.saveCurrentChapterVersion()
    const [first] = store.chapterVersions
    const own = { title: '第1章：夜渡', summary: '林晚在渡口认出了账本。' }
    store.updateChapter('p1-c1', own)
    for (const id of [first!.id, first!.id]) await store.restoreChapterVersion(id)
    expect(store.selectedChapter?.title).toBe(first!.title)
    expect(store.chapterVersions).toMatchObject([own, { id: first!.id }])
  })

  it('keep a chapter that was selected and typed over', async () => {
    const { store, host } = await startStore()
    const chapter = `<p>${'雨停了。'.repeat(200)}</p>`
    store.updateChapterContent(chapter)
    await settle()
    store.updateChapterContent(`<p>${'雨停了。'.repeat(100)}</p>`)
    store.updateChapterContent(chapter)
    expect(store.chapterVersions).toEqual([])
    store.updateChapterContent('<p>第二章</p>')
    await settle()
    const stored = host.storage.payload.workspaces.p1
    expect(stored?.chapterVersions.map(({ content }) => content)).toEqual([chapter])
    expect(stored?.chapters[0]?.content).toBe('<p>第二章</p>')
  })

  it.each([
    ['第1章', '第1章：夜渡'],
    ['第1章', '第1章：夜渡（去 AI 版）'],
    ['第1章（去 AI 版）', '第1章：夜渡'],
    ['第1章（冲突副本）', '第1章：夜渡（冲突副本）'],
  ])('of each text of %s return to it, and the other one stays, also under %s', async (title, next) => {
    const { store } = await startStore(undefined, { withdrawChapterState: async () => ({ success: true }) })
    store.updateChapter('p1-c1', { title, humanizedContent: '雨停了。' })
    await store.saveCurrentChapterVersion()
    await store.retireHumanizedText('p1-c1')
    const [humanized, manuscript] = store.chapterVersions
    expect([humanized, manuscript]).toMatchObject([
      { title: `${title}（去 AI 版）`, content: '<p>雨停了。</p>' },
      { title, content: '<p>正文1</p>' },
    ])
    const changed = { title: next, content: '<p>后来所写</p>', humanizedContent: '天亮了。' }
    store.updateChapter('p1-c1', changed)
    for (const _ of [1, 2]) await store.restoreChapterVersion(humanized!.id)
    expect(store.selectedChapter).toMatchObject({ ...changed, humanizedContent: '<p>雨停了。</p>' })
    await store.restoreChapterVersion(manuscript!.id)
    expect(store.selectedChapter).toMatchObject({ title, content: '<p>正文1</p>', humanizedContent: '<p>雨停了。</p>' })
    const kept = store.chapterVersions.slice(0, -2).map(({ content }) => content)
    expect(kept).toEqual(['<p>后来所写</p>', '<p>天亮了。</p>'])
  })

  it('from before say in their titles alone that they hold the de-AI text', async () => {
    const library = libraryOf(1)
    const old = { id: 'old', chapterId: 'p1-c1', title: '第1章（去 AI 版）', content: '<p>雨停了。</p>' }
    library.workspaces.p1!.chapterVersions = [aVersion(old)]
    const { store } = await startStore(library)
    await store.restoreChapterVersion('old')
    expect(store.selectedChapter).toMatchObject({ content: '<p>正文1</p>', humanizedContent: '<p>雨停了。</p>' })
  })

  it.each<[string, (store: AppStore, versionId: string) => Promise<unknown>]>([
    ['restored', (store, versionId) => store.restoreChapterVersion(versionId)],
    [
      'brought back by an undo',
      (store) => {
        store.updateChapterContent('<p>正文1</p>')
        return store.withdrawUndoneText('p1-c1')
      },
    ],
  ])('of a manuscript that is %s bring the de-AI text that was made from it', async (_, bringBack) => {
    const { store, host } = await startStore(undefined, { withdrawChapterState: async () => ({ success: true }) })
    store.updateChapter('p1-c1', { humanizedContent: '<p>雨停了。</p>' })
    await store.saveCurrentChapterVersion()
    const [manuscript] = store.chapterVersions
    store.updateChapterContent('<p>新稿</p>')
    await store.flushChapterMutations()
    host.chapter('p1', 'p1-c1')!.humanizedFrom = '<p>正文1</p>'
    await store.retireHumanizedText('p1-c1')
    expect(store.selectedChapter?.humanizedContent).toBe('')
    await bringBack(store, manuscript!.id)
    expect(store.selectedChapter).toMatchObject({ content: '<p>正文1</p>', humanizedContent: '<p>雨停了。</p>' })
  })

  it('of an episode that was renumbered since are of its present number', async () => {
    const { store } = await startStore(undefined, { withdrawChapterState: async () => ({ success: true }) })
    const bodyOf = (number: number, line: string) => `<p>${number}-1 报馆 夜 内</p><p>${line}</p>`
    store.updateChapter('p1-c1', { title: '第9集：底片', content: bodyOf(9, '灯灭了。') })
    await store.saveCurrentChapterVersion()
    store.updateChapter('p1-c1', { title: '第10集：底片', content: bodyOf(10, '红灯亮着。') })
    await store.restoreChapterVersion(store.chapterVersions[0]!.id)
    expect(store.selectedChapter).toMatchObject({ title: '第10集：底片', content: bodyOf(10, '灯灭了。') })
  })

  it('from before there was a summary leave it', async () => {
    const { store } = await startStore(undefined, { withdrawChapterState: async () => ({ success: true }) })
    await store.saveCurrentChapterVersion()
    store.updateChapter('p1-c1', { summary: '她上了船。', content: '<p>后来所写</p>' })
    await store.restoreChapterVersion(store.chapterVersions[0]!.id)
    expect(store.selectedChapter).toMatchObject({ summary: '她上了船。', content: '<p>正文1</p>' })
  })

  it('bring back which text their summary tells', async () => {
    const { store } = await startStore(undefined, { withdrawChapterState: async () => ({ success: true }) })
    const tellOf = (summary: string, text: string) =>
      store.updateChapter('p1-c1', { summary, summarySource: sourceMarkOf(text) })
    tellOf('她上了船。', '正文1')
    await store.saveCurrentChapterVersion()
    store.updateChapterContent('<p>后来所写</p>')
    tellOf('她没有上船。', '后来所写')
    await store.restoreChapterVersion(store.chapterVersions[0]!.id)
    expect(store.selectedChapter).toMatchObject({ summary: '她上了船。', summarySource: sourceMarkOf('正文1') })
  })

  it('that an undo brings back end what their own work was told by the draft, wherever the author is by then', async () => {
    const withdrawn: unknown[] = []
    const { store } = await startStore(libraryOf(1, 1), {
      async withdrawChapterState(chapter) {
        withdrawn.push(chapter)
        return { success: true }
      },
    })
    await store.openProject('p2')
    await store.withdrawUndoneText('p1-c1')
    expect(withdrawn).toEqual([{ projectId: 'p1', chapterId: 'p1-c1' }])
  })

  it('that were kept as copies in a conflict give the chapter its own title back', async () => {
    const { store } = await startStore()
    store.updateChapter('p1-c1', { title: '第1章：雾起（冲突副本）' })
    await store.saveCurrentChapterVersion()
    store.updateChapter('p1-c1', { title: '第1章' })
    await store.restoreChapterVersion(store.chapterVersions[0]!.id)
    expect(store.selectedChapter?.title).toBe('第1章：雾起')
  })

  it('and de-AI texts are whole wherever more than their beginning is wanted', async () => {
    const [humanized, draft, text] = [1, 2, 3].map((seed) => sampleChapterBody(600, seed)) as [string, string, string]
    const library = libraryOf(2)
    const book = library.workspaces.p1!
    Object.assign(book.chapters[0]!, { content: text, humanizedContent: humanized })
    book.chapterVersions = [aVersion({ id: 'old', chapterId: 'p1-c1', content: draft })]
    const { store, host } = await startStore(library, {
      withdrawChapterState: async () => ({ success: true }),
      copyProjectAssets: async () => ({ success: true, copied: false }),
    })
    const textsOf = (projectId = 'p1') =>
      host.storage.payload.workspaces[projectId]!.chapterVersions.map(({ content }) => content)

    expect([store.chapterVersions, (await store.getChapterVersions('p1-c1'))[0]?.content]).toEqual([
      [],
      digestOf(draft),
    ])
    const copy = await store.duplicateProjectAsLocal('p1', { open: false })
    await store.persistWorkspace()
    expect([
      textsOf(copy),
      host.chapter(copy, store.projectWorkspaces[copy]!.chapters[0]!.id)?.humanizedContent,
    ]).toEqual([[draft], humanized])

    // The text that it replaces is kept once, and the restored one not again.
    for (const _ of [1, 2]) await store.restoreChapterVersion('old')
    expect([host.chapter('p1', 'p1-c1')?.content, textsOf()]).toEqual([draft, [text, draft]])
    await store.retireHumanizedText('p1-c1')
    expect([host.chapter('p1', 'p1-c1')?.humanizedContent, textsOf()]).toEqual(['', [humanized, text, draft]])
  })
})
