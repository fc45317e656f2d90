import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { writeFiles } from '@main/skills/testing'
import { applyStateDelta } from '@main/story-state/apply-delta'
import { buildStoryStateContext } from '@main/story-state/read'
import { temporaryDirectory } from '@main/support/testing'
import { aMutation, editChapter, openSeededWorkspace } from '@main/workspace/testing'
import { stableVqCanvasSessionPartition } from '@shared/canvas/scope-storage'
import { readStateDelta } from '@shared/story-state/delta'
import { aChapter, aCharacter, aKnowledgeDocument, aPayload, aProject } from '@shared/testing/builders'
import { abridge } from '@shared/workspace/abridged'
import { expect, test, vi } from 'vitest'
import { cleanupPendingProjectSessions } from './pending-sessions'
import { createProjectFiles, type ProjectFilesDeps } from './service'
import { aBook, dumpRows, filesUnder, portraitOf } from './testing'

// One id begins with the other, so whatever matches by prefix takes too much.
const [GONE, KEPT] = ['book7', 'book72']

const filesOf = (id: string) => ({
  [`data/${portraitOf(id)}`]: `portrait of ${id}`,
  [`project-skills/${id}/tone/SKILL.md`]: 'skill',
})

async function openLibrary() {
  const root = temporaryDirectory()
  const ofBook = { sourceType: 'reference-chunk' as const, metadata: { referenceWorkId: 'w1', projectId: GONE } }
  const payload = aPayload(
    {},
    {
      selectedProjectId: GONE,
      projects: [aProject({ id: GONE }), aProject({ id: KEPT })],
      workspaces: { [GONE]: aBook(GONE), [KEPT]: aBook(KEPT) },
      referenceWorks: [{ id: 'w1', title: '参考书' }],
      knowledgeDocuments: [
        aKnowledgeDocument({ id: 'own', projectId: GONE }),
        aKnowledgeDocument({ id: 'other', projectId: KEPT }),
        aKnowledgeDocument({ id: 'library', projectId: GONE, ...ofBook }),
      ],
    },
  )
  const workspace = await openSeededWorkspace(payload, { dataDirectory: join(root, 'data') })
  const { store, channels } = workspace
  writeFiles(root, { ...filesOf(GONE), ...filesOf(KEPT) })
  const cleanDeletedProjectBackups = vi.fn<ProjectFilesDeps['cleanDeletedProjectBackups']>(async () => ({
    warnings: [],
  }))
  const clearRecoverableImages = vi.fn(async (_projectId: string) => {})
  store.steps.add('images', { afterDeletion: ({ projectId }) => clearRecoverableImages(projectId) })
  const projects = createProjectFiles({
    channels,
    workspace: store,
    withSpareRoom: (work) => work(),
    cleanDeletedProjectBackups,
  })
  const db = await store.ensureWorkspaceDb()
  return {
    ...workspace,
    root,
    db,
    projects,
    clearRecoverableImages,
    cleanDeletedProjectBackups,
    rows: () => dumpRows((sql) => db.prepare(sql).all()),
    remove: (projectId = GONE) => channels.invoke('deleteLocalProject', { projectId }),
  }
}

test('a deletion takes all of one project and leaves the rest byte for byte', async () => {
  const { root, db, channels, rows, remove, load, save, stored } = await openLibrary()
  for (const id of [GONE, KEPT]) {
    await channels.invoke('mutateWorkspaceBatch', { mutations: [aMutation(`${id}-c1`, { title: '改过' }, id)] })
    db.exec('CREATE TABLE IF NOT EXISTS added_later (project_id TEXT)')
    db.prepare('INSERT INTO added_later VALUES (?)').run(id)
  }
  const secondWindow = await load('second')
  const before = rows()
  const mentionsIt = (row: string) => new RegExp(`${GONE}(?!2)`).test(row)

  expect(await remove()).toEqual({ success: true, pendingSessionCleanup: false })

  const after = rows()
  expect(after.filter((row) => before.includes(row))).toEqual(before.filter((row) => !mentionsIt(row)))
  expect(after.filter((row) => !before.includes(row)).sort()).toEqual([
    expect.stringMatching(`^app_settings .*"selected_project_id":"${KEPT}"`),
    expect.stringMatching(`^deleted_local_projects .*"${GONE}"`),
    expect.stringMatching(/^knowledge_documents .*"id":"library","project_id":""/),
  ])
  expect(filesUnder(root)).toEqual(filesOf(KEPT))
  expect(channels.events('onWorkspaceSync').at(-1)).toMatchObject({
    projects: [{ id: KEPT }],
    __cloudSyncGeneration: 2,
  })

  expect(await save(secondWindow, 'second')).toMatchObject({ skipped: true })
  const { projects, knowledgeDocuments } = await stored()
  expect([projects.length, knowledgeDocuments?.map(({ id }) => id).sort()]).toEqual([1, ['library', 'other']])
})

test.each(['1.png', '1-0123456789abcdef.png'])(
  'a borrowed picture, saved or not, stops the deletion until it is owned as %s',
  async (name) => {
    const { root, channels, clearRecoverableImages, load, save, stored, remove } = await openLibrary()
    const page = await load('second')
    const guest = aCharacter({ id: 'guest', characterImages: [portraitOf(GONE)] })
    page.workspaces[KEPT]!.characters.push(guest)
    await channels.invoke('publishWorkspaceSync', page, 'second')

    expect(await remove()).toMatchObject({ success: false, error: expect.stringContaining('仍被未删除项目引用') })
    expect(filesUnder(root)).toEqual({ ...filesOf(GONE), ...filesOf(KEPT) })
    expect(clearRecoverableImages).not.toHaveBeenCalled()

    const ownCopy = portraitOf(GONE).replace(GONE, KEPT).replace('1.png', name)
    const show = (picture: string) => {
      guest.characterImages = [picture]
      return save(page, 'second')
    }
    await show(ownCopy)
    // A window that missed the change cannot make it borrow again.
    await show(portraitOf(GONE))
    expect((await stored()).workspaces[KEPT]?.characters.find(({ id }) => id === 'guest')?.characterImages).toEqual([
      ownCopy,
    ])
    expect(await remove()).toMatchObject({ success: true })
    expect(clearRecoverableImages.mock.calls).toEqual([[GONE]])
  },
)

test('a deletion that fails at the records leaves the project its files', async () => {
  const { root, db, remove, rows } = await openLibrary()
  db.exec("CREATE TRIGGER kept BEFORE DELETE ON projects BEGIN SELECT RAISE(ABORT, 'locked'); END")
  const before = rows()
  expect(await remove()).toMatchObject({ success: false, error: expect.stringContaining('locked') })
  expect([rows(), filesUnder(root)]).toEqual([before, { ...filesOf(GONE), ...filesOf(KEPT) }])
})

test.each(['on request', 'at the next start'])('files that cannot go are left over, and go %s', async (moment) => {
  const { root, store, projects, remove } = await openLibrary()
  const link = join(root, 'project-skills', GONE)
  store.steps.add('link', {
    filterLoaded(_db, snapshot) {
      rmSync(link, { recursive: true })
      symlinkSync(root, link)
      return snapshot
    },
  })
  expect(await remove()).toMatchObject({ success: true, warning: expect.stringContaining('可在存储空间中重试') })
  rmSync(link)
  await (moment === 'on request' ? projects.cleanupDeletedProjects([GONE]) : projects.removeLeftovers())
  expect(filesUnder(root)).toEqual(filesOf(KEPT))
})

test('a full disk stops no deletion, and other works keep what is unsaved until there is room', async () => {
  const { root, db, store, channels, load, stored, remove } = await openLibrary()
  const page = await load()
  const guest = aCharacter({ id: 'guest', characterImages: [portraitOf(GONE)] })
  page.workspaces[KEPT]!.characters.push(guest)
  db.pragma('max_page_count = 1')
  const title = '未存'.repeat(10_000)
  editChapter(page, `${KEPT}-c1`, { title }, KEPT)
  await channels.invoke('publishWorkspaceSync', page)
  expect(await remove(), 'an unsaved record borrows').toMatchObject({
    error: expect.stringContaining('仍被未删除项目引用'),
  })

  guest.characterImages = []
  await channels.invoke('publishWorkspaceSync', page)
  expect(await remove()).toEqual({ success: true, pendingSessionCleanup: false })
  expect(filesUnder(root)).toEqual(filesOf(KEPT))
  expect((await stored()).projects.map(({ id }) => id)).toEqual([KEPT])

  db.pragma('max_page_count = 100000')
  await store.flushWorkspace()
  expect((await stored()).workspaces[KEPT]?.chapters[0]?.title).toBe(title)
})

test.each([
  ['goes with the last board that needs it', 'gone', GONE, 0],
  ['stays for another board', 'gone', KEPT, 1],
  ['stays with its book', 'w1', GONE, 1],
])('an adaptation run %s', async (_, workId, otherBoard, left) => {
  const { db, remove } = await openLibrary()
  db.prepare('INSERT INTO adaptation_deconstruction_runs VALUES (?, ?, ?, ?, ?, ?)').run('r', workId, '', '{}', '', '')
  const board = JSON.stringify({ adaptationRunId: 'r' })
  db.prepare('UPDATE project_workspace_settings SET fusion_workspace_json = ? WHERE id IN (?, ?)').run(
    ...[board, GONE, otherBoard],
  )
  expect(await remove()).toMatchObject({ success: true })
  expect(db.prepare('SELECT id FROM adaptation_deconstruction_runs').all()).toHaveLength(left)
})

test('no subject closes anything until every refusal has been made', async () => {
  const { root, store, load, save, remove } = await openLibrary()
  const taken: string[] = []
  let isBusy = true
  store.steps.add('first', {
    lockForDeletion: (_projectId, deletion) => deletion().finally(() => taken.push('unlock')),
    closeForDeletion: () => taken.push('close'),
    afterDeletion: () => Promise.reject(new Error('locked file')),
  })
  store.steps.add('second', {
    refuseDeletion: () => isBusy && Promise.reject(new Error('该项目正在同步')),
    afterDeletion: () => taken.push('after'),
  })
  expect(await remove()).toMatchObject({ success: false, error: '该项目正在同步' })

  isBusy = false
  const page = await load()
  page.workspaces[KEPT]!.characters.push(aCharacter({ id: 'guest', characterImages: [portraitOf(GONE)] }))
  await save(page)
  expect(await remove()).toMatchObject({ success: false })
  expect(taken).toEqual(['unlock', 'unlock'])
  expect(filesUnder(root)).toEqual({ ...filesOf(GONE), ...filesOf(KEPT) })

  expect(await remove(KEPT)).toMatchObject({ success: true })
  expect(taken.slice(2)).toEqual(['close', 'after', 'unlock'])
})

test('the text of a deleted project is in neither the database file nor its log', async () => {
  const { dataDirectory, store, remove } = await openLibrary()
  await store.writeChapter(GONE, `${GONE}-c1`, { content: '<p>不可告人</p>' })
  await remove()
  const files = ['workspace.db', 'workspace.db-wal']
  expect(files.filter((name) => readFileSync(join(dataDirectory, name)).includes('不可告人'))).toEqual([])
})

test('no project id takes the pictures of the cover workbench along', async () => {
  const { root, remove } = await openLibrary()
  const cover = 'data/assets/projects/global/covers/1.png'
  writeFiles(root, { [cover]: 'cover' })
  await remove('global')
  expect(existsSync(join(root, cover))).toBe(true)
})

test('a bad id or a link on a late path stops the deletion before anything goes', async () => {
  const { root, rows, remove } = await openLibrary()
  const outside = writeFiles(temporaryDirectory(), { [`${GONE}/photo.png`]: 'not ours' })
  mkdirSync(join(root, 'data/tidewren-canvas'))
  symlinkSync(outside, join(root, 'data/tidewren-canvas/outputs'))
  const before = [rows(), filesUnder(root), filesUnder(outside)]

  for (const id of ['', '..', `../${KEPT}`, '-a', 'a'.repeat(129)]) {
    expect(await remove(id)).toMatchObject({ success: false, error: '项目 ID 无效' })
  }
  expect(await remove()).toMatchObject({ success: false, error: '项目资源路径包含符号链接，已停止清理' })
  expect([rows(), filesUnder(root), filesUnder(outside)]).toEqual(before)
})

test('sessions wait for the next start, leftovers go on request, and backups only ever warn', async () => {
  const { root, dataDirectory, channels, projects, cleanDeletedProjectBackups, remove } = await openLibrary()
  const session = (projectId: string) => `Partitions/${stableVqCanvasSessionPartition({ projectId }).slice(8)}/Cookies`
  const ofLiveProject = {
    [session(KEPT)]: 'cookies',
    [`project-session-cleanup-v1/${KEPT}.json`]: JSON.stringify({ version: 1, projectId: KEPT, chapterIds: [] }),
  }
  writeFiles(root, { [session(GONE)]: 'cookies', ...ofLiveProject })
  cleanDeletedProjectBackups.mockRejectedValue(new Error('disk'))

  expect(await remove()).toEqual({
    success: true,
    pendingSessionCleanup: true,
    warning: '项目已删除，部分专属备份未清理，可在存储空间中重试。',
  })
  expect(existsSync(join(root, session(GONE)))).toBe(true)

  writeFiles(root, filesOf(GONE))
  expect(await projects.cleanupDeletedProjects([KEPT, GONE])).toEqual({
    deletedProjectIds: [GONE],
    warnings: [`已删除项目 ${KEPT} 清理失败：该项目未确认删除，不能清理项目文件`],
    pendingSessionCleanup: true,
  })
  expect(channels.events('onWorkspaceSync')).toHaveLength(1)

  expect(await cleanupPendingProjectSessions(dataDirectory)).toEqual({ cleaned: 1, pending: 1 })
  expect(filesUnder(root)).toEqual({ ...filesOf(KEPT), ...ofLiveProject })
})

test('what only the borrower knows of is brought before it is copied', async () => {
  const { root, store, channels } = await openLibrary()
  const bring = (path: string) => writeFiles(root, { [`data/assets/projects/${path}`]: 'lent' })
  store.steps.add('files', {
    async beforeProjectFilesRead(projectId) {
      if (projectId === KEPT) bring('away/characters/lin/1.png')
      return []
    },
  })
  const entityIds: [string, string][] = [['lin', 'hero']]
  const request = { fromProjectId: 'away', toProjectId: KEPT, entityIds, joins: true }
  expect(await channels.invoke('copyProjectAssets', request)).toEqual({ success: true, copied: true })
  expect(filesUnder(root)).toMatchObject({ [`data/assets/projects/${KEPT}/characters/hero/1.png`]: 'lent' })
})

test('the story state of a copy comes with its first save, and stands with its own chapters', async () => {
  const { db, channels, rows, load, save } = await openLibrary()
  const told = readStateDelta({
    characters_updated: [{ character_id: '沈砚', changes: { location: { to: '桥洞' } } }],
    relationships_delta: [{ relationship_id: '旧债', participants: ['沈砚', '老周'] }],
    foreshadowing_delta: { planted: [{ id: '刻字', type: '物件', description: '剑上的刻字', method: '细节' }] },
  })
  const isOfFormerText = { text: '另一稿' }
  applyStateDelta(db, GONE, 1, told)
  applyStateDelta(db, GONE, 2, readStateDelta({ timeline: { events: ['进城'] } }), isOfFormerText)
  db.exec(`INSERT INTO story_embeddings
    VALUES ('s1', '${GONE}', 'chapter_segment', '${GONE}-c2', 2, '进城', x'0000803f', '')`)

  const book = { ...aBook('copy'), characters: [] }
  const entityIds = ['c1', 'c2'].map((id) => [`${GONE}-${id}`, `copy-${id}`] as [string, string])
  await channels.invoke('copyProjectAssets', { fromProjectId: GONE, toProjectId: 'copy', entityIds })
  const page = await load()
  page.projects.push(aProject({ id: 'copy' }))
  page.workspaces.copy = book
  const before = rows()
  db.exec("CREATE TRIGGER full BEFORE INSERT ON projects BEGIN SELECT RAISE(ABORT, 'full'); END")
  expect(await channels.invoke('saveWorkspace', page)).toMatchObject({ success: false })
  expect(rows()).toEqual(before)
  db.exec('DROP TRIGGER full')
  await save(page)

  const state = buildStoryStateContext(db, GONE)
  expect(state).toMatchObject({
    characterStates: [{ location: '桥洞' }],
    recentTimeline: [{}, {}],
    untoldChapters: [{ place: 2 }],
  })
  expect(buildStoryStateContext(db, 'copy')).toEqual(state)
  expect(rows().filter((row) => row.startsWith('story_embeddings'))).toEqual([
    expect.stringContaining(`"${GONE}-c2"`),
    expect.stringContaining('"copy-c2"'),
  ])
  book.chapters.shift()
  await save(page)
  expect(buildStoryStateContext(db, 'copy')).toMatchObject({
    characterStates: [],
    recentTimeline: [{ chapterIndex: 1, events: ['进城'] }],
  })
  expect(buildStoryStateContext(db, GONE)).toEqual(state)
})

test('the copy channel refuses malformed requests', async () => {
  const { channels } = await openLibrary()
  const copy = (request: object) =>
    channels.invoke('copyProjectAssets', { fromProjectId: GONE, toProjectId: 'new', ...request })
  expect(await copy({ toProjectId: ' ' })).toMatchObject({ error: '缺少源作品或目标作品 ID' })
  expect(await copy({ entityIds: [['a']] })).toMatchObject({ error: '复制作品的资源标识映射无效' })
  expect(await copy({ toProjectId: '../new' })).toMatchObject({ error: '复制作品的项目 ID 无效' })
})

test.each(['reload', 'quit'])('a %s before the page has heard of a deletion keeps its last changes', async (end) => {
  const { store, channels, remove, load, stored } = await openLibrary()
  const loaded = await load()
  await remove()

  const page = { ...loaded, workspaces: { ...loaded.workspaces, [KEPT]: structuredClone(loaded.workspaces[KEPT]!) } }
  editChapter(page, `${KEPT}-c1`, { title: '新标题', content: '<p>较早</p>' }, KEPT)
  page.workspaces[KEPT]!.chapters.push(aChapter({ id: 'new', content: '<p>新章</p>' }))
  await channels.invoke('publishWorkspaceSync', abridge(page, loaded))
  const mutations = [aMutation(`${KEPT}-c1`, { content: '<p>较晚</p>' }, KEPT)]
  await channels.invoke('mutateWorkspaceBatch', { mutations })
  await (end === 'quit' ? store.flushWorkspaceOnQuit() : load())

  const { projects, workspaces, knowledgeDocuments, selectedProjectId } = await stored()
  expect(workspaces[KEPT]?.chapters).toMatchObject([
    { title: '新标题', content: '<p>较晚</p>' },
    { content: '<p>正文2</p>' },
    { content: '<p>新章</p>' },
  ])
  expect([projects.map(({ id }) => id), selectedProjectId]).toEqual([[KEPT], KEPT])
  expect(knowledgeDocuments.map(({ id }) => id).sort()).toEqual(['library', 'other'])
})

test('what a page sent before it heard of a deletion never undoes what it saved afterwards', async () => {
  const { channels, remove, load, save } = await openLibrary()
  const page = await load()
  await remove()
  editChapter(page, `${KEPT}-c1`, { title: '改了又改回' }, KEPT)
  await channels.invoke('publishWorkspaceSync', page)
  const replaced = channels.events('onWorkspaceSync').at(-1)!
  await save(replaced)
  expect((await load()).workspaces[KEPT]?.chapters[0]?.title).toBe(replaced.workspaces[KEPT]?.chapters[0]?.title)
})
