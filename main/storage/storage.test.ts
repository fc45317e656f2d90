import { existsSync, mkdirSync, readdirSync, rmSync, statSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { IMAGE_INVENTORY_KEY, mirrorOf } from '@main/backups/layout'
import { createBackups } from '@main/backups/service'
import { createWorkspaceDatabaseBackupAtPath } from '@main/backups/sqlite-snapshot'
import { aUserDataDirectory } from '@main/backups/testing'
import { createProjectFiles } from '@main/projects/service'
import { openDatabase } from '@main/support/sqlite'
import { temporaryDirectory } from '@main/support/testing'
import { stableVqCanvasSessionPartition } from '@shared/canvas/scope-storage'
import { aProject } from '@shared/testing/builders'
import { expect, onTestFinished, test, vi } from 'vitest'
import { registerStorageIpc } from './channels'
import { cleanStorage } from './clean'
import { filesAt, takeInventory } from './inventory'
import { removeFiles } from './remove-files'
import { scanStorage } from './scan'
import type { GetSession } from './session-caches'
import { createStorageWork } from './work'

const PARTITION = stableVqCanvasSessionPartition({ projectId: 'p1' })
const SESSION_FILE = `Partitions/${PARTITION.replace('persist:', '')}/Cookies`
const onDisk = (path: string) => statSync(path).blocks * 512

async function startStorage(getSession: GetSession = () => undefined) {
  const directory = await aUserDataDirectory()
  const { channels, store } = directory.workspace
  const work = createStorageWork(directory.root, createBackups({ userDataDir: directory.root, appVersion: '1' }))
  const withSpareRoom = <T>(clean: () => Promise<T>) => clean()
  const { cleanupDeletedProjects } = createProjectFiles({
    channels,
    workspace: store,
    withSpareRoom,
    ...work,
  })
  const shell = { openFolder: async () => {} }
  registerStorageIpc(channels, { work, shell, getSession, withSpareRoom, cleanupDeletedProjects })
  return { ...directory, channels, work }
}

test('old backups go whole; the newest, the foreign and the unverifiable stay', async () => {
  const { root, backupRoot, put, backUpAt } = await aUserDataDirectory()
  put('data/shared.png')
  mkdirSync(join(root, 'data', 'empty'))
  const paths: string[] = []
  for (const hour of [0, 1, 2, 3]) paths.push((await backUpAt(hour)).path)
  const [old = '', foreign = '', newest = '', broken = ''] = paths
  const manifest = { reason: 'startup', createdAt: '2025-01-01', copiedEntries: ['data'], source: '/elsewhere' }
  writeFileSync(join(foreign, 'manifest.json'), JSON.stringify(manifest))
  rmSync(join(mirrorOf(broken), 'data/workspace.db'))
  const sourcePath = join(root, 'data/workspace.db')
  const safety = (time: number) =>
    createWorkspaceDatabaseBackupAtPath({ sourcePath, backupRoot, reason: 'startup', now: new Date(time) })
  const [oldSafety, newSafety] = [await safety(0), await safety(1)]

  const inBackup = ['data/workspace.db', IMAGE_INVENTORY_KEY].map((key) => join(mirrorOf(old), key))
  const unshared = [join(old, 'manifest.json'), ...inBackup, oldSafety.path]
  const bytes = unshared.reduce((sum, path) => sum + onDisk(path), 0)
  const warnings = [`备份 ${basename(broken)} 无法验证，已保留。`]
  expect(scanStorage(root)).toMatchObject({ oldBackupBytes: bytes, warnings })
  expect(await cleanStorage(root, 'old-backups')).toMatchObject({ removedFiles: 5, reclaimedBytes: bytes, warnings })
  expect([old, oldSafety.path, foreign, newest, broken, newSafety.path].filter(existsSync)).toEqual([
    foreign,
    newest,
    broken,
    newSafety.path,
  ])
})

test('a backup dated in the future does not stand in for the newest', async () => {
  const { root, backUpAt } = await aUserDataDirectory()
  const paths: string[] = []
  for (const hour of [0, 1, 5_000_000]) paths.push((await backUpAt(hour)).path)
  await cleanStorage(root, 'old-backups')
  expect(paths.filter(existsSync)).toEqual(paths.slice(1))
})

test('the cache clean-up spares fresh temporary files, neighbours and what a link leads to', async () => {
  const { root, put } = await aUserDataDirectory()
  const outside = join(temporaryDirectory(), 'photo.png')
  writeFileSync(outside, 'mine')
  const gone = [put('data/asset-thumbnails-v1/a/b.png'), put('data/asset-thumbnails-v1/stale.tmp')]
  const kept = [put('data/asset-thumbnails-v1/fresh.tmp'), put('data/asset-thumbnails-v1-mine/b.png'), outside]
  utimesSync(gone[1]!, 0, 0)
  symlinkSync(join(outside, '..'), join(root, 'data/fanqie-trends-cache'))
  // An open browser's mark of its profile is nothing to warn of.
  put('Partitions/site/Cookies')
  symlinkSync('host-1', join(root, 'Partitions/site/SingletonLock'))

  const { warnings } = await cleanStorage(root, 'safe-cache')
  expect([...gone, ...kept].filter(existsSync)).toEqual(kept)
  expect(warnings).toEqual([`跳过链接：${join('data', 'fanqie-trends-cache')}`])
})

test('a file that changed after it was counted is left', async () => {
  const { root, put } = await aUserDataDirectory()
  const file = put('a.png', 'short')
  const inventory = takeInventory(root)
  put('a.png', 'much longer')
  expect(removeFiles(inventory, filesAt(inventory, [file])).removed).toEqual([])
  expect([...inventory.warnings]).toEqual(['文件已变化，跳过：a.png'])
})

test('compaction frees pages under the open workspace, and says so when a reader holds them', async () => {
  const { root, workspace } = await aUserDataDirectory()
  const db = await workspace.store.ensureWorkspaceDb()
  const waste = () =>
    db.exec('CREATE TABLE waste AS SELECT zeroblob(2e6); DROP TABLE waste; PRAGMA wal_checkpoint(TRUNCATE)')
  waste()
  const { databaseReclaimableBytes } = scanStorage(root)
  expect(databaseReclaimableBytes).toBeGreaterThan(1_900_000)
  expect(await cleanStorage(root, 'database')).toMatchObject({ reclaimedBytes: databaseReclaimableBytes, warnings: [] })

  waste()
  const reader = openDatabase(join(root, 'data/workspace.db'), { readonly: true })
  onTestFinished(() => void reader.close())
  reader.exec('BEGIN; SELECT 1 FROM projects')
  expect(await cleanStorage(root, 'database')).toMatchObject({ reclaimedBytes: 0, warnings: [expect.any(String)] })
  setImmediate(() => reader.exec('COMMIT'))
  expect(await cleanStorage(root, 'database'), 'a short read is waited for').toMatchObject({ warnings: [] })
  await workspace.store.writeChapter('p1', 'c1', { content: '<p>二稿</p>' })
  expect((await workspace.stored()).workspaces.p1?.chapters[0]?.content).toBe('<p>二稿</p>')
})

test('a deleted picture goes once nothing shows it and no team can take the deletion back', async () => {
  const { root, put, workspace } = await aUserDataDirectory()
  const db = await workspace.store.ensureWorkspaceDb()
  const pathOf = (name: string) => `assets/projects/p1/characters/lin/${name}.png`
  const names = ['unused', 'look', 'board', 'recovery', 'team-now', 'team-then', 'kept']
  const files = new Map(names.map((name) => [name, put(`data/${pathOf(name)}`)]))
  const remove = db.prepare('INSERT INTO removed_images (project_id, path) VALUES (?, ?)')
  for (const name of names.filter((name) => name !== 'kept')) remove.run('p1', pathOf(name))
  db.prepare('UPDATE chapters SET content = ?').run(`<img src="${pathOf('look').replaceAll('/', '%2F')}">`)
  const library = put('data/tidewren-canvas/library/workflows.db', '')
  const boards = openDatabase(library)
  boards.exec(
    `CREATE TABLE boards (document BLOB); INSERT INTO boards VALUES (CAST('{"url":"/x\\/board.png"}' AS BLOB))`,
  )
  boards.close()
  put('data/tidewren-canvas/library/.workflow-1', JSON.stringify({ image: pathOf('recovery') }))
  const journal = db.prepare(`INSERT INTO cloud_sync_image_deletions
    (operation_id, project_id, target_type, target_id, image_collections_json, removed_images_json, created_at, updated_at)
    VALUES (@name, 'p1', 'character', 'lin', '[]', @images, @time, @time)`)
  for (const [name, time] of [
    ['team-now', new Date().toISOString()],
    ['team-then', '2025-01-01T00:00:00.000Z'],
  ] as const)
    journal.run({ name, time, images: JSON.stringify([pathOf(name)]) })

  const gone = ['unused', 'team-then'].map((name) => files.get(name) ?? '')
  const bytes = gone.reduce((sum, path) => sum + onDisk(path), 0)
  expect(scanStorage(root)).toMatchObject({ deletedPictureBytes: bytes, warnings: [] })
  expect(await cleanStorage(root, 'deleted-pictures')).toMatchObject({ removedFiles: 2, reclaimedBytes: bytes })
  expect([...files.values()].filter((path) => !existsSync(path))).toEqual(gone)

  // What cannot be read may name any of them.
  remove.run('p1', pathOf('kept'))
  put('data/broken.db', 'no database')
  expect(await cleanStorage(root, 'deleted-pictures')).toMatchObject({
    removedFiles: 0,
    warnings: [expect.any(String)],
  })
})

test('a missing database is no error, a bad one fails the scan', () => {
  const root = temporaryDirectory()
  expect(scanStorage(root)).toMatchObject({ projects: [], warnings: [] })
  mkdirSync(join(root, 'data'))
  writeFileSync(join(root, 'data/workspace.db'), 'x'.repeat(4096))
  expect(() => scanStorage(root)).toThrow('数据库文件头无效')
})

test('a deleted project takes its own backups, later its leftovers, and its sessions at the next start', async () => {
  const { backupRoot, put, backUpAt, workspace, channels, work } = await startStorage()
  await backUpAt(0)
  const payload = await workspace.load()
  await workspace.save({ ...payload, projects: [...payload.projects, aProject({ id: 'p2' })] })
  const shared = await backUpAt(1)
  const session = put(SESSION_FILE)
  expect(await channels.invoke('deleteLocalProject', { projectId: 'p1' })).toMatchObject({ success: true })
  expect(readdirSync(backupRoot)).toEqual([basename(shared.path)])

  const leftover = put('data/assets/projects/p1/late.png')
  const living = put('data/assets/projects/p2/cover.png')
  const result = { reclaimedBytes: onDisk(leftover), deletedProjectIds: ['p1'], pendingSessionCleanup: true }
  expect(await channels.invoke('cleanupStorage', { kind: 'deleted-projects' })).toMatchObject({ result })
  await work.cleanStartupSessions()
  expect([leftover, session, living, shared.path].filter(existsSync)).toEqual([living, shared.path])
})

test('the cache of a session is counted and cleared only while no window uses it', async () => {
  let size = 700
  const isOpen = vi.fn(() => true)
  const session = { isOpen, getCacheSize: async () => size, clearCache: async () => void (size = 100) }
  const { put, channels } = await startStorage((partition) => (partition === PARTITION ? session : undefined))
  const fileBytes = onDisk(put(SESSION_FILE)) + onDisk(put('data/assets/projects/p1/a.png'))
  put('data/assets/projects/p10/b.png')
  const overview = () => channels.invoke('getStorageOverview', undefined)
  const clear = (projectId = 'p1') => channels.invoke('cleanupStorage', { kind: 'project-cache', projectId })

  expect(await overview()).toMatchObject({ result: { projects: [{ fileBytes, cacheBytes: 0, cacheProtected: true }] } })
  expect(await clear()).toMatchObject({ result: { reclaimedBytes: 0 } })
  isOpen.mockReturnValue(false)
  expect(await Promise.all([clear(), overview(), clear('p9'), clear('../p1')])).toMatchObject([
    { result: { reclaimedBytes: 600 } },
    { result: { browserCacheBytes: 100 } },
    { error: '项目已不存在，请刷新列表' },
    { error: '无效的存储清理请求' },
  ])
})
