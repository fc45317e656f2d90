import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createBackups } from '@main/backups/service'
import { aUserDataDirectory } from '@main/backups/testing'
import { canWrite, openDatabase } from '@main/support/sqlite'
import { readStoredBook } from '@main/transfer/book-sources'
import { createWorkspaceDatabase } from '@main/workspace/database'
import { aMutation, openTestWorkspace } from '@main/workspace/testing'
import { aChapter, aPayload, aProject, aWorkspace } from '@shared/testing/builders'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createDataWatch } from './data-watch'

function startOn(userDataDir: string) {
  const warnings = new Map<string, string | undefined>()
  const backups = createBackups({ userDataDir, appVersion: '1.0.0' })
  const watch = createDataWatch({ userDataDir, backups, warn: (kind, text) => void warnings.set(kind, text) })
  const workspace = openTestWorkspace({ dataDirectory: join(userDataDir, 'data'), onDamage: watch.noteDamage })
  return { ...workspace, warnings, backUp: () => watch.checkAndBackUp(workspace.store) }
}

function damage(file: string, offsetOf: (bytes: Buffer) => number): Buffer {
  const bytes = readFileSync(file)
  const start = offsetOf(bytes) & ~4095
  writeFileSync(file, bytes.fill(0x5a, start, start + 4096))
  return bytes
}

test('a lost database names the last backup with books, which neither new books nor many starts rotate away', async () => {
  const { root, workspace, backUpAt } = await aUserDataDirectory()
  const { path } = await backUpAt(0, { reason: 'startup' })
  await workspace.store.close()
  rmSync(join(root, 'data', 'workspace.db'))

  const { warnings, backUp, save } = startOn(root)
  await backUp()
  expect(warnings.get('lost')).toContain(path)
  await save(aPayload({}, { projects: [aProject({ id: 'p2' })], workspaces: { p2: aWorkspace() } }), 'new')
  for (const hour of [7, 14, 21]) await backUpAt(hour, { reason: 'startup', maxBackups: 2 })
  expect(existsSync(path)).toBe(true)
})

test('a backup dated by a clock that ran ahead does not pass for the newest', async () => {
  const { root, workspace, backUpAt } = await aUserDataDirectory()
  await backUpAt(0, { now: new Date('2999-01-01') })
  const { path } = await backUpAt(1)
  await workspace.store.close()
  rmSync(join(root, 'data', 'workspace.db'))

  const { warnings, backUp } = startOn(root)
  await backUp()
  expect(warnings.get('lost')).toContain(path)
})

test('an old workspace.json in the place of a lost database is told of, and the newer backup stays', async () => {
  const { root, workspace, backUpAt, put } = await aUserDataDirectory()
  const { path } = await backUpAt(0, { reason: 'startup' })
  await workspace.store.close()
  rmSync(join(root, 'data', 'workspace.db'))
  put('data/workspace.json', JSON.stringify(aPayload()))

  const { warnings, backUp, load, store } = startOn(root)
  expect((await load()).projects).toHaveLength(1)
  await backUp()
  expect(warnings.get('lost')).toMatch(/workspace\.json/)
  expect(warnings.get('lost')).toContain(path)
  for (const hour of [7, 14, 21]) await backUpAt(hour, { reason: 'startup', maxBackups: 2 })
  expect(existsSync(path)).toBe(true)

  // The old state is lost as well.
  await store.close()
  for (const name of ['workspace.db', 'workspace.json']) rmSync(join(root, 'data', name))
  await startOn(root).save(
    aPayload({}, { projects: [aProject({ id: 'p2' })], workspaces: { p2: aWorkspace() } }),
    'new',
  )
  for (const hour of [28, 35, 42]) await backUpAt(hour, { reason: 'startup', maxBackups: 2 })
  expect(existsSync(path)).toBe(true)
})

test('damage that only the backup meets stops all writing, and leaves the sound chapters readable', async () => {
  const chapters = [
    aChapter({ content: '<p>完好</p>' }),
    aChapter({ id: 'c2', content: `<p>${'x'.repeat(40_000)}</p>` }),
  ]
  const { root, workspace, backUpAt } = await aUserDataDirectory(chapters)
  const { path } = await backUpAt(0)
  await workspace.store.close()
  const file = join(root, 'data', 'workspace.db')
  const damaged = damage(file, (bytes) => bytes.indexOf('x'.repeat(4000)) + 8192)

  const { warnings, backUp, channels, load } = startOn(root)
  await backUp()
  expect(warnings.get('damaged')).toContain(path)
  const typed = await channels.invoke('mutateWorkspaceBatch', { mutations: [aMutation('c1', { title: '一' })] })
  expect(typed).toMatchObject({ success: false, code: 'WORKSPACE_DB_DAMAGED' })
  expect((await load()).workspaces.p1?.chapters[0]?.id).toBe('c1')
  const read = (chapterId: string) => channels.invoke('readChapterFromDb', { projectId: 'p1', chapterId })
  expect([await read('c2'), await read('c1')]).toMatchObject([
    { success: false },
    { result: { content: '<p>完好</p>' } },
  ])
  expect(readFileSync(file).equals(damaged)).toBe(true)
})

test('a damaged log hides no book and stops no export', async () => {
  const { root, workspace } = await aUserDataDirectory()
  await workspace.store.close()
  const file = join(root, 'data', 'workspace.db')
  const db = openDatabase(file)
  const page = Number(db.prepare("SELECT rootpage FROM sqlite_schema WHERE name = 'ai_runs'").pluck().get())
  db.close()
  damage(file, () => (page - 1) * 4096)

  const { load, store, warnings } = startOn(root)
  expect((await load()).projects).toHaveLength(1)
  const book = await store.readEvenIfDamaged((db) => readStoredBook(db, 'p1', 'original'))
  expect([book.chapters[0]?.content, warnings.get('damaged')]).toEqual([
    '<p>初稿</p>',
    expect.stringContaining('已损坏'),
  ])
})

test('a disk that is too full to open the database leaves the books readable, and writable once it has room', async () => {
  const { root, workspace } = await aUserDataDirectory()
  await workspace.store.close()
  let isFull = true
  const database = createWorkspaceDatabase({
    dataDirectory: join(root, 'data'),
    async onOpened() {
      if (isFull) throw Object.assign(new Error('disk I/O error'), { code: 'SQLITE_IOERR_SHMSIZE' })
    },
    async onDamaged() {},
    onRecovered() {},
  })
  const look = () => database.read((db) => [readStoredBook(db, 'p1', 'original').chapters.length, canWrite(db)])
  expect(await look()).toEqual([1, false])
  await expect(database.ensure()).rejects.toThrow('磁盘可用空间不足')
  isFull = false
  expect(await look()).toEqual([1, true])
  database.close()
})

test('a backup that fails is told', async () => {
  const { root, put } = await aUserDataDirectory()
  put('backups')
  const { warnings, backUp } = startOn(root)
  await backUp()
  expect(warnings.get('backup-failed')).toContain('自动备份没有完成：备份目录无法使用')
})

test('a studio that is only put to sleep at night has a backup of each day', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const createStartupBackup = vi.fn(async () => undefined)
  const warn = vi.fn()
  const { checkAndBackUp, stop } = createDataWatch({ userDataDir: '', warn, backups: { createStartupBackup } })
  await checkAndBackUp({ ensureWorkspaceDb: () => Promise.reject(new Error('')), isSound: async () => true })
  for (let day = 0; day < 5; day++) {
    await vi.advanceTimersByTimeAsync(8 * 3_600_000)
    vi.setSystemTime(Date.now() + 16 * 3_600_000)
  }
  await vi.advanceTimersByTimeAsync(3_600_000)
  expect(createStartupBackup).toHaveBeenCalledTimes(6)
  stop()
  expect(vi.getTimerCount()).toBe(0)
})
