import { cpSync, existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { readTableCatalog } from '@main/projects/table-catalog'
import { dumpRows, filesUnder } from '@main/projects/testing'
import { writeFiles } from '@main/skills/testing'
import { temporaryDirectory } from '@main/support/testing'
import { listOutdated } from '@main/workspace/outdated'
import { TABLES } from '@main/workspace/rows/tables'
import { openSeededWorkspace } from '@main/workspace/testing'
import { TABLES_LEFT_BEHIND } from '@shared/archives/fields'
import type { ProjectArchiveModule } from '@shared/archives/modules'
import type { ArchiveImportRequest } from '@shared/archives/types'
import { bookOf } from '@shared/chapters/book'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { createFusionWorkspaceState } from '@shared/fusion/state'
import {
  aChapter,
  aCharacter,
  aKnowledgeDocument,
  anOutlineItem,
  aParallelDocument,
  aPayload,
  aVersion,
  aVolume,
  aWorkspace,
} from '@shared/testing/builders'
import type { ProjectWorkspace, WorkspacePayload } from '@shared/workspace/types'
import { expect, test, vi } from 'vitest'
import { ZipFile } from 'yazl'
import { startArchives } from './start'
import { aFullBook, BOOK_FILES, PORTRAIT, withNumberedIds } from './testing'

const WHOLE = { bodies: true, documents: true, versions: true }

async function openLibrary(payload: WorkspacePayload = aFullBook(3), files: Record<string, string> = BOOK_FILES) {
  const root = temporaryDirectory()
  const workspace = await openSeededWorkspace(payload, { dataDirectory: join(root, 'data') })
  const { store, channels, dataDirectory } = workspace
  writeFiles(dataDirectory, files)
  const file = join(temporaryDirectory(), 'book.pvan')
  const dialogs = { openFiles: async () => [file], saveFile: async () => file, message: vi.fn(async () => 1) }
  const backups = { createWorkspaceDatabaseSafetyBackup: vi.fn(async () => '') }
  const db = await store.ensureWorkspaceDb()
  const importFrom = (request: Partial<ArchiveImportRequest> = {}) =>
    channels.invoke('importProjectArchive', { filePath: file, ...request })
  return {
    ...workspace,
    db,
    file,
    backups,
    dialogs,
    steps: startArchives({ channels, dialogs, workspace: store, backups }),
    exportBook: () => channels.invoke('exportProjectArchive', { projectId: 'p1' }),
    importFrom,
    async importBook(request?: Partial<ArchiveImportRequest>) {
      const answer = await importFrom(request)
      if (!answer.success) throw new Error(answer.error)
      return (await store.readProject(answer.selectedProjectId, WHOLE))!
    },
    edit: (change: (held: ProjectWorkspace) => Partial<ProjectWorkspace>) =>
      store.rewriteProject('p1', (held) => ({ ...held, workspace: { ...held.workspace, ...change(held.workspace) } })),
    files: () => filesUnder(dataDirectory),
    everything: () => [
      dumpRows((sql) => db.prepare(sql).all()),
      readdirSync(root, { recursive: true }),
      filesUnder(root),
    ],
  }
}

const overwriting = (...modules: ProjectArchiveModule[]) => ({ mode: 'overwrite-project' as const, modules })

test('every table with rows of a project is either archived or left behind on purpose', async () => {
  const { db } = await openLibrary()
  const decided = [...Object.values(TABLES).map(({ name }) => name), ...Object.keys(TABLES_LEFT_BEHIND)]
  const ofProjects = readTableCatalog(db).filter(({ ownerColumns }) => ownerColumns.length > 0)
  expect(ofProjects.map(({ name }) => name).filter((name) => !decided.includes(name))).toEqual([])
})

test('an archive that lacks files takes the place of another one only when the author agrees', async () => {
  const { store, file, dialogs, exportBook } = await openLibrary()
  writeFileSync(file, 'complete')
  store.steps.add('files', { beforeProjectFilesRead: async () => ['林晚：1.png'] })
  dialogs.message.mockResolvedValueOnce(0)
  expect(await exportBook()).toMatchObject({ success: false, error: expect.stringContaining('没有导出归档') })
  expect(readFileSync(file, 'utf8')).toBe('complete')
  expect(dialogs.message).toHaveBeenCalledWith(expect.objectContaining({ detail: '林晚：1.png' }))
  expect(await exportBook()).toMatchObject({ success: true })
})

test('another machine gets the same project, with every file', async () => {
  const source = await openLibrary()
  await source.exportBook()
  expect(await source.channels.invoke('inspectProjectArchive', {})).toMatchObject({
    preview: { modules: { chapters: { count: 3 }, characters: { count: 3 }, referenceNovelAssets: { count: 6 } } },
  })
  const target = await openLibrary(aPayload({}, { projects: [], workspaces: {} }), {})
  const copy = await target.importBook({ filePath: source.file })
  const original = (await source.store.readProject('p1', WHOLE))!
  // The project's own list of workflow documents is not stored, but made anew by every read.
  const contentOf = ({ project: { formerIds: _, ...project }, workspace, knowledgeDocuments }: typeof copy) =>
    withNumberedIds([project, { ...workspace, workflowDocuments: [] }, knowledgeDocuments[0]])
  expect(contentOf(copy)).toEqual(contentOf(original))
  const files = target.files()
  expect(Object.values(files).sort()).toEqual(Object.values(BOOK_FILES).sort())
  expect(files[copy.workspace.characters[0]!.voiceReference!.audioPath]).toBe('voice')
})

test('what was deleted stays here, unless something still shows it', async () => {
  const lie = (name: string) => `assets/projects/p1/characters/${name}.png`
  const files = ['hero/deleted', 'hero/deleted-but-shown', 'gone/of-a-deleted-card', 'gone/taken-over'].map(lie)
  const book = aFullBook(1)
  book.workspaces.p1!.chapterParallelDocuments[0]!.content = `<img src="${files[1]}"><img src="${files[3]}">`
  const source = await openLibrary(book, Object.fromEntries(files.map((path) => [path, path])))
  const remove = source.db.prepare("INSERT INTO removed_images (project_id, path) VALUES ('p1', ?)")
  for (const path of files.slice(0, 2)) remove.run(path)
  await source.exportBook()
  const target = await openLibrary(aPayload({}, { projects: [], workspaces: {} }), {})
  await target.importBook({ filePath: source.file })
  expect(Object.values(target.files()).sort()).toEqual([files[3], files[1]])
})

test('a de-AI version of a text that was changed since does not pass for one of today', async () => {
  const { store, db, exportBook, importBook } = await openLibrary()
  await store.writeChapter('p1', 'c2', { content: '<p>她没有死</p>' })
  await exportBook()
  const { project, workspace } = await importBook()
  expect(listOutdated(db, project.id).humanized).toEqual([workspace.chapters[1]?.id])

  await store.writeChapter('p1', 'c2', { humanizedContent: '<p>她还活着</p>' })
  expect(listOutdated(db, 'p1').humanized).toEqual([])
  await importBook({ ...overwriting('chapters'), targetProjectId: 'p1' })
  expect(listOutdated(db, 'p1').humanized).toEqual(['c2'])
})

test('a plot that comes back finds its chapter again, and one that stood there takes none', async () => {
  const titles = ['第1章：渡口', '第2章：码头']
  const outlineItems = titles.map((title, at) => anOutlineItem({ id: `o${at}`, title }))
  const chapters = titles.map((title, at) =>
    aChapter({ id: `c${at}`, title, outlineItemId: `o${at}`, content: '<p>船开了。</p>' }),
  )
  const { exportBook, importBook, edit } = await openLibrary(aPayload({ outlineItems, chapters }), {})
  await exportBook()
  await edit((held) => ({
    outlineItems: held.outlineItems.slice(0, 1),
    chapters: held.chapters.map((chapter) => ({ ...chapter, outlineItemId: '' })),
  }))
  const { workspace } = await importBook({ ...overwriting('outline'), targetProjectId: 'p1' })
  const told = workspace.chapters.map((chapter) => bookOf(workspace).itemOf(chapter)?.title)
  expect(told).toEqual([undefined, '第2章：码头'])
})

test('works that the project has not chosen go along with their documents that are filed there', async () => {
  const book = aFullBook(1)
  const source = await openLibrary({
    ...book,
    projects: book.projects.map((project) => ({ ...project, selectedReferenceWorkIds: [] })),
    knowledgeDocuments: book.knowledgeDocuments.map((document) => ({ ...document, projectId: 'p1' })),
  })
  await source.exportBook()
  const target = await openLibrary(aPayload({}, { projects: [], workspaces: {} }), {})
  await target.importBook({ filePath: source.file })
  expect(Object.values(target.files())).toContain('reference text')
  expect((await target.stored()).referenceWorks).toMatchObject([{ id: 'w1' }])
})

test('what was borrowed becomes its own, and the works that a fusion board is built on go along', async () => {
  const [borrowed, another] = ['p8', 'p9'].map((id) => `assets/projects/${id}/characters/guest/1.png`)
  const { workspaces, ...book } = aFullBook(1)
  const [chapter] = workspaces.p1!.chapters
  const board = createFusionWorkspaceState({
    ...{ projectKind: 'short-drama', targetEpisodeCount: 10, targetPlatform: '', dramaMode: 'domestic' },
    selectedReferenceWorkIds: ['w1'],
  })
  const payload: WorkspacePayload = {
    ...book,
    projects: book.projects.map((project) => ({ ...project, selectedReferenceWorkIds: [] })),
    workspaces: {
      p1: {
        ...workspaces.p1!,
        fusionWorkspace: board,
        characters: [aCharacter({ id: 'hero', characterImages: [PORTRAIT, borrowed!, another!] })],
        chapters: [
          {
            ...chapter!,
            assetAssociationOverrides: {
              ...chapter!.assetAssociationOverrides,
              temporaryImages: [{ id: 't', name: '客人', path: borrowed!, createdAt: '' }],
            },
          },
        ],
      },
    },
  }
  const source = await openLibrary(payload, { ...BOOK_FILES, [borrowed!]: 'guest', [another!]: 'other' })
  await source.exportBook()
  const target = await openLibrary(aPayload({}, { projects: [], workspaces: {} }), {})
  const { project, workspace } = await target.importBook({ filePath: source.file })
  const [hero] = workspace.characters
  const files = target.files()
  expect(hero?.characterImages.map((path) => files[path])).toEqual(['portrait', 'guest', 'other'])
  const folder = `assets/projects/${project.id}/characters/${hero?.id}/`
  expect(hero?.characterImages.filter((path) => !path.startsWith(folder))).toEqual([])
  const [added] = workspace.chapters[0]!.assetAssociationOverrides.temporaryImages
  expect([added?.path, files['reference-novels/w1.txt']]).toEqual([hero?.characterImages[1], 'reference text'])
  expect((await target.stored()).referenceWorks).toMatchObject([{ id: 'w1' }])
})

test('on its own machine a copy takes nothing from the original, and doubles nothing of the library', async () => {
  const { exportBook, importBook, stored, files } = await openLibrary()
  const before = await stored()
  await exportBook()
  const copy = await importBook()
  const bare = await importBook({ modules: ['props'] })
  const after = await stored()
  expect(after.workspaces.p1).toEqual(before.workspaces.p1)
  // Nothing else tells the two apart in a list.
  expect(copy.project.lastEdited).not.toBe(before.projects[0]?.lastEdited)
  expect(after.referenceWorks).toEqual(before.referenceWorks)
  expect(after.knowledgeDocuments).toEqual(expect.arrayContaining(before.knowledgeDocuments))
  expect([after.knowledgeDocuments.length, copy.knowledgeDocuments.length]).toEqual([3, 1])
  expect(bare).toMatchObject({
    project: { title: '雾港来信', genre: '未分类' },
    workspace: { chapters: [], propItems: [{}] },
  })
  expect(Object.keys(files()).filter((path) => path.includes(bare.project.id))).toEqual([])
})

test('an overwrite restores the chosen modules, keeps replaced texts, and leaves the rest', async () => {
  const { dataDirectory, store, exportBook, importBook, edit, files } = await openLibrary()
  await store.rewriteProject('p1', (held) => {
    const chapters = [...held.workspace.chapters, aChapter({ id: 'blank' })]
    return { ...held, workspace: { ...held.workspace, chapters } }
  })
  await exportBook()
  await store.writeChapter('p1', 'c1', { content: '<p>改过</p>' })
  await store.writeChapter('p1', 'blank', { content: '<p>后来写的</p>' })
  await edit(({ characters }) => ({
    characters: characters.with(0, { ...characters[0]!, name: '改名', characterImages: [] }),
  }))
  rmSync(join(dataDirectory, PORTRAIT))

  const { workspace } = await importBook(overwriting('chapters'))
  expect([workspace.chapters[0]?.content, workspace.chapters[3]?.content]).toEqual([
    '<p>正文<strong>1</strong></p>',
    '<p>后来写的</p>',
  ])
  expect(workspace).toMatchObject({
    chapterVersions: [
      { chapterId: 'c1', content: '<p>改过</p>' },
      { chapterId: 'c1', id: 'version' },
    ],
    chapterParallelDocuments: [{ chapterId: 'c1' }],
    characters: [{ name: '改名', characterImages: [] }, {}],
  })
  expect(files()[PORTRAIT]).toBeUndefined()

  expect((await importBook(overwriting('characters'))).workspace.characters[0]?.characterImages).toEqual([PORTRAIT])
  writeFiles(dataDirectory, { [PORTRAIT]: 'repainted' })
  await store.writeChapter('p1', 'c1', { content: '<p>又改过</p>' })
  const whole = await importBook({ mode: 'overwrite-project' })
  expect(whole.workspace.chapterVersions.map(({ content }) => content)).toEqual([
    '<p>又改过</p>',
    '<p>改过</p>',
    '<p>旧稿</p>',
  ])
  expect(whole.knowledgeDocuments.map(({ id }) => id)).toContain('fact')
  expect(files()).toEqual(BOOK_FILES)
})

test('an overwrite of a copy finds its chapters, cards and volumes, though these have ids of their own', async () => {
  const { store, exportBook, importBook } = await openLibrary()
  await exportBook()
  const copy = await importBook()
  const { id: targetProjectId } = copy.project
  const chapterId = copy.workspace.chapters[0]!.id
  await store.writeChapter(targetProjectId, chapterId, { content: '<p>在另一台机器上写的</p>' })
  const { workspace } = await importBook({ ...overwriting('characters', 'outline', 'chapters'), targetProjectId })
  const idsOf = (book: ProjectWorkspace) =>
    [book.characters, book.organizations, book.outlineVolumes, book.outlineItems, book.chapters].map((records) =>
      records.map(({ id }) => id),
    )
  expect(idsOf(workspace)).toEqual(idsOf(copy.workspace))
  expect(workspace.chapters).toEqual(copy.workspace.chapters)
  expect(workspace.chapterVersions).toMatchObject([
    { chapterId, content: '<p>在另一台机器上写的</p>' },
    { chapterId, content: '<p>旧稿</p>' },
  ])
})

test('a book that comes back from another machine doubles nothing, and brings what was added there', async () => {
  const here = await openLibrary()
  const question = { id: 'question', role: 'user', content: '她会回来吗？' }
  const { messages, globalAssistantSessions, activeGlobalAssistantSessionId, aiRuns } = aWorkspace({
    aiRuns: [{ id: 'run', task: 'chapter-memo', startedAt: '2031-01-01T00:00:00.000Z' }],
    globalAssistantSessions: [{ id: 'talk', messages: [question] }],
  })
  await here.edit(() => ({
    ...{ messages, globalAssistantSessions, activeGlobalAssistantSessionId, aiRuns },
    worldviewEntries: aWorkspace({ worldviewEntries: [{ id: 'tide', title: '潮汐' }] }).worldviewEntries,
  }))
  const before = (await here.store.readProject('p1', WHOLE))!.workspace
  await here.exportBook()
  const there = await openLibrary(aPayload({}, { projects: [], workspaces: {} }), {})
  const { project, workspace } = await there.importBook({ filePath: here.file })
  const [talk] = workspace.globalAssistantSessions
  const answered = {
    ...talk!,
    messages: [...talk!.messages, { id: 'answer', role: 'assistant' as const, content: '会。' }],
  }
  await there.store.rewriteProject(project.id, (held) => ({
    ...held,
    workspace: { ...held.workspace, messages: answered.messages, globalAssistantSessions: [answered] },
  }))

  for (const content of ['<p>路上改的</p>', '<p>又改过</p>']) {
    await there.store.rewriteProject(project.id, (held) => ({
      ...held,
      workspace: {
        ...held.workspace,
        chapterParallelDocuments: held.workspace.chapterParallelDocuments.map((document) => ({ ...document, content })),
      },
    }))
    await there.channels.invoke('exportProjectArchive', { projectId: project.id })
    const back = await here.importBook({ mode: 'overwrite-project', filePath: there.file })
    const idsOf = ({ aiRuns, globalAssistantSessions, plotThreads, worldviewEntries }: ProjectWorkspace) =>
      [aiRuns, globalAssistantSessions, plotThreads, worldviewEntries].map((records) => records.map(({ id }) => id))
    expect(idsOf(back.workspace)).toEqual(idsOf(before))
    expect(back.workspace.messages.map(({ content }) => content)).toEqual(['她会回来吗？', '会。'])
    const [{ title }] = before.chapterParallelDocuments as [ChapterParallelDocument]
    expect(back.workspace.chapterParallelDocuments.filter((document) => document.title === title)).toMatchObject([
      { id: 'storyboard', content },
    ])
  }
  expect(here.dialogs.message).not.toHaveBeenCalled()
})

test('chapters that were renumbered on another machine are still the same ones', async () => {
  const here = await openLibrary()
  await here.exportBook()
  const there = await openLibrary(aPayload({}, { projects: [], workspaces: {} }), {})
  const { project, workspace } = await there.importBook({ filePath: here.file })
  await there.store.writeChapter(project.id, workspace.chapters[0]!.id, { content: '<p>路上改的</p>' })
  await there.store.rewriteProject(project.id, (held) => {
    const renumbered = held.workspace.chapters.map((chapter, at) => ({ ...chapter, title: `第${at + 2}章：夜渡` }))
    const first = aChapter({
      id: 'prologue',
      title: '第1章：夜渡',
      volumeId: renumbered[0]!.volumeId,
      content: '<p>新</p>',
    })
    return { ...held, workspace: { ...held.workspace, chapters: [first, ...renumbered] } }
  })
  await there.channels.invoke('exportProjectArchive', { projectId: project.id })
  const back = await here.importBook({ mode: 'overwrite-project', filePath: there.file })
  expect(back.workspace.chapters).toMatchObject([
    { title: '第1章：夜渡', content: '<p>新</p>' },
    { id: 'c1', title: '第2章：夜渡', content: '<p>路上改的</p>' },
    { id: 'c2', title: '第3章：夜渡' },
    { id: 'c3', title: '第4章：夜渡' },
  ])
  expect(back.workspace.chapterVersions).toHaveLength(2)
  expect(here.dialogs.message).not.toHaveBeenCalled()
})

test('an overwrite names what it removes and asks, and tells afterwards which chapters have gone', async () => {
  const { store, dialogs, exportBook, importFrom, importBook, edit, everything } = await openLibrary()
  await exportBook()
  await edit((held) => ({
    chapters: [...held.chapters, aChapter({ id: 'new', content: '<p>新</p>' }), aChapter({ id: 'blank' })],
    characters: [
      { ...held.characters[0]!, characterImages: [PORTRAIT, PORTRAIT.replace('1', '2')] },
      ...held.characters.slice(1),
      aCharacter({ id: 'guest', name: '顾舟' }),
    ],
    characterRelationships: [
      ...held.characterRelationships,
      { ...held.characterRelationships[0]!, id: 'debt', fromCharacterId: 'rival', toCharacterId: 'guest' },
    ],
    plotThreads: [...held.plotThreads, { ...held.plotThreads[0]!, id: 'oath', title: '旧誓' }],
    sceneFamilies: [],
  }))
  await store.rewriteWorkspace((library) => ({
    ...library,
    knowledgeDocuments: [
      ...(library.knowledgeDocuments ?? []),
      aKnowledgeDocument({ id: 'rule', title: '没有人会飞' }),
    ],
  }))
  const before = everything()
  dialogs.message.mockResolvedValueOnce(0)
  expect(await importFrom(overwriting('relations', 'chapters', 'plotThreads', 'knowledgeDocuments'))).toEqual({
    success: false,
    canceled: true,
  })
  expect(everything()).toEqual(before)
  const detail =
    '章节：第1章：开篇\n剧情线索：旧誓\n角色：顾舟\n关系：苏然与顾舟\n知识文档：没有人会飞\n图片：林晚 1 张'
  expect(dialogs.message).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ detail }))

  const afterOverwrite = vi.fn(async () => {})
  store.steps.add('team', { afterOverwrite })
  await importBook(overwriting('scenes', 'outline'))
  await importBook({ mode: 'overwrite-project', targetProjectId: 'p1' })
  expect(dialogs.message).toHaveBeenCalledTimes(2)
  expect(afterOverwrite).toHaveBeenCalledExactlyOnceWith('p1', ['new', 'blank'])
})

test('what is made while an overwrite asks and unpacks stays beside what it restores', async () => {
  const { dialogs, exportBook, importBook, edit } = await openLibrary()
  await exportBook()
  await edit((held) => ({ characters: [...held.characters, aCharacter({ id: 'guest', name: '顾舟' })] }))
  const picture = PORTRAIT.replace('1', '2')
  dialogs.message.mockImplementationOnce(async () => {
    await edit((held) => ({
      chapters: [...held.chapters, aChapter({ id: 'new', title: '新的一章', content: '<p>新</p>' })],
      characters: [
        { ...held.characters[0]!, characterImages: [PORTRAIT, picture] },
        ...held.characters.slice(1),
        aCharacter({ id: 'found', name: '苏眉' }),
      ],
    }))
    return 1
  })
  const { workspace } = await importBook({ mode: 'overwrite-project', targetProjectId: 'p1' })
  expect(workspace.chapters.at(-1)).toMatchObject({ id: 'new', content: '<p>新</p>' })
  expect(workspace.characters[0]?.characterImages).toEqual([PORTRAIT, picture])
  expect(workspace.characters.map(({ id }) => id)).toEqual(expect.arrayContaining(['found']))
  expect(workspace.characters.map(({ id }) => id)).not.toContain('guest')
})

test('an overwrite of everything takes no conversation, run, version or storyboard of a chapter that stays', async () => {
  const { exportBook, importBook, edit } = await openLibrary()
  await exportBook()
  const messages = [{ id: 'question', role: 'user', content: '她会回来吗？' }]
  const { aiRuns, ...talk } = aWorkspace({
    aiRuns: [{ id: 'run', result: '另一个结尾' }],
    globalAssistantSessions: [{ id: 'talk', messages }],
  })
  const { globalAssistantSessions, activeGlobalAssistantSessionId } = talk
  await edit(({ chapters, chapterVersions }) => ({
    aiRuns,
    globalAssistantSessions,
    activeGlobalAssistantSessionId,
    messages: talk.messages,
    chapters: [...chapters, aChapter({ id: 'new' })],
    chapterVersions: [aVersion({ id: 'later' }), aVersion({ id: 'orphan', chapterId: 'new' }), ...chapterVersions],
    chapterParallelDocuments: [
      aParallelDocument({ id: 'storyboard', title: '分镜', content: '<p>改过的分镜</p>' }),
      aParallelDocument({ id: 'second', skillId: 'fine' }),
    ],
  }))
  const { workspace } = await importBook({ mode: 'overwrite-project' })
  expect(workspace).toMatchObject({ aiRuns: [{ id: 'run' }], activeGlobalAssistantSessionId: 'talk', messages })
  expect(workspace.chapterVersions.map(({ id }) => id)).toEqual(['later', 'version'])
  const documents = workspace.chapterParallelDocuments.map(({ title, content }) => `${title} ${content}`)
  expect(documents.sort()).toEqual([
    '分镜（冲突副本） <p>改过的分镜</p>',
    '拆分稿 · fine <p>分镜</p>',
    '拆分稿 · shot-list <p>分镜</p>',
  ])
})

test('volumes and characters that an overwrite removes take no chapter and no prop with them', async () => {
  const { exportBook, importBook, edit } = await openLibrary()
  await exportBook()
  await edit((held) => ({
    outlineVolumes: [...held.outlineVolumes, aVolume({ id: 'later', title: '归航' })],
    outlineItems: [...held.outlineItems, anOutlineItem({ id: 'plan', volumeId: 'later' })],
    chapters: [
      ...held.chapters,
      aChapter({ id: 'new', volumeId: 'later', outlineItemId: 'plan', content: '<p>新</p>' }),
    ],
    chapterVersions: [aVersion({ id: 'draft', chapterId: 'new' })],
    characters: [...held.characters, aCharacter({ id: 'guest' })],
    characterRelationships: held.characterRelationships.map((tie) => ({ ...tie, toCharacterId: 'guest' })),
    propItems: held.propItems.map((prop) => ({ ...prop, characterId: 'guest', characterIds: ['guest'] })),
  }))
  const { workspace } = await importBook(overwriting('outline', 'characters'))
  expect(workspace).toMatchObject({
    outlineVolumes: [{}, { id: 'later', title: '归航' }],
    chapters: [{}, {}, {}, { content: '<p>新</p>', volumeId: 'later', outlineItemId: '' }],
    chapterVersions: [{ id: 'draft' }, { id: 'version' }],
    propItems: [{ characterIds: [] }],
  })
})

const MANIFEST = { app: '砚舟写作', projectId: 'p', projectTitle: '来客' }
const LINK = 'assets/projects/p/misc/link'

/** The writer refuses bad names, so "~" stands for a dot and "^" for a slash until the archive is complete. */
async function anArchive(entries: Record<string, unknown>): Promise<Buffer> {
  const zip = new ZipFile()
  const all = { 'manifest.json': MANIFEST, 'project.json': { id: 'p', title: '来客' }, ...entries }
  for (const [name, value] of Object.entries(all)) {
    const content = Buffer.from(typeof value === 'string' ? value : JSON.stringify(value))
    zip.addBuffer(content, name, { mode: name === LINK ? 0o120777 : 0o100644 })
  }
  zip.end()
  let bytes = (await buffer(zip.outputStream)).toString('latin1')
  for (const name of Object.keys(all)) bytes = bytes.replaceAll(name, name.replaceAll('~', '.').replaceAll('^', '/'))
  return Buffer.from(bytes, 'latin1')
}

/** With a field of the last entry's directory record changed. */
async function withListed(offset: number, value: number): Promise<Buffer> {
  const bytes = await anArchive({
    'assets/projects/p/misc/a': 'sound',
    'assets/projects/p/misc/b': 'x'.repeat(2 ** 22),
  })
  bytes.writeUInt32LE(value, bytes.lastIndexOf('PK\x01\x02') + offset)
  return bytes
}

test.each<[string, () => Promise<Buffer | string>, string]>([
  ['is no zip', async () => 'plain text, and long enough for a directory', '不是 zip'],
  ['is cut in half', async () => (await anArchive({})).subarray(0, 150), '不是 zip'],
  ['is of another program', () => anArchive({ 'manifest.json': { ...MANIFEST, app: 'x' } }), '缺少 manifest.json'],
  ['holds broken JSON', () => anArchive({ 'workspace/chapters.json': '[{' }), '已损坏：workspace/chapters.json'],
  ['holds no list where one belongs', () => anArchive({ 'workspace/outline.json': { outlineItems: 1 } }), '已损坏'],
  [
    'is blown up',
    () => anArchive({ 'workspace/chapters.json': `[${' '.repeat(2 ** 26)}]` }),
    '过大，无法读取：workspace/chapters.json',
  ],
  [
    'is blown up in several places',
    () => {
      const blank = `[${' '.repeat(2 ** 24)}]`
      return anArchive({ 'project.json': blank, 'workspace/outline.json': blank, 'workspace/chapters.json': blank })
    },
    '过大，无法读取',
  ],
  ['would fill the disk', () => withListed(24, 2 ** 31), '占满磁盘'],
  ['has a wrong checksum', () => withListed(16, 1), '已损坏：assets/projects/p/misc/b'],
  ['inflates beyond its listed size', () => withListed(24, 10), '已损坏：assets/projects/p/misc/b'],
])('an archive that %s changes nothing', async (_, build, error) => {
  const { file, importFrom, everything } = await openLibrary()
  writeFileSync(file, await build())
  const before = everything()
  for (const mode of ['new-project', 'overwrite-project'] as const) {
    expect(await importFrom({ mode })).toEqual({
      success: false,
      canceled: false,
      error: expect.stringContaining(error),
    })
  }
  expect(everything()).toEqual(before)
})

test('a hostile archive writes only into its own folder, and replaces no file of others', async () => {
  const { file, importBook, stored, dataDirectory } = await openLibrary()
  const outside = join(temporaryDirectory(), 'x')
  const archive = await anArchive({
    'assets/projects/p/~~/~~/~~/~~/x': 'climbs',
    [outside.replaceAll('/', '^')]: 'absolute',
    [LINK]: '/etc/passwd',
    'workspace/referenceWorks.json': [
      { id: '../y', title: '越界' },
      { id: 'w1', title: '冒名' },
    ],
    'assets/reference-novels/~~/y.txt': 'climbs',
    'assets/reference-novels/w1.txt': 'replaces',
    [PORTRAIT]: 'replaces',
    'assets/projects/p/misc/own': 'own',
    'workspace/scenes.json': [{ id: 's', name: '旧式场景' }],
  })
  writeFileSync(file, archive)
  const { project, workspace } = await importBook()
  const expected = Object.entries({ ...BOOK_FILES, [`assets/projects/${project.id}/misc/own`]: 'own' })
  expect(filesUnder(join(dataDirectory, '..'))).toEqual(
    Object.fromEntries(expected.map(([path, content]) => [`data/${path}`, content])),
  )
  expect(existsSync(outside)).toBe(false)
  expect((await stored()).referenceWorks).toMatchObject([{ id: 'w1', title: '参考书' }])
  expect(workspace.sceneLocations).toMatchObject([{ name: '旧式场景' }])
})

test('an archive that names its project by a path puts no file into the folder of another', async () => {
  const { file, importBook, dataDirectory } = await openLibrary()
  const others = 'assets/projects/p1/misc/new.png'
  writeFileSync(file, await anArchive({ 'project.json': { id: '../../x', title: '来客' }, [others]: 'planted' }))
  await importBook()
  expect(existsSync(join(dataDirectory, others))).toBe(false)
})

test('when the backup or the records cannot be written, new files are taken out again and old ones are not replaced', async () => {
  const { dataDirectory, store, channels, backups, exportBook, importFrom, everything } = await openLibrary()
  await exportBook()
  writeFiles(dataDirectory, { [PORTRAIT]: 'repainted' })
  const before = everything()
  for (const overwrite of [
    () => importFrom({ mode: 'overwrite-project' }),
    () => channels.invoke('backUpBeforeImport', undefined),
  ]) {
    backups.createWorkspaceDatabaseSafetyBackup.mockRejectedValueOnce(new Error('只读'))
    expect(await overwrite()).toMatchObject({ success: false, error: expect.stringContaining('备份') })
  }
  vi.spyOn(store, 'rewriteWorkspace').mockRejectedValue(new Error('磁盘已满'))
  expect(await importFrom()).toMatchObject({ error: '磁盘已满' })
  expect(await importFrom({ mode: 'overwrite-project' })).toMatchObject({ error: '磁盘已满' })
  expect(everything()).toEqual(before)
})

test('a quit ends an export and leaves the older archive; a start removes what a kill left of an import', async () => {
  const { file, dataDirectory, store, steps, exportBook, files } = await openLibrary()
  writeFileSync(file, 'older')
  vi.spyOn(store, 'flushWorkspace').mockImplementationOnce(async () => void steps.finish())
  expect(await exportBook()).toMatchObject({ success: false, error: expect.stringContaining('已中止') })
  expect([readdirSync(join(file, '..')), readFileSync(file, 'utf8')]).toEqual([['book.pvan'], 'older'])

  writeFiles(dataDirectory, {
    'archive-import-v1/half/0': 'waiting',
    'assets/projects/half/covers/1.png': 'moved in',
    'archive-import-v1/p1/0': 'of a project that was written',
  })
  await steps.start()
  expect(files()).toEqual(BOOK_FILES)
})

test('an overwrite that was killed once its records were written gets its files at the next start', async () => {
  const { dataDirectory, store, steps, exportBook, importBook, files } = await openLibrary()
  await exportBook()
  writeFiles(dataDirectory, { [PORTRAIT]: 'repainted' })
  const [staging, killed] = [join(dataDirectory, 'archive-import-v1'), temporaryDirectory()]
  const { rewriteWorkspace } = store
  vi.spyOn(store, 'rewriteWorkspace').mockImplementation(async (...change) => {
    cpSync(staging, join(killed, 'before'), { recursive: true })
    await rewriteWorkspace(...change)
    cpSync(staging, join(killed, 'after'), { recursive: true })
  })
  await importBook({ mode: 'overwrite-project' })
  for (const [moment, portrait] of Object.entries({ before: 'repainted', after: 'portrait' })) {
    writeFiles(dataDirectory, { [PORTRAIT]: 'repainted' })
    cpSync(join(killed, moment), staging, { recursive: true })
    await steps.start()
    expect(files()).toEqual({ ...BOOK_FILES, [PORTRAIT]: portrait })
  }
})

const ENVELOPE = {
  app: 'vessa',
  schemaVersion: '9.0',
  moduleType: 'props',
  compatibilityNote: ' ',
  data: { propItems: [] },
}

test.each<[unknown, object]>([
  [ENVELOPE, { payload: ENVELOPE.data, meta: { isLegacy: false, compatibilityNote: expect.stringContaining('2.x') } }],
  [{ ...ENVELOPE, app: 'x', project: { title: '书' } }, { meta: { isLegacy: true, moduleType: 'project' } }],
  [{ ...ENVELOPE, data: { propItems: {} } }, { error: '导入文件的 propItems 不是列表。' }],
  [[], { error: '导入文件缺少项目信息或项目标题。' }],
  [null, { error: '导入文件不是有效的 JSON 对象。' }],
  [undefined, { error: '文件不是有效的 JSON 格式。' }],
])('reads the JSON file %j', async (value, answer) => {
  const { file, channels } = await openLibrary(aPayload(), {})
  writeFileSync(file, `\uFEFF${JSON.stringify(value) ?? '{'}`)
  expect(await channels.invoke('importJson', undefined)).toMatchObject({ canceled: false, ...answer })
})
