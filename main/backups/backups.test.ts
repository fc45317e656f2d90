import {
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  statfsSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { basename, join } from 'node:path'
import { hashFile } from '@main/support/file-digests'
import { openDatabase } from '@main/support/sqlite'
import { aMutation, openTestWorkspace } from '@main/workspace/testing'
import { aChapter } from '@shared/testing/builders'
import { sampleChapterBody } from '@shared/testing/large-workspace'
import { asRecord } from '@shared/values'
import { expect, onTestFinished, test } from 'vitest'
import { filesBeside, mirrorOf } from './layout'
import { readBackupManifest } from './manifest'
import { describeWayBack } from './rescue'
import { createBackups } from './service'
import { createWorkspaceDatabaseBackupAtPath } from './sqlite-snapshot'
import { aUserDataDirectory } from './testing'

function firstValue(file: string, sql: string): unknown {
  const db = openDatabase(file, { readonly: true })
  onTestFinished(() => void db.close())
  return db.prepare(sql).pluck().get()
}

const hoursIn = (folder: string) => [...new Set(readdirSync(folder).map((name) => Number(name.slice(11, 13))))]

test('unchanged files are shared, and a changed one never reaches the earlier backup', async () => {
  const { put, backUpAt } = await aUserDataDirectory()
  put('data/same.png')
  put('data/changed.png', 'old')
  const first = mirrorOf((await backUpAt(0)).path)
  put('data/changed.png', 'new')
  const second = mirrorOf((await backUpAt(1)).path)

  const isShared = (key: string) => statSync(join(first, key)).ino === statSync(join(second, key)).ino
  expect(['data/same.png', 'data/changed.png', 'data/workspace.db'].map(isShared)).toEqual([true, false, false])
  expect([first, second].map((mirror) => readFileSync(join(mirror, 'data/changed.png'), 'utf8'))).toEqual([
    'old',
    'new',
  ])
})

test('a file that nobody has touched since the last backup is not read again', async () => {
  const { put, backUpAt } = await aUserDataDirectory()
  for (const name of ['known', 'touched', 'unnoted']) put(`data/${name}.png`)
  const first = await backUpAt(0)
  const manifest = (await readBackupManifest(first.path))!
  for (const entry of Object.values(manifest.fileIndex)) Object.assign(asRecord(entry), { sha256: 'as it was' })
  delete asRecord(manifest.fileIndex['data/unnoted.png']).identity
  writeFileSync(join(first.path, 'manifest.json'), JSON.stringify(manifest))
  put('data/touched.png')

  const { fileIndex } = (await readBackupManifest((await backUpAt(1)).path))!
  const isKnown = (name: string) => asRecord(fileIndex[`data/${name}.png`]).sha256 === 'as it was'
  expect(['known', 'touched', 'unnoted'].map(isKnown)).toEqual([true, false, false])
})

test('every database is taken with its unmerged log; keys, caches and fleeting files stay out', async () => {
  const { root, put, backUpAt, workspace } = await aUserDataDirectory()
  const taken = [
    'auth/cloud-session.json',
    'data/assets/Thumbs.db',
    'data/reference-novels/w1.txt',
    'kept-lists.json',
    'project-skills/p1/SKILL.md',
  ]
  const left = ['credential.key', 'browser-profile/Cookies', 'data/a.1.tmp', 'data/asset-thumbnails-v1/a.png']
  for (const path of [...taken, ...left]) put(path)
  const jobs = openDatabase(join(root, 'data', 'jobs.sqlite'))
  onTestFinished(() => void jobs.close())
  jobs.exec("PRAGMA journal_mode = WAL; CREATE TABLE jobs (name); INSERT INTO jobs VALUES ('拆解')")
  await workspace.store.writeChapter('p1', 'c1', { content: '<p>二稿</p>' })

  const { path } = await backUpAt(0)
  const mirror = mirrorOf(path)
  expect(firstValue(join(mirror, 'data/jobs.sqlite'), 'SELECT name FROM jobs')).toBe('拆解')
  expect(firstValue(join(mirror, 'data/workspace.db'), 'SELECT content FROM chapters')).toBe('<p>二稿</p>')
  const files = readdirSync(mirror, { recursive: true, encoding: 'utf8' })
    .filter((key) => statSync(join(mirror, key)).isFile())
    .map((key) => key.replaceAll('\\', '/'))
  const made = ['data/jobs.sqlite', 'data/workspace.db', 'data/workspace-image-inventory.json']
  expect(files.sort()).toEqual([...taken, ...made].sort())
  const { fileIndex } = (await readBackupManifest(path))!
  for (const key of files)
    expect(fileIndex[key]).toMatchObject({ sha256: await hashFile(join(mirror, key)), mode: 0o600 })
})

test('a backup is skipped only when it is not due; of too much, the database alone is kept', async () => {
  const { backUpAt, workspace } = await aUserDataDirectory()
  const isSkipped = async (...args: Parameters<typeof backUpAt>) => (await backUpAt(...args)).skipped
  const tooLarge = { reason: 'startup', maxBackupBytes: 10 } as const
  expect((await backUpAt(8, tooLarge)).path).toMatch(/-startup-workspace\.db$/)
  expect(await isSkipped(9, tooLarge)).toBe(true)
  expect(await isSkipped(10, { reason: 'startup' })).toBe(false)
  expect(await isSkipped(15, { reason: 'startup' })).toBe(true)
  expect(await isSkipped(9, { reason: 'startup' }), 'the clock was set back').toBe(false)
  expect(await isSkipped(9.5, { reason: 'startup' }), 'the one dated ahead decides nothing').toBe(true)
  expect(await isSkipped(10.1, { reason: 'before-cloud-sync' })).toBe(true)
  await workspace.store.writeChapter('p1', 'c1', { content: '<p>二稿</p>' })
  expect(await isSkipped(10.2, { reason: 'before-cloud-sync' })).toBe(false)
  expect(await isSkipped(10.3)).toBe(false)
})

test('without room for pictures, boards, jobs and skills are kept beside the text, and the author hears of it once', async () => {
  const { root, backupRoot, put, backUpAt } = await aUserDataDirectory()
  await backUpAt(0)
  const board = put('data/tidewren-canvas/users/u1/library/library.db', '')
  openDatabase(board).exec("CREATE TABLE boards (name); INSERT INTO boards VALUES ('分镜')").close()
  for (const path of ['project-skills/p1/SKILL.md', 'jimeng-local/outputs/a', 'data/assets/projects/p1/a.png'])
    put(path)

  const tooLarge = { reason: 'startup', maxBackupBytes: 10 } as const
  const { path, isNowPartial } = await backUpAt(8, tooLarge)
  const files = filesBeside(path)
  expect(isNowPartial).toBe(true)
  expect(firstValue(join(files, 'data/tidewren-canvas/users/u1/library/library.db'), 'SELECT name FROM boards')).toBe(
    '分镜',
  )
  const names = readdirSync(files, { recursive: true, encoding: 'utf8' }).filter((key) =>
    statSync(join(files, key)).isFile(),
  )
  expect(names.sort()).toEqual(['data/tidewren-canvas/users/u1/library/library.db', 'project-skills/p1/SKILL.md'])
  expect(describeWayBack(root, { path, isDatabaseAlone: true })).toContain(files)

  for (const hour of [16, 24, 32, 40, 48, 56, 64, 72, 80, 88])
    expect((await backUpAt(hour, tooLarge)).isNowPartial).toBe(false)
  expect(existsSync(files)).toBe(false)
  expect(readdirSync(backupRoot)).toEqual(['2025-03-04T00-00-00-000Z-before-update-install', 'workspace-db-safety'])
})

test('market data that can be fetched anew cost the books no backup, old or new', async () => {
  const { root, backupRoot, put, backUpAt } = await aUserDataDirectory()
  const grow = (file: string) => truncateSync(file, 100 * 1024 ** 2)
  const marketData = put('data/ip-monitor-v1.sqlite', '')
  const first = await backUpAt(0)
  const copied = join(mirrorOf(first.path), 'data/ip-monitor-v1.sqlite')
  expect(existsSync(copied), 'a small one costs nothing').toBe(true)

  grow(marketData)
  grow(copied)
  const maxBackupBytes = 50 * 1024 ** 2
  const second = await backUpAt(1, { maxBackupBytes })
  expect(second.copiedEntries).toContain('data')
  expect(hoursIn(backupRoot)).toEqual([0, 1])
  expect([first, second].map(({ path }) => readdirSync(join(mirrorOf(path), 'data')))).toEqual(
    Array(2).fill(expect.not.arrayContaining(['ip-monitor-v1.sqlite'])),
  )
  expect(describeWayBack(root, { path: second.path, isDatabaseAlone: false })).toContain('ip-monitor-v1.sqlite')
})

test('retention spares the newest of each reason longest and the newest of all always', async () => {
  const { backupRoot, put, backUpAt } = await aUserDataDirectory()
  await backUpAt(0, { reason: 'startup' })
  put('backups/2025-03-04T07-00-00-000Z-startup.partial-1/userData/a')
  put('backups/2025-03-04T08-00-00-000Z-startup/manifest.json', '{')
  for (const hour of [1, 2, 3]) await backUpAt(hour, { maxBackups: 3 })
  expect(hoursIn(backupRoot)).toEqual([0, 2, 3])

  put('backups/mine/notes.txt')
  await backUpAt(4, { maxBackupBytes: 1 })
  expect(readdirSync(backupRoot)).toEqual([
    '2025-03-04T03-00-00-000Z-before-update-install',
    'mine',
    'workspace-db-safety',
  ])
})

test('backups dated by a clock that ran ahead do not push out the one just made', async () => {
  const { backupRoot, backUpAt } = await aUserDataDirectory()
  for (const hour of [20, 21, 1]) await backUpAt(hour, { maxBackups: 2 })
  expect(hoursIn(backupRoot)).toEqual([1, 21])
})

test('on a small disk old backups give way, but for the last three', async () => {
  const { backupRoot, backUpAt } = await aUserDataDirectory()
  for (const hour of [1, 2, 3, 4, 5]) await backUpAt(hour, { maxDiskShare: 0 })
  expect(hoursIn(backupRoot)).toEqual([3, 4, 5])
})

test('a damaged or unreachable workspace fails the backup, which leaves nothing and costs no earlier one', async () => {
  const { root, backupRoot, backUpAt, workspace } = await aUserDataDirectory()
  const good = await backUpAt(0)
  await workspace.store.close()
  writeFileSync(join(root, 'data', 'workspace.db'), 'x'.repeat(4096))
  await expect(backUpAt(1, { maxBackups: 1 })).rejects.toThrow(/^用户数据备份失败：data: /)

  renameSync(join(root, 'data'), join(root, 'aside'))
  symlinkSync(join(root, 'unplugged-disk'), join(root, 'data'))
  await expect(backUpAt(2, { maxBackups: 1 })).rejects.toThrow(/^用户数据备份失败：data: /)
  expect(readdirSync(backupRoot)).toEqual([basename(good.path)])
})

test('the damaged database of another subject costs the books no backup', async () => {
  const { put, backUpAt } = await aUserDataDirectory()
  const damaged = put('data/jobs.sqlite', '')
  openDatabase(damaged)
    .exec("CREATE TABLE jobs (name); CREATE INDEX of_name ON jobs (name); INSERT INTO jobs VALUES ('拆解')")
    .close()
  writeFileSync(damaged, readFileSync(damaged).fill(0x5a, 8192))
  const mirror = mirrorOf((await backUpAt(0)).path)
  expect(readFileSync(join(mirror, 'data/jobs.sqlite'))).toEqual(readFileSync(damaged))
  expect(firstValue(join(mirror, 'data/workspace.db'), 'SELECT id FROM projects')).toBe('p1')
})

test('what cannot be read fails the backup, and the text is kept all the same', async () => {
  const { root, backupRoot, backUpAt } = await aUserDataDirectory()
  symlinkSync(join(root, 'unplugged-disk'), join(root, 'project-skills'))
  await expect(backUpAt(1, { reason: 'startup' })).rejects.toThrow('project-skills')
  expect(hoursIn(join(backupRoot, 'workspace-db-safety'))).toEqual([1])
})

test('a backup stops before it takes the room of the next saves', async () => {
  const { backupRoot, backUpAt } = await aUserDataDirectory()
  await expect(backUpAt(0, { spareBytes: 1e18 })).rejects.toThrow('磁盘可用空间不足')
  expect(readdirSync(backupRoot)).toEqual([])

  const { bavail, bsize } = statfsSync(backupRoot)
  const textAlone = { copiedEntries: ['data/workspace.db'], failedEntries: [{ name: 'data' }] }
  expect(await backUpAt(1, { spareBytes: bavail * bsize * 2 })).toMatchObject(textAlone)
  expect(hoursIn(join(backupRoot, 'workspace-db-safety'))).toEqual([1])
})

test('safety backups keep the newest, at least one, also when a clock ran ahead', async () => {
  const { root, backupRoot } = await aUserDataDirectory()
  const sourcePath = join(root, 'data', 'workspace.db')
  for (const [hour, maxBackups, kept] of [
    [1, 2, [1]],
    [2, 2, [1, 2]],
    [3, 2, [2, 3]],
    [4, 0, [4]],
    [22, 2, [4, 22]],
    [23, 2, [22, 23]],
    [5, 2, [5, 23]],
  ] as const) {
    const now = new Date(Date.UTC(2025, 2, 4, hour))
    await createWorkspaceDatabaseBackupAtPath({ sourcePath, backupRoot, reason: 'startup', now, maxBackups })
    expect(hoursIn(join(backupRoot, 'workspace-db-safety'))).toEqual(kept)
  }
})

test('on a small disk old safety backups give way, but for the last three', async () => {
  const { root, backupRoot } = await aUserDataDirectory()
  const sourcePath = join(root, 'data', 'workspace.db')
  for (const hour of [1, 2, 3, 4, 5]) {
    const now = new Date(Date.UTC(2025, 2, 4, hour))
    const reason = 'before-import'
    await createWorkspaceDatabaseBackupAtPath({ sourcePath, backupRoot, reason, now, maxDiskShare: 0 })
  }
  expect(hoursIn(join(backupRoot, 'workspace-db-safety'))).toEqual([3, 4, 5])
})

test('the worker makes backups in turn, and a quit leaves no half of one', async () => {
  const { root, backupRoot } = await aUserDataDirectory()
  const backups = createBackups({ userDataDir: root, appVersion: '1.0.0' })
  const both = await Promise.all([backups.createUserDataBackup('startup'), backups.createUserDataBackup('startup')])
  expect(both.map(({ skipped }) => skipped)).toEqual([false, true])
  expect(existsSync(await backups.createWorkspaceDatabaseSafetyBackup('startup'))).toBe(true)

  const late = backups.createUserDataBackup('before-update-install').catch((error: Error) => error.message)
  await new Promise(setImmediate)
  await backups.stop()
  expect(await late).toBe('应用正在退出，备份已取消')
  expect(readdirSync(backupRoot)).toEqual([basename(both[0].path), 'workspace-db-safety'])
})

test('a backup made amid saves opens, with all that was acknowledged before it and no half of a batch', async () => {
  const chapters = ['c1', 'c2'].map((id) => aChapter({ id }))
  const { root, workspace } = await aUserDataDirectory(chapters)
  let saved = 0
  async function saveDraft(): Promise<void> {
    const content = `<p>${saved + 1}</p>${sampleChapterBody(20_000)}`
    const mutations = chapters.map(({ id }) => aMutation(id, { content }))
    expect(await workspace.channels.invoke('mutateWorkspaceBatch', { mutations })).toMatchObject({ success: true })
    saved++
  }
  await saveDraft()

  let isRunning = true
  const backups = createBackups({ userDataDir: root, appVersion: '1.0.0' })
  const backup = backups.createUserDataBackup('startup').finally(() => (isRunning = false))
  while (isRunning) await saveDraft()

  const restored = await openTestWorkspace({ dataDirectory: join(mirrorOf((await backup).path), 'data') }).stored()
  const [first, second] = restored.workspaces.p1!.chapters.map(({ content }) => Number.parseInt(content.slice(3), 10))
  expect(first).toBeGreaterThanOrEqual(1)
  expect(second).toBe(first)
})
