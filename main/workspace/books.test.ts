import { readFileSync, writeFileSync } from 'node:fs'
import { openDatabase } from '@main/support/sqlite'
import { temporaryDirectory } from '@main/support/testing'
import { aChapter, aCharacter, aPayload, aProject, aWorkspace } from '@shared/testing/builders'
import { normalizeWorkspacePayload } from '@shared/workspace/payload'
import type { WorkspacePayload } from '@shared/workspace/types'
import { expect, onTestFinished, test, vi } from 'vitest'
import { getWorkspaceDbPath } from './paths'
import { accepted, openSeededWorkspace, openTestWorkspace } from './testing'

const bookOf = (id: string) =>
  aWorkspace({
    characterUnifiedPrefix: `${id}的画风`,
    chapters: [aChapter({ id: `${id}-c`, content: `<p>${id}的正文</p>` })],
    characters: [aCharacter({ id: `${id}-r`, name: '林晚' })],
  })

/** Three books, of which a page has opened the first. */
async function openShelf() {
  const ids = ['p1', 'p2', 'p3']
  const workspace = await openSeededWorkspace(
    aPayload(
      {},
      {
        selectedProjectId: 'p1',
        projects: ids.map((id) => aProject({ id })),
        workspaces: Object.fromEntries(ids.map((id) => [id, bookOf(id)])),
      },
    ),
    { isWindowOpen: (windowId) => windowId !== 'seeding' },
  )
  const before = await workspace.stored()
  const answer = accepted(await workspace.channels.invoke('loadWorkspace', { books: [] }))
  const page = { ...normalizeWorkspacePayload(answer.payload), __cloudSyncGeneration: answer.cloudSyncGeneration }

  async function bring(projectId: string): Promise<WorkspacePayload> {
    const given = accepted(
      await workspace.channels.invoke('loadWorkspace', { partial: true, projectId, opens: true }),
    ).payload
    return { ...page, workspaces: { ...page.workspaces, ...normalizeWorkspacePayload(given).workspaces } }
  }
  return { ...workspace, before, page, bring }
}

const renamed = (payload: WorkspacePayload, projectId: string, name: string): WorkspacePayload => {
  const book = payload.workspaces[projectId]!
  const characters = book.characters.map((character) => ({ ...character, name }))
  return { ...payload, workspaces: { ...payload.workspaces, [projectId]: { ...book, characters } } }
}

test('a book opens on a full disk though another one has changes that wait for room', async () => {
  const { store, channels, page, bring } = await openShelf()
  const db = await store.ensureWorkspaceDb()
  const changed = renamed(page, 'p1', '林夜'.repeat(10_000))
  db.pragma('max_page_count = 1')
  await channels.invoke('publishWorkspaceSync', changed)
  expect(Object.keys((await bring('p2')).workspaces)).toEqual(['p1', 'p2'])

  db.pragma('max_page_count = 100000')
  await store.flushWorkspace()
  expect((await store.readProject('p1'))?.workspace.characters).toEqual(changed.workspaces.p1?.characters)
})

test('a page that holds one book lists all, and its saves leave the others as they are', async () => {
  const { page, save, stored, before } = await openShelf()
  expect(Object.keys(page.workspaces)).toEqual(['p1'])
  expect(page.projects.map(({ wordCount }) => wordCount)).toEqual(before.projects.map(({ wordCount }) => wordCount))

  const projects = page.projects.map((project) => (project.id === 'p2' ? { ...project, title: '新名' } : project))
  await save(renamed({ ...page, projects }, 'p1', '林夜'))
  const after = await stored()
  expect(after.workspaces).toEqual(renamed(before, 'p1', '林夜').workspaces)
  expect(after.projects.map(({ title }) => title)).toEqual([
    before.projects[0]?.title,
    '新名',
    before.projects[2]?.title,
  ])
})

test('a book that came later is saved against what it came with', async () => {
  const { bring, save, stored, store } = await openShelf()
  const opened = await bring('p2')
  const db = await store.ensureWorkspaceDb()
  db.exec("UPDATE characters SET role = '反派' WHERE id = 'p2-r'")
  await save(renamed(opened, 'p2', '林夜'))
  expect((await stored()).workspaces.p2?.characters).toMatchObject([{ name: '林夜', role: '反派' }])
})

test('records that go into a book as it comes say nothing of the rest', async () => {
  const { page, bring, channels, save, stored } = await openShelf()
  const opened = await bring('p2')
  const { chapters, ...book } = opened.workspaces.p2!
  const found = [...chapters, aChapter({ id: 'found', title: '找回的正文' })]
  const { __cloudSyncGeneration, __coldChapterIds } = opened
  const records = { __cloudSyncGeneration, __coldChapterIds, workspaces: { p2: { chapters: found } } }
  accepted(await channels.invoke('saveWorkspace', records as unknown as WorkspacePayload))

  // Another page has written since.
  const other = accepted(await channels.invoke('loadWorkspace', { books: ['p2'] }, 'window-2')).payload
  await save(renamed(other, 'p2', '沈舟'), 'window-2')
  await save({ ...page, workspaces: { ...page.workspaces, p2: { ...book, chapters: found } } })
  const after = await stored()
  expect(after.projects).toHaveLength(3)
  expect(after.workspaces.p2).toMatchObject({ chapters: [{}, { title: '找回的正文' }], characters: [{ name: '沈舟' }] })
})

test('who holds a book hears of it when the host has replaced the works, and of no other', async () => {
  const { bring, store, channels } = await openShelf()
  await bring('p2')
  await store.rewriteWorkspace((snapshot) => renamed(renamed(snapshot, 'p2', '导入'), 'p3', '导入'))
  const [told] = channels.events('onWorkspaceSync')
  expect(Object.keys(told!.workspaces)).toEqual(['p1', 'p2'])
  expect(told!.projects).toHaveLength(3)
  expect(told!.workspaces.p2?.characters).toMatchObject([{ name: '导入' }])
})

test('who lacks a book hears which pictures are new in it, and of none when it comes as a whole', async () => {
  const { store, channels } = await openShelf()
  let heard = 0
  async function told() {
    await new Promise(setImmediate)
    const patches = channels.events('onWorkspacePatch').slice(heard)
    heard += patches.length
    return patches.map(({ projectId, newImages }) => [projectId, newImages?.[0]?.imagePaths])
  }
  const draw = (id: string, ...images: string[]) =>
    store.writeRecords((db) => {
      const cells = [images, [{ id: 'v', images: ['v.png'] }]].map((list) => JSON.stringify(list))
      const sql = 'UPDATE characters SET character_images_json = ?, appearance_variants_json = ? WHERE id = ?'
      db.prepare(sql).run(...cells, id)
      return { patches: [] }
    })
  // The library has just been made.
  await told()
  await draw('p1-r', 'a.png')
  await draw('p2-r', 'a.png')
  expect(await told()).toEqual([['p2', ['a.png', 'v.png']]])
  await draw('p2-r', 'b.png', 'a.png')
  await draw('p2-r', 'a.png')
  expect(await told()).toEqual([['p2', ['b.png']]])

  const copy = aWorkspace({ characters: [aCharacter({ id: 'c', characterImages: ['c.png'] })] })
  await store.rewriteWorkspace((library) => ({
    ...library,
    projects: [...library.projects, aProject({ id: 'p4' })],
    workspaces: { ...library.workspaces, p4: copy },
  }))
  expect(await told()).toEqual([])
})

test.each(['idx_chapters_word_count', 'app_settings', 'chapters'])(
  'lists the works of a file damaged in %s',
  async (part) => {
    const spy = vi.spyOn(console, 'error').mockImplementation(() => {})
    onTestFinished(() => spy.mockRestore())
    const shelf = await openShelf()
    const dataDirectory = temporaryDirectory()
    const file = getWorkspaceDbPath(dataDirectory)
    ;(await shelf.store.ensureWorkspaceDb()).prepare('VACUUM INTO ?').run(file)
    const db = openDatabase(file, { readonly: true })
    const page = db.prepare<[string], number>('SELECT rootpage FROM sqlite_schema WHERE name = ?').pluck().get(part)!
    db.close()
    writeFileSync(file, readFileSync(file).fill(0x5a, (page - 1) * 4096, page * 4096))

    const { channels } = openTestWorkspace({ dataDirectory })
    const { payload } = accepted(await channels.invoke('loadWorkspace', { books: [] }))
    expect(payload.projects.map(({ id }) => id)).toEqual(['p1', 'p2', 'p3'])
    const book = accepted(
      await channels.invoke('loadWorkspace', { partial: true, projectId: 'p2', opens: true }),
    ).payload
    expect(book.workspaces.p2?.characters).toEqual(shelf.before.workspaces.p2?.characters)
  },
)
