import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { chapterKey } from '@shared/chapters/chapter-key'
import { normalizeCharacter } from '@shared/characters/normalize'
import { aParallelDocument } from '@shared/testing/builders'
import { textFingerprint } from '@shared/text/fingerprint'
import type { PagePatch } from '@shared/workspace/patch'
import { expect, it } from 'vitest'
import { delayNextAnswer, pass, settle, useFakeClock } from './testing'

useFakeClock()

const hero = (fields: object) => normalizeCharacter({ id: 'hero', name: '林晚', ...fields })

const upsert = <T extends { id: string }>(entityType: string, payload: T): PagePatch['changes'][number] => ({
  op: 'upsert',
  entityType,
  entityId: payload.id,
  payload,
  updatedAt: '2025-03-01T08:00:00.000Z',
})

function libraryWithHero(chapters = 2) {
  const library = libraryOf(chapters)
  library.workspaces.p1!.characters = [hero({ role: '主角' })]
  return library
}

const toldBy = ({ api }: Awaited<ReturnType<typeof startStore>>['host']) =>
  api.saveWorkspace.mock.calls.flatMap(([payload]) => payload.__overwrittenTexts ?? [])

it("takes a teammate's record in and keeps what the author has not saved", async () => {
  const { store, host, bridge } = await startStore(libraryWithHero())
  await settle()
  host.api.saveWorkspace.mockClear()
  const [, untouched] = store.chapters

  bridge.emit('onWorkspacePatch', {
    projectId: 'p1',
    serial: 1,
    changes: [upsert('character', hero({ name: '林晚晚', role: '主角' }))],
  })
  expect(store.characters[0]?.name).toBe('林晚晚')
  expect(store.chapters[1]).toBe(untouched)
  await settle()
  expect(host.api.saveWorkspace).not.toHaveBeenCalled()

  store.updateCharacter('hero', { role: '反派' })
  store.updateChapterContent('<p>正在写</p>')
  const changes = [upsert('character', hero({ name: '林夜', role: '主角' }))]
  bridge.emit('onWorkspacePatch', { projectId: 'p1', serial: 2, changes, writtenBodies: { 'p1-c1': 9 } })
  expect(store.characters[0]).toMatchObject({ name: '林夜', role: '反派' })
  expect(store.selectedChapter?.content).toBe('<p>正在写</p>')
  await settle()
  expect(host.api.saveWorkspace.mock.lastCall?.[0]).toMatchObject({ __patchSerial: 2 })
  expect(host.storage.payload.workspaces.p1?.characters[0]).toMatchObject({ name: '林夜', role: '反派' })
})

it('an author who is typing goes on under the new number of his episode', async () => {
  const library = libraryOf(1)
  library.projects[0]!.projectKind = 'short-drama'
  const [chapter] = library.workspaces.p1!.chapters
  const textOf = (number: number) => `<p>第${number}集：雨</p><p>${number}-1 夜 内 渡口</p>`
  Object.assign(chapter!, { title: '第2集：雨', content: textOf(2) })
  const { store, host, bridge } = await startStore(library)
  await settle()
  store.updateChapterContent(`${textOf(2)}<p>正在写</p>`)
  const changes = [upsert('chapter', { ...chapter!, title: '第3集：雨', content: '' })]
  bridge.emit('onWorkspacePatch', { projectId: 'p1', serial: 1, changes, writtenBodies: { [chapter!.id]: 9 } })
  await settle()
  expect(store.selectedChapter).toMatchObject({ title: '第3集：雨', content: `${textOf(3)}<p>正在写</p>` })
  const [mutation] = host.api.mutateWorkspaceBatch.mock.lastCall?.[0].mutations ?? []
  expect(mutation).toMatchObject({
    payload: { content: `${textOf(3)}<p>正在写</p>` },
    replaces: textFingerprint(textOf(3)),
  })
})

it.each([
  ['publishWorkspaceSync', 500],
  ['saveWorkspace', 1200],
] as const)("never takes a teammate's record for the author's when it came during %s", async (request, delay) => {
  const { store, host, bridge } = await startStore(libraryWithHero())
  await settle()
  const release = delayNextAnswer(host.api[request])
  store.updateCharacter('hero', { role: '反派' })
  await pass(delay)
  const rename = (serial: number, name: string) =>
    bridge.emit('onWorkspacePatch', { projectId: 'p1', serial, changes: [upsert('character', hero({ name }))] })
  rename(1, '林晚晚')
  release()
  await pass(0)
  rename(2, '林夜')
  expect(store.characters[0]).toMatchObject({ name: '林夜' })
})

it.each([
  ['publishWorkspaceSync', 500],
  ['saveWorkspace', 1200],
] as const)('what the host has made of a new record stands when it comes before the answer to %s', async (...row) => {
  const [request, delay] = row
  const { store, host, bridge } = await startStore(libraryWithHero())
  await settle()
  const release = delayNextAnswer(host.api[request])
  const id = store.createChapter()
  await pass(delay)
  const receipts = [host.api[request].mock.lastCall?.[0].__receipt ?? '']
  const changes = [upsert('chapter', { ...store.chapters.find((chapter) => chapter.id === id)!, title: '第4章：归航' })]
  bridge.emit('onWorkspacePatch', { projectId: 'p1', serial: 1, changes, receipts })
  release()
  await settle()
  expect(store.chapters.find((chapter) => chapter.id === id)?.title).toBe('第4章：归航')
})

it('takes a newer title in place of one that the author has saved by itself since his last snapshot', async () => {
  const { store, host, bridge } = await startStore(libraryWithHero())
  store.createCharacter({ name: '苏然' })
  await settle()
  const receipts = [host.api.saveWorkspace.mock.lastCall?.[0].__receipt ?? '']
  store.updateChapter('p1-c1', { title: '渡口' })
  await settle()
  const changes = [upsert('chapter', { ...store.chapters[0]!, title: '归航' })]
  bridge.emit('onWorkspacePatch', { projectId: 'p1', serial: 1, changes, receipts })
  expect(store.chapters[0]?.title).toBe('归航')
})

it('tells the host whose episodes were numbered in order until a teammate’s came in', async () => {
  const { store, host, bridge } = await startStore(libraryWithHero())
  await settle()
  store.createChapter()
  const [first] = store.chapters
  const changes = [upsert('chapter', { ...first!, id: 'theirs', title: '第3章：夜宴' })]
  bridge.emit('onWorkspacePatch', { projectId: 'p1', serial: 1, changes })
  await pass(1200)
  expect(host.api.saveWorkspace.mock.lastCall?.[0].__crossedNumbers).toEqual(['p1'])
  store.updateChapter('theirs', { title: '第4章：夜宴' })
  store.createCharacter({ name: '苏然' })
  await settle()
  expect(host.api.saveWorkspace.mock.lastCall?.[0].__crossedNumbers).toEqual([])

  // A patch puts them out of order, the next one in order again. Then the author makes room for another one.
  for (const [at, title] of ['第3章：夜宴', '第4章：夜宴'].entries())
    bridge.emit('onWorkspacePatch', {
      projectId: 'p1',
      serial: at + 2,
      changes: [upsert('chapter', { ...first!, id: 'theirs', title })],
    })
  store.updateChapter('theirs', { title: '第5章：夜宴' })
  store.createCharacter({ name: '沈砚' })
  await settle()
  expect(host.api.saveWorkspace.mock.lastCall?.[0].__crossedNumbers).toEqual([])
})

it.each([
  ['before the author publishes', 0],
  ['while he saves', 1200],
])('tells the host of the text over which the author has written when it comes %s', async (_, delay) => {
  const { store, host, bridge } = await startStore(libraryWithHero())
  await settle()
  const release = delayNextAnswer(host.api.saveWorkspace)
  store.updateCharacter('hero', { description: '我的简介' })
  await pass(delay)
  const receive = (serial: number, fields: object) =>
    bridge.emit('onWorkspacePatch', { projectId: 'p1', serial, changes: [upsert('character', hero(fields))] })
  receive(1, { role: '主角', description: '队友的简介' })
  await pass(1200)
  store.updateCharacter('hero', { description: '我的简介，又改了' })
  // What the author has sent himself, with another's change beside it.
  receive(2, { role: '反派', description: '我的简介' })
  release()
  await settle()
  expect(store.characters[0]).toMatchObject({ description: '我的简介，又改了' })
  expect(toldBy(host)).toEqual([{ projectId: 'p1', name: '林晚', text: '队友的简介' }])
})

it('tells the host of no text that stands elsewhere or that the page has sent itself', async () => {
  const { store, host, bridge } = await startStore(libraryWithHero())
  store.pushUserMessage('先问')
  await settle()
  const { content: _, humanizedContent: __, ...chapter } = host.chapter('p1', 'p1-c1')!
  const session = store.getGlobalAssistantSession('p1')!
  const receive = (serial: number, ...changes: PagePatch['changes']) =>
    bridge.emit('onWorkspacePatch', { projectId: 'p1', serial, changes })

  store.updateCharacter('hero', { description: '我的' })
  await pass(500)
  store.updateCharacter('hero', { description: '我的简介' })
  await pass(450)
  // Another window has saved what it had heard of this one.
  receive(1, upsert('character', hero({ role: '主角', description: '我的' })))
  await settle()

  const release = delayNextAnswer(host.api.mutateWorkspaceBatch)
  store.updateChapter('p1-c1', { title: '渡' })
  await pass(850)
  store.updateChapter('p1-c1', { title: '渡口' })
  store.updateAssistantSessionProposal({ lastProposalPrompt: '甲问' })
  const messages = [...session.messages, { id: 'other', role: 'user', content: '乙问' }]
  receive(
    2,
    upsert('chapter', { ...chapter, title: '渡' }),
    upsert('assistant_session', { ...session, messages, lastProposalPrompt: '乙问' }),
  )
  release()
  await settle()
  expect(store.characters[0]?.description).toBe('我的简介')
  expect(store.chapters[0]?.title).toBe('渡口')
  expect(toldBy(host)).toEqual([])
})

it('tells the host of texts outside the lists of a book, but of no picture or choice', async () => {
  const { store, host, bridge } = await startStore(libraryWithHero())
  store.upsertProjectConstraint({ title: '规矩', content: '旧' })
  await settle()
  const [project, document] = [store.projects[0]!, store.knowledgeDocuments[0]!]
  const stages = (status: 'doing' | 'done') =>
    project.novelWorkflowStages.map((stage) => (stage.id === 'setting' ? { ...stage, status } : stage))
  const own = { writingStylePrompt: '我的文风', cover: 'mine.png', novelWorkflowStages: stages('done') }
  store.updateProject('p1', own)
  store.upsertProjectConstraint({ id: document.id, title: '规矩', content: '我的规矩' })
  const theirs = { writingStylePrompt: '队友的文风', cover: 'theirs.png', novelWorkflowStages: stages('doing') }
  bridge.emit('onWorkspacePatch', {
    projectId: 'p1',
    serial: 1,
    changes: [
      upsert('project', { ...project, ...theirs }),
      upsert('knowledge_document', { ...document, content: '队友的规矩' }),
    ],
  })
  await settle()
  expect(toldBy(host)).toEqual([
    { projectId: 'p1', name: 'p1', text: '队友的文风' },
    { projectId: 'p1', name: '规矩', text: '队友的规矩' },
  ])
})

it('takes no record back that the host has written anew since it replaced the workspace', async () => {
  const { store, host, bridge } = await startStore(libraryWithHero())
  await settle()
  // What is sent now is older than both.
  delayNextAnswer(host.api.publishWorkspaceSync)
  store.updateCharacter('hero', { name: '林晚晚' })
  await pass(500)
  const replaced = host.coldPayload()
  replaced.workspaces.p1!.characters = [hero({ role: '配角' })]
  bridge.emit('onWorkspaceSync', replaced)
  bridge.emit('onWorkspacePatch', {
    projectId: 'p1',
    serial: 1,
    changes: [upsert('character', hero({ role: '反派' }))],
  })
  expect(store.characters[0]).toMatchObject({ name: '林晚晚', role: '反派' })
})

it('keeps a storyboard that comes while its author is still writing in the old one', async () => {
  const library = libraryOf(1)
  const storyboard = (content: string) =>
    aParallelDocument({ id: 'd1', chapterId: 'p1-c1', title: '自动分镜', content, sourceText: `剧本：${content}` })
  library.workspaces.p1!.chapterParallelDocuments = [storyboard('<p>旧稿</p>')]
  const { store, host, bridge } = await startStore(library)
  await settle()
  const receive = (serial: number, content: string) =>
    bridge.emit('onWorkspacePatch', {
      projectId: 'p1',
      serial,
      changes: [upsert('chapter_parallel_document', storyboard(content))],
    })
  const texts = () => store.chapterParallelDocuments.map(({ title, content }) => [title, content])

  store.updateChapterParallelDocument('d1', { content: '<p>旧稿，改了</p>' })
  receive(1, '<p>旧稿</p>')
  expect(texts()).toEqual([['自动分镜', '<p>旧稿，改了</p>']])
  receive(2, '<p>云端的新稿</p>')
  const both = [
    ['自动分镜', '<p>旧稿，改了</p>'],
    ['自动分镜（冲突副本）', '<p>云端的新稿</p>'],
  ]
  expect(texts()).toEqual(both)
  await settle()
  expect(host.storage.payload.workspaces.p1?.chapterParallelDocuments).toHaveLength(2)
  receive(3, '<p>更新的稿</p>')
  expect(texts()[0]).toEqual(['自动分镜', '<p>更新的稿</p>'])
  expect(toldBy(host)).toEqual([])
  // By an undo.
  for (const content of ['<p>旧稿，改了</p>', '<p>更新的稿</p>']) store.updateChapterParallelDocument('d1', { content })
  expect(store.chapterParallelDocuments[0]?.sourceText).toBe('剧本：<p>更新的稿</p>')

  // A browser that was away gets all records at once.
  store.updateChapterParallelDocument('d1', { content: '<p>更新的稿，改了</p>' })
  const replaced = host.coldPayload()
  replaced.workspaces.p1!.chapterParallelDocuments = [storyboard('<p>又一稿</p>')]
  bridge.emit('onWorkspaceSync', replaced)
  await settle()
  expect(toldBy(host)).toEqual([{ projectId: 'p1', name: '自动分镜', text: '<p>又一稿</p>' }])
})

it('reads the text of the open chapter again when somebody else wrote it', async () => {
  const { store, host, bridge } = await startStore(libraryWithHero())
  host.chapter('p1', 'p1-c1')!.content = '<p>队友的新正文</p>'
  const { content, humanizedContent, ...chapter } = host.chapter('p1', 'p1-c1')!
  const added = { ...chapter, id: 'new', title: '第三章' }
  host.storage.payload.workspaces.p1!.chapters.push({ ...added, content: '<p>新章</p>', humanizedContent })
  bridge.emit('onWorkspacePatch', {
    projectId: 'p1',
    serial: 1,
    changes: [upsert('chapter', chapter), upsert('chapter', added)],
    listOrder: { chapters: ['p1-c1', 'new', 'p1-c2'] },
    writtenBodies: { 'p1-c1': 6, new: 2 },
  })
  await pass(0)
  expect(store.selectedChapter?.content).toBe(content)
  expect(store.chapters.map(({ id }) => id)).toEqual(['p1-c1', 'new', 'p1-c2'])
  await store.ensureChapterBodyLoaded('new')
  expect(store.chapters[1]?.content).toBe('<p>新章</p>')
  await settle()
  expect(host.chapter('p1', 'new')?.content).toBe('<p>新章</p>')

  const release = delayNextAnswer(host.api.readChapterFromDb)
  bridge.emit('onWorkspacePatch', {
    projectId: 'p1',
    serial: 2,
    changes: [upsert('chapter', chapter)],
    writtenBodies: { 'p1-c1': 6 },
  })
  // The editor has not reported yet what was typed while the text was on its way.
  store.registerEditorFlush(() => store.updateChapterContent('<p>刚写的</p>', 'p1-c1'))
  release()
  await pass(0)
  store.updateProject('p1', { writingStylePrompt: '白描' })
  await settle()
  expect(host.chapter('p1', 'p1-c1')?.content).toBe('<p>刚写的</p>')
  // By this the host knows that it must keep a text which has come and was never shown.
  const saves = host.api.saveWorkspace.mock.calls.map(([payload]) => payload.__replacedBodies)
  expect(saves).toContainEqual({ [chapterKey('p1', 'p1-c1')]: textFingerprint(content) })
})

it('hears of later texts also where the book came with one, as a browser lays its draft over it', async () => {
  const { store, host, bridge } = await startStore(libraryOf(1), {
    loadWorkspace: async () => ({ success: true, payload: libraryOf(1), bootstrapVersion: 2, cloudSyncGeneration: 1 }),
  })
  host.chapter('p1', 'p1-c1')!.content = '<p>另一页所写</p>'
  bridge.emit('onWorkspacePatch', { projectId: 'p1', serial: 1, changes: [], writtenBodies: { 'p1-c1': 5 } })
  await pass(0)
  expect(store.selectedChapter?.content).toBe('<p>另一页所写</p>')
})

it('keeps a chapter that is being written when another deletes it, and stores it again', async () => {
  const { store, host, bridge } = await startStore(libraryOf(3))
  store.updateChapterContent('<p>先写的</p>', 'p1-c1')
  await settle()
  store.updateChapterContent('<p>正在写</p>', 'p1-c1')
  const deleted = ['p1-c1', 'p1-c2'].map((entityId) => ({
    ...upsert('chapter', { id: entityId }),
    op: 'delete' as const,
    payload: null,
  }))
  const { p1 } = host.storage.payload.workspaces
  p1!.chapters = p1!.chapters.filter(({ id }) => id === 'p1-c3')
  bridge.emit('onWorkspacePatch', { projectId: 'p1', serial: 1, changes: deleted })
  expect(store.selectedChapterId).toBe('p1-c1')
  store.updateChapterContent('<p>正在写，还在写</p>')
  await settle()
  const stored = host.storage.payload.workspaces.p1?.chapters.map(({ id, content }) => [id, content])
  expect(stored).toEqual([
    ['p1-c1', '<p>正在写，还在写</p>'],
    ['p1-c3', '<p>正文3</p>'],
  ])
  expect(store.persistenceError).toBeNull()
})

it('brings a book that a patch tells of before its project, and takes later ones in', async () => {
  const { store, host, bridge } = await startStore(libraryOf(1))
  const library = libraryOf(1, 1)
  library.workspaces.p2!.characters = [hero({})]
  const rename = (serial: number, name: string) =>
    bridge.emit('onWorkspacePatch', { projectId: 'p2', serial, changes: [upsert('character', hero({ name }))] })

  rename(1, '一')
  await pass(0)
  expect(store.projects).toHaveLength(1)
  host.storage.payload = library
  const release = delayNextAnswer(host.api.loadWorkspace)
  rename(2, '二')
  rename(3, '三')
  release()
  await pass(0)
  expect(store.projectWorkspaces.p2?.characters[0]?.name).toBe('三')
  rename(4, '四')
  expect(store.projectWorkspaces.p2?.characters[0]?.name).toBe('四')
  await store.openProject('p2')
  await store.ensureChapterBodyLoaded('p2-c1')
  expect(store.selectedChapter?.content).toBe('<p>正文1</p>')
})

it('hears of a book on the shelf what its card shows, and brings it for what ends there', async () => {
  const { store, host, bridge } = await startStore(libraryOf(1, 1))
  host.api.loadWorkspace.mockClear()
  const project = { ...store.projects[1]!, title: '队友改的名' }
  bridge.emit('onWorkspacePatch', {
    projectId: 'p2',
    serial: 1,
    changes: [upsert('project', project), upsert('character', hero({}))],
  })
  await settle()
  expect(store.projects.map(({ title }) => title)).toEqual(['p1', '队友改的名'])
  expect([host.api.loadWorkspace.mock.calls, host.storage.payload.workspaces.p2?.chapters.length]).toEqual([[], 1])

  store.createPlotThread({ title: '迟到的线索' }, 'p2')
  await settle()
  expect(host.storage.payload.workspaces.p2?.plotThreads).toMatchObject([{ title: '迟到的线索' }])
  expect(host.storage.payload.workspaces.p2?.chapters).toHaveLength(1)
})

it('marks the new pictures of a book on the shelf, and none that it has had', async () => {
  const library = libraryOf(1, 1)
  library.workspaces.p2!.characters = [
    hero({ characterImages: ['old.png'] }),
    hero({ id: 'heroine', characterImages: ['new.png'] }),
  ]
  const { store, bridge } = await startStore(library)
  const newImages = [{ entityType: 'character' as const, entityId: 'heroine', imagePaths: ['new.png'] }]
  bridge.emit('onWorkspacePatch', { projectId: 'p2', serial: 1, changes: [], newImages })
  await store.openProject('p2')
  const isMarked = (id: string) => store.hasWorkspaceImageUnread('p2', 'character', id)
  expect([isMarked('hero'), isMarked('heroine')]).toEqual([false, true])
})
