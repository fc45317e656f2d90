import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { openDatabase } from '@main/support/sqlite'
import { temporaryDirectory } from '@main/support/testing'
import { canvasMigrationPrefix, stableVqCanvasLegacyUserId, stableVqCanvasUserId } from '@shared/canvas/scope-storage'
import { sha256Hex } from '@shared/text/sha256'
import { expect, test } from 'vitest'
import { keepMediaTasks } from './media-tasks'
import { migrateLegacyProjectLibrariesInWorker } from './run'

const projectId = 'p1'

function writeFile(path: string, content: string): void {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, content)
}

/** The long ones by their digest. */
function filesUnder(folder: string): Record<string, string> {
  const read = (path: string) => {
    const content = readFileSync(path, 'latin1')
    return content.length > 1000 ? sha256Hex(content) : content
  }
  const names = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  const paths = names.map(({ parentPath, name }) => join(parentPath, name))
  return Object.fromEntries(paths.map((path) => [path.slice(folder.length + 1), read(path)]))
}

/** A data folder of earlier versions, whose users sort as their chapters do here. */
function legacyCanvas() {
  const dataRoot = temporaryDirectory()
  const userOf = (chapterId: string) => stableVqCanvasLegacyUserId(dataRoot, { projectId, chapterId })
  const [first = '', second = '', third = ''] = ['c1', 'c2', 'c3'].sort((a, b) => (userOf(a) < userOf(b) ? -1 : 1))
  const target = stableVqCanvasUserId(dataRoot, { projectId })
  const inUser = (userId: string, ...path: string[]) => join(dataRoot, 'users', userId, ...path)

  function addChapter(chapterId: string, files: Record<string, string> = {}): void {
    const scope = JSON.stringify({ projectId, chapterId })
    writeFile(join(dataRoot, 'project-scopes', `${userOf(chapterId)}.json`), scope)
    for (const [path, content] of Object.entries(files)) writeFile(inUser(userOf(chapterId), path), content)
  }

  /** The rows stay in the log beside the database, as after a crash. */
  function addDatabase(chapterId: string, sql: string): void {
    const library = inUser(userOf(chapterId), 'library')
    mkdirSync(library, { recursive: true })
    const working = join(temporaryDirectory(), 'workflows.db')
    const db = openDatabase(working)
    db.pragma('journal_mode = WAL')
    db.exec(sql)
    for (const ending of ['', '-wal']) copyFileSync(working + ending, join(library, `workflows.db${ending}`))
    db.close()
  }

  function query(sql: string): unknown[] {
    const db = openDatabase(inUser(target, 'library/workflows.db'))
    const rows = db.prepare(sql).raw().all()
    db.close()
    return rows
  }
  const migrate = () => migrateLegacyProjectLibrariesInWorker({ dataRoot, projectId })
  return {
    dataRoot,
    userOf,
    chapters: { first, second, third },
    target,
    inUser,
    addChapter,
    addDatabase,
    query,
    migrate,
  }
}

test('the libraries of the chapters become one, whatever a crash or damage has left', async () => {
  const canvas = legacyCanvas()
  const { dataRoot, userOf, chapters, target, inUser } = canvas
  const { first, second, third } = chapters
  canvas.addChapter(first, { 'library/media/a.png': 'first', 'library/media/kept.png': 'first' })
  canvas.addDatabase(
    first,
    `CREATE TABLE workflows (id TEXT PRIMARY KEY, folder TEXT REFERENCES folders (id), name TEXT, mark TEXT);
     CREATE TABLE folders (id TEXT PRIMARY KEY);
     INSERT INTO workflows VALUES ('w1', NULL, 'first', 'x')`,
  )
  canvas.addChapter(second, { 'library/media/a.png': 'second', 'library/media/b.png': 'second' })
  canvas.addDatabase(
    second,
    `CREATE TABLE folders (id TEXT PRIMARY KEY); INSERT INTO folders VALUES ('f');
     CREATE TABLE workflows (name TEXT, id TEXT PRIMARY KEY, folder TEXT, extra TEXT);
     INSERT INTO workflows VALUES ('second', 'w1', NULL, ''), ('second', 'w2', 'f', '')`,
  )
  canvas.addChapter(third, { 'library/workflows.db': 'no database at all, but long enough to be read as one' })
  writeFile(join(dataRoot, 'project-scopes', `${userOf('c9')}.json`), '{ "projectId"')
  writeFile(inUser(target, 'library/media/kept.png'), 'own')
  writeFile(inUser(`${canvasMigrationPrefix(target)}old`, 'a'), 'rest')
  const old = [first, second, third].map((chapter) => inUser(userOf(chapter)))
  const before = old.map(filesUnder)

  const sourceUserIds = [first, second, third].map(userOf)
  expect(await canvas.migrate()).toEqual({ status: 'migrated', sourceUserIds, targetUserId: target })

  expect(canvas.query('SELECT * FROM workflows ORDER BY id')).toEqual([
    ['w1', null, 'first', 'x'],
    ['w2', 'f', 'second', null],
  ])
  const { '.vq-project-library-migration': marker = '', ...files } = filesUnder(inUser(target))
  expect(JSON.parse(marker)).toMatchObject({ version: 1, projectId, sourceUserIds, targetUserId: target })
  expect(files).toEqual({
    'library/workflows.db': expect.any(String),
    'library/media/a.png': 'first',
    'library/media/b.png': 'second',
    'library/media/kept.png': 'own',
  })
  expect(old.map(filesUnder)).toEqual(before)
  expect(readdirSync(join(dataRoot, 'users')).sort()).toEqual([...sourceUserIds, target].sort())
  expect(await canvas.migrate()).toMatchObject({ status: 'skipped', sourceUserIds: [] })
})

test('a project without old libraries is left alone, one whose folder was only moved aside gets it back', async () => {
  const { dataRoot, target, inUser, migrate, addChapter } = legacyCanvas()
  addChapter('c1')
  expect(await migrate()).toMatchObject({ status: 'skipped' })
  expect(existsSync(join(dataRoot, 'users'))).toBe(false)

  writeFile(inUser(`${canvasMigrationPrefix(target)}replaced`, 'library/a.png'), 'own')
  await migrate()
  expect(filesUnder(join(dataRoot, 'users'))).toEqual({ [`${target}/library/a.png`]: 'own' })
})

test.each([
  ['nothing', undefined, true],
  ['a blank library, begun by a version that found no other', '{"cards":[]}', true],
  ['a library of its own', '{"cards":[{}]}', false],
])('in a moved data folder with %s, the project goes on', async (_, begun, isFound) => {
  const home = temporaryDirectory()
  const [before, dataRoot] = [join(home, 'before'), join(home, 'after')]
  const [moved, target] = [before, dataRoot].map((root) => stableVqCanvasUserId(root, { projectId })) as [
    string,
    string,
  ]
  const addLibrary = (root: string, userId: string, content: string) => {
    const folder = join(root, 'users', userId, 'library')
    mkdirSync(folder, { recursive: true })
    const db = openDatabase(join(folder, 'workflows.db'))
    db.exec("CREATE TABLE workflows (id TEXT PRIMARY KEY, content TEXT, outputs TEXT DEFAULT '{}')")
    db.prepare('INSERT INTO workflows (id, content) VALUES (?, ?)').run('c1', content)
    db.close()
  }
  const scope = { projectId, chapterId: 'c1', mediaTasks: await keepMediaTasks(before, projectId, moved) }
  addLibrary(before, moved, '{"cards":[{}]}')
  writeFile(join(before, 'project-scopes', `${moved}.json`), JSON.stringify(scope))
  writeFile(join(before, 'vq-media-tasks', scope.mediaTasks, 'order'), 'paid')
  renameSync(before, dataRoot)
  if (begun) addLibrary(dataRoot, target, begun)

  const { targetUserId } = await migrateLegacyProjectLibrariesInWorker({ dataRoot, projectId })
  expect(targetUserId).toBe(isFound ? moved : target)
  const orders = join(dataRoot, 'vq-media-tasks', await keepMediaTasks(dataRoot, projectId, targetUserId))
  expect(existsSync(join(orders, 'order'))).toBe(isFound)
})

test('boards that a moved data folder has hidden come back once, and one that is emptied later stays empty', async () => {
  const dataRoot = temporaryDirectory()
  const target = stableVqCanvasUserId(dataRoot, { projectId })
  const earlier = stableVqCanvasUserId('/elsewhere', { projectId })
  const databaseOf = (userId: string) => join(dataRoot, 'users', userId, 'library', 'workflows.db')
  const drawn = (name: string) => `{"cards":["${name}"]}`
  const boards = {
    [earlier]: { c1: drawn('旧一'), c2: drawn('旧二'), c3: drawn('旧三'), c4: '{"cards":[]}' },
    [target]: { c1: drawn('新一'), c2: '{"cards":[]}' },
  }
  for (const [userId, contents] of Object.entries(boards)) {
    writeFile(join(dataRoot, 'project-scopes', `${userId}.json`), JSON.stringify({ projectId, chapterId: 'c1' }))
    writeFile(join(dataRoot, 'users', userId, 'library', 'media', `${userId}.png`), userId)
    const db = openDatabase(databaseOf(userId))
    db.exec("CREATE TABLE workflows (id TEXT PRIMARY KEY, content TEXT, outputs TEXT DEFAULT '{}')")
    for (const row of Object.entries(contents)) db.prepare('INSERT INTO workflows (id, content) VALUES (?, ?)').run(row)
    db.close()
  }
  const before = filesUnder(join(dataRoot, 'users', earlier))
  async function migrated(change = '') {
    expect(await migrateLegacyProjectLibrariesInWorker({ dataRoot, projectId })).toMatchObject({ targetUserId: target })
    const db = openDatabase(databaseOf(target))
    const rows = db.prepare<[], [string, string]>('SELECT id, content FROM workflows').raw().all()
    db.exec(change)
    db.close()
    return Object.fromEntries(rows)
  }
  const all = { ...boards[earlier], c1: drawn('新一') }
  expect(await migrated(`UPDATE workflows SET content = '{"cards":[]}'`)).toEqual(all)
  expect(existsSync(join(dataRoot, 'users', target, 'library', 'media', `${earlier}.png`))).toBe(true)
  expect(filesUnder(join(dataRoot, 'users', earlier))).toEqual(before)
  expect(new Set(Object.values(await migrated()))).toEqual(new Set(['{"cards":[]}']))
  expect(readdirSync(join(dataRoot, 'users')).sort()).toEqual([earlier, target].sort())
})

test('every way to fail reaches the caller', async () => {
  const { dataRoot } = legacyCanvas()
  const workerPath = join(dataRoot, 'worker.mjs')
  const start = { dataRoot, projectId, workerPath }
  writeFileSync(workerPath, 'process.exit(3)')
  await expect(migrateLegacyProjectLibrariesInWorker(start)).rejects.toThrow('砚舟画布 旧画布迁移 Worker 退出（3）')
  writeFileSync(workerPath, 'throw new Error("lost")')
  await expect(migrateLegacyProjectLibrariesInWorker(start)).rejects.toThrow('lost')
  rmSync(workerPath)
  await expect(migrateLegacyProjectLibrariesInWorker({ dataRoot, projectId: '../p1' })).rejects.toThrow(
    '砚舟画布 项目 ID 无效，无法迁移旧画布',
  )
})
