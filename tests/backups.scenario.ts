import { cpSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { GENERATED_BACKUP_DIR_PATTERN, SAFETY_DIR_NAME, WORKSPACE_DATABASE_KEY } from '@main/backups/layout'
import { openDatabase } from '@main/support/sqlite'
import { aMutation } from '@main/workspace/testing'
import { formatSize } from '@renderer/storage/texts'
import type { StorageCleanupRequest, StorageFolder } from '@shared/storage/types'
import { aChapter, aPayload, aProject, aVolume, aWorkspace } from '@shared/testing/builders'
import { expect, onTestFinished, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { button } from './harness/home'
import { waitFor } from './waits'

const IMAGES = 'data/assets/projects/p1'

const twoBooks = () => ({
  ...aPayload(),
  projects: [aProject({ id: 'p1', title: '长夜' }), aProject({ id: 'p2', title: '春山' })],
  workspaces: {
    p1: aWorkspace({ chapters: [aChapter({ content: '<p>第0稿</p>' })] }),
    p2: aWorkspace({
      outlineVolumes: [aVolume({ id: 'v2' })],
      chapters: [aChapter({ id: 'c2', volumeId: 'v2', content: '<p>山中无事</p>' })],
    }),
  },
})

function paint(userDataDir: string, name: string, shade: string, bytes = 50_000): void {
  mkdirSync(join(userDataDir, IMAGES), { recursive: true })
  writeFileSync(join(userDataDir, IMAGES, name), Buffer.alloc(bytes, shade))
}

/** Waits until there are that many; oldest first. */
function backupsOf({ userDataDir }: Studio, count: number): Promise<string[]> {
  function list() {
    const names = readdirSync(join(userDataDir, 'backups')).filter((name) => GENERATED_BACKUP_DIR_PATTERN.test(name))
    expect(names).toHaveLength(count)
    return names.sort().map((name) => join(userDataDir, 'backups', name))
  }
  return waitFor(list)
}

/** The next start makes a backup, since those before it now seem a day older. */
async function restartNextDay(studio: Studio, backups: string[]): Promise<void> {
  await studio.quit()
  for (const file of backups.map((path) => join(path, 'manifest.json'))) {
    const manifest = JSON.parse(readFileSync(file, 'utf8'))
    writeFileSync(
      file,
      JSON.stringify({ ...manifest, createdAt: new Date(Date.parse(manifest.createdAt) - 86_400_000) }),
    )
  }
  await studio.start()
}

function bytesOnDisk(folder: string): number {
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' }).map((path) => statSync(join(folder, path)))
  const blocks = new Map(files.filter((file) => file.isFile()).map((file) => [file.ino, file.blocks]))
  return [...blocks.values()].reduce((sum, count) => sum + count * 512, 0)
}

test('backups share unchanged files, and a studio starts on one that was made while chapters were saved', async () => {
  const studio = await openStudio({
    workspace: twoBooks(),
    prepare(userDataDir) {
      paint(userDataDir, 'same.png', 'a')
      paint(userDataDir, 'changed.png', 'b')
    },
  })
  const earlier = await backupsOf(studio, 1)
  paint(studio.userDataDir, 'changed.png', 'c')
  // Enough to copy that the backup is still running when the first chapters are saved.
  paint(studio.userDataDir, 'film.mp4', 'd', 200_000_000)
  await restartNextDay(studio, earlier)

  let isBackedUp = false
  const made = backupsOf(studio, 2).finally(() => (isBackedUp = true))
  for (let draft = 1; !isBackedUp; draft++) {
    const mutations = [aMutation('c1', { content: `<p>第${draft}稿</p>` })]
    expect(await studio.call('mutateWorkspaceBatch', { mutations })).toMatchObject({ success: true })
  }
  const backups = await made
  const inodes = (name: string) => new Set(backups.map((path) => statSync(join(path, 'userData', IMAGES, name)).ino))
  expect([inodes('same.png').size, inodes('changed.png').size]).toEqual([1, 2])
  await studio.quit()

  const restored = await openStudio({ prepare: (to) => cpSync(join(backups[1]!, 'userData'), to, { recursive: true }) })
  for (const name of ['长夜', '春山']) await restored.page.getByRole('article', { name }).waitFor()
  const [saved] = restored.query<{ content: string }>("SELECT content FROM chapters WHERE id = 'c1'")
  expect(saved?.content).toMatch(/^<p>第\d+稿<\/p>$/)
  expect(await restored.call('readChapterFromDb', { projectId: 'p2', chapterId: 'c2' })).toMatchObject({
    result: { content: '<p>山中无事</p>' },
  })
  expect(restored.query('PRAGMA integrity_check')).toEqual([{ integrity_check: 'ok' }])
  expect([...studio.pageErrors, ...restored.pageErrors]).toEqual([])
})

test('the storage dialog clears old backups and removes a project; an unpackaged studio has no update', async () => {
  const studio = await openStudio({ workspace: twoBooks(), prepare: (to) => paint(to, 'same.png', 'a') })
  for (const count of [1, 2]) await restartNextDay(studio, await backupsOf(studio, count))
  const newest = (await backupsOf(studio, 3)).slice(-1)
  const backupRoot = join(studio.userDataDir, 'backups')
  const before = bytesOnDisk(backupRoot)
  const overview = await studio.call('getStorageOverview', undefined)
  const { page } = studio

  await button(page, '检查更新').click()
  await page.getByText('已是最新版本').waitFor()
  await page.keyboard.press('Escape')

  for (const name of ['存储空间', '清理备份', '确认清理']) await button(page, name).click()
  await page.getByText('已保留最近的完整自动备份和数据库安全备份。').waitFor()
  expect(readdirSync(backupRoot).map((name) => join(backupRoot, name))).toEqual(newest)
  const freed = before - bytesOnDisk(backupRoot)
  expect(overview).toMatchObject({ result: { backupBytes: before, oldBackupBytes: freed, warnings: [] } })
  await page.getByText(`本次释放约 ${formatSize(freed)}。`).waitFor()

  await page.getByRole('listitem', { name: '长夜' }).getByRole('button', { name: '移除本机项目' }).click()
  await button(page, '永久移除本机项目').click()
  await page.getByText('已移除“长夜”的本机项目。').waitFor()
  expect(studio.query('SELECT id FROM projects')).toEqual([{ id: 'p2' }])
  expect(await backupsOf(studio, 1)).toEqual(newest)

  const badRequest = { kind: 'everything' } as unknown as StorageCleanupRequest
  expect(await studio.call('cleanupStorage', badRequest)).toEqual({ success: false, error: '无效的存储清理请求' })
  expect(await studio.call('openStorageFolder', 'auth' as StorageFolder)).toEqual({
    success: false,
    error: '无效的目录',
  })
  expect(studio.pageErrors).toEqual([])
})

test('a database of an earlier version is put aside as it was before the start upgrades it, and only then', async () => {
  const studio = await openStudio({ workspace: twoBooks() })
  await studio.quit()
  const earlier = openDatabase(join(studio.userDataDir, WORKSPACE_DATABASE_KEY))
  earlier.exec('DROP TABLE deleted_local_projects; PRAGMA user_version = 0').close()
  await studio.start()
  await studio.restart()

  const folder = join(studio.userDataDir, 'backups', SAFETY_DIR_NAME)
  const [name = '', ...others] = readdirSync(folder)
  expect(others).toEqual([])
  const kept = openDatabase(join(folder, name), { readonly: true })
  onTestFinished(() => void kept.close())
  const tables = "SELECT name FROM sqlite_schema WHERE name IN ('projects', 'deleted_local_projects')"
  expect([kept.prepare(tables).all().length, studio.query(tables).length]).toEqual([1, 2])
})
