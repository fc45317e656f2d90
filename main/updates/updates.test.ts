import { readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createMemoryDesktop } from '@desktop/memory/memory-desktop'
import { mirrorOf } from '@main/backups/layout'
import { createBackups } from '@main/backups/service'
import { aUserDataDirectory } from '@main/backups/testing'
import { createMemoryChannels } from '@main/channels/memory-channels'
import { temporaryDirectory } from '@main/support/testing'
import { openTestWorkspace } from '@main/workspace/testing'
import { expect, test, vi } from 'vitest'
import { resolveFeedUrl } from './feed'
import { configureAutoUpdates, type UpdateOptions } from './service'

const RELEASE = { version: '1.10.0', releaseNotes: [{ version: '1.10.0', note: '更快' }, '附言'] }
const BACKUP = { path: '', copiedEntries: [], failedEntries: [], skipped: false }

async function startUpdates(overrides: Partial<UpdateOptions> = {}) {
  const desktop = createMemoryDesktop()
  await desktop.openWindow({ path: '/' })
  const { updater } = desktop
  const channels = createMemoryChannels()
  const steps: string[] = []
  async function step<T>(name: string, result: T): Promise<T> {
    await new Promise(setImmediate)
    steps.push(name)
    return result
  }
  const backups = {
    createUserDataBackup: vi.fn((reason: string) => step(reason, BACKUP)),
    createWorkspaceDatabaseSafetyBackup: vi.fn(() => step('database', '')),
  }
  vi.spyOn(updater, 'quitAndInstall').mockImplementation(() => steps.push('install'))
  configureAutoUpdates({
    desktop,
    channels,
    backups,
    currentVersion: '1.9.0',
    resolveFeedUrl: () => 'https://feed.test',
    saveWorkspace: () => step('save', undefined),
    ...overrides,
  })
  updater.state.feed = RELEASE
  const check = () => channels.invoke('checkUpdate', undefined)
  return {
    desktop,
    updater,
    channels,
    backups,
    steps,
    check,
    install: () => channels.invoke('installUpdate', undefined),
  }
}

test('nothing is installed during the download; afterwards the order is save, back up, install', async () => {
  const { desktop, updater, channels, steps, check, install } = await startUpdates()
  const [answer] = await Promise.all([check(), check()])
  expect(answer).toMatchObject({ result: { hasUpdate: true, releaseNotes: '### 1.10.0\n更快\n\n附言' } })
  expect(updater.state).toMatchObject({ checks: 1, settings: { autoDownload: true, installOnQuit: false } })

  updater.emit('download-progress', { percent: 50, transferred: 1, total: 2, bytesPerSecond: 1 })
  expect(await install()).toEqual({ success: false, error: '更新安装包尚未下载完成，请先检查并下载更新。' })
  expect(steps).toEqual([])

  const message = vi.spyOn(desktop.dialogs, 'message')
  updater.emit('update-downloaded', RELEASE)
  expect(message).toHaveBeenCalledWith(expect.objectContaining({ message: '新版本已下载完成' }))
  expect(await Promise.all([install(), install()])).toEqual([{ success: true }, { success: true }])
  expect(steps).toEqual(['save', 'before-update-install', 'install'])
  const statuses = channels.events('onUpdateEvent').map(({ status }) => status)
  expect(statuses).toEqual(['checking', 'available', 'downloading', 'downloaded'])
})

test('without a backup nothing is installed, and a skipped one is made up for by the database', async () => {
  const { updater, backups, steps, install } = await startUpdates()
  updater.emit('update-downloaded', RELEASE)
  backups.createUserDataBackup.mockRejectedValueOnce(new Error('用户数据备份失败：data: 磁盘已满'))
  expect(await install()).toEqual({ success: false, error: '用户数据备份失败：data: 磁盘已满' })

  backups.createUserDataBackup.mockResolvedValue({ ...BACKUP, skipped: true })
  backups.createWorkspaceDatabaseSafetyBackup.mockRejectedValueOnce(new Error('SQLite quick_check 未通过'))
  expect(await install()).toEqual({ success: false, error: 'SQLite quick_check 未通过' })
  expect(await install()).toEqual({ success: true })
  expect(steps).toEqual(['save', 'save', 'save', 'database', 'install'])
})

test('with the real workspace a failing save or backup stops the installation, and the backup holds the save', async () => {
  const { root, backupRoot, put, workspace } = await aUserDataDirectory()
  const { updater, steps, install } = await startUpdates({
    saveWorkspace: workspace.store.flushWorkspace,
    backups: createBackups({ userDataDir: root, appVersion: '1.9.0' }),
  })
  updater.emit('update-downloaded', RELEASE)
  const page = await workspace.load()
  page.projects[0]!.title = '尚未保存'
  await workspace.channels.invoke('publishWorkspaceSync', page)

  const db = await workspace.store.ensureWorkspaceDb()
  db.pragma('query_only = ON')
  expect(await install()).toMatchObject({ success: false, error: expect.stringContaining('readonly') })
  db.pragma('query_only = OFF')
  put('backups')
  expect(await install()).toMatchObject({ success: false, error: expect.stringContaining('备份目录无法使用') })
  expect(steps).toEqual([])

  rmSync(backupRoot)
  expect(await install()).toEqual({ success: true })
  expect(steps).toEqual(['install'])
  const [backup = ''] = readdirSync(backupRoot)
  const restored = openTestWorkspace({ dataDirectory: join(mirrorOf(join(backupRoot, backup)), 'data') })
  expect((await restored.stored()).projects[0]?.title).toBe('尚未保存')
})

test.each([
  ['1.9.0', '1.9.0', false],
  ['1.8.12', '1.9.0', false],
  ['1.9.0-beta.2', '1.9.0', false],
  ['1.9.0', '1.9.0-beta.2', true],
  ['1.9.0-beta.10', '1.9.0-beta.2', true],
])('%s offered to %s is an update: %s', async (version, currentVersion, hasUpdate) => {
  const { updater, check } = await startUpdates({ currentVersion })
  updater.state.feed = { version }
  expect(await check()).toMatchObject({ result: { hasUpdate } })
})

test('a failed check is told, and without a feed the updater is not asked', async () => {
  const failing = await startUpdates()
  failing.updater.state.feed = new Error('连接超时')
  expect(await failing.check()).toEqual({ success: false, error: '连接超时' })
  expect(await failing.channels.invoke('getUpdateStatus', undefined)).toMatchObject({ result: { status: 'error' } })

  const { updater, check } = await startUpdates({ resolveFeedUrl: () => undefined })
  expect(await check()).toMatchObject({ result: { status: 'not-available', latestVersion: '1.9.0' } })
  expect(updater.state.checks).toBe(0)
})

const PACKAGED = "provider: generic\r\nurl: 'https://packaged.test/'\r\n"

test.each([
  [{ PLOTVANE_UPDATE_URL: ' https://a.test/app// ' }, PACKAGED, 'https://a.test/app'],
  [{ COS_BASE_URL: 'https://b.test' }, PACKAGED, 'https://b.test'],
  [{ PLOTVANE_UPDATE_URL: 'http://a.test', COS_BASE_URL: 'https://b.test' }, PACKAGED, 'https://packaged.test'],
  [{ PLOTVANE_UPDATE_URL: 'https://a.test/Reed_Heron' }, PACKAGED.replace('generic', 'other'), undefined],
])('the feed of %o', (env, description, url) => {
  const file = join(temporaryDirectory(), 'app-update.yml')
  writeFileSync(file, description)
  expect(resolveFeedUrl(env, file)).toBe(url)
})
