// Which backups exist, and which of them go.

import { readdir, rm, stat, statfs } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { fileKey } from '@main/support/file-identity'
import { unlessMissing } from '@main/support/missing'
import { GENERATED_BACKUP_DIR_PATTERN, MANIFEST_FILE_NAME, mirrorOf, PARTIAL_MARK } from './layout'
import { type BackupManifest, readBackupManifest } from './manifest'
import { findLastBackups } from './rescue'
import { removeLargeMarketData, walk } from './sources'

export interface ListedBackup {
  name: string
  path: string
  mtimeMs: number
  manifest: BackupManifest
}

interface RetentionLimits {
  maxBackups: number
  maxBackupBytes: number
  /** The part that backups may have of what the disk would have free without them. It leaves at least `FEWEST`. */
  maxDiskShare: number
  now: Date
}

const FEWEST = 3

export const removeTree = (path: string): Promise<void> => rm(path, { recursive: true, force: true })

async function directoryNames(root: string): Promise<string[]> {
  const entries = await readdir(root, { withFileTypes: true }).catch(() => [])
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name)
}

/** The valid backups, newest first. */
export async function listBackupDirs(root: string): Promise<ListedBackup[]> {
  async function read(name: string): Promise<ListedBackup[]> {
    const path = join(root, name)
    const manifest = await readBackupManifest(path)
    return manifest ? [{ name, path, manifest, mtimeMs: (await stat(path)).mtimeMs }] : []
  }
  const names = (await directoryNames(root)).filter((name) => !name.includes(PARTIAL_MARK))
  const backups = await Promise.all(names.map((name) => read(name).catch(() => [])))
  return backups
    .flat()
    .sort((a, b) => Date.parse(b.manifest.createdAt) - Date.parse(a.manifest.createdAt) || b.mtimeMs - a.mtimeMs)
}

/** The newest one. What a clock that ran ahead has dated is older than it says. */
export const newestBackup = (backups: readonly ListedBackup[], now: Date): ListedBackup | undefined =>
  backups.find(({ manifest }) => Date.parse(manifest.createdAt) <= now.getTime())

/** Removes what an interrupted backup left. A manifest that merely cannot be read now condemns nothing. */
export async function cleanupPartialBackups(root: string): Promise<void> {
  async function isBroken(name: string): Promise<boolean> {
    if (name.includes(PARTIAL_MARK)) return true
    return GENERATED_BACKUP_DIR_PATTERN.test(name) && !(await unlessMissing(readBackupManifest(join(root, name))))
  }
  const names = await directoryNames(root)
  await Promise.allSettled(names.map(async (name) => (await isBroken(name)) && removeTree(join(root, name))))
}

async function fileSizes(root: string, name: string): Promise<[key: string, size: number][]> {
  const sizes: [string, number][] = []
  for await (const { path, status } of walk(root, name)) {
    if (status.isFile()) sizes.push([fileKey(path, status), Number(status.size)])
  }
  return sizes
}

/**
 * Oldest first, but the newest backup of each reason after all others. Never the newest of all, nor the one that
 * really is the newest when others were dated by a clock that ran ahead.
 */
function removalOrder(backups: ListedBackup[], now: Date): ListedBackup[] {
  const isProtected = (backup: ListedBackup) =>
    backup === backups.find(({ manifest }) => manifest.reason === backup.manifest.reason)
  const latest = newestBackup(backups, now)
  const older = backups
    .slice(1)
    .filter((backup) => backup !== latest)
    .reverse()
  return [...older.filter((backup) => !isProtected(backup)), ...older.filter(isProtected)]
}

export async function cleanupOldBackups(root: string, limits: RetentionLimits): Promise<void> {
  const { maxBackups, maxBackupBytes, maxDiskShare, now } = limits
  const backups = await listBackupDirs(root)
  if (backups.length < 2) return
  const kept = new Map(await Promise.all(backups.map(async ({ name }) => [name, await fileSizes(root, name)] as const)))
  const uniqueFileBytes = () => [...new Map([...kept.values()].flat()).values()].reduce((sum, size) => sum + size, 0)
  const { bavail, bsize } = await statfs(root)
  const fairBytes = (bavail * bsize + uniqueFileBytes()) * maxDiskShare
  function isWithinLimits(): boolean {
    const bytes = uniqueFileBytes()
    return kept.size <= maxBackups && bytes <= maxBackupBytes && (kept.size <= FEWEST || bytes <= fairBytes)
  }
  if (isWithinLimits()) return
  for (const { name, path } of backups) {
    if (await removeLargeMarketData(mirrorOf(path))) kept.set(name, await fileSizes(root, name))
  }
  const last = findLastBackups(dirname(root))
  for (const { name, path } of removalOrder(backups, now).filter(({ path }) => !last.includes(path))) {
    if (isWithinLimits()) return
    // The manifest first: what an interrupted removal leaves must not pass for a backup.
    await rm(join(path, MANIFEST_FILE_NAME), { force: true })
    await removeTree(path)
    kept.delete(name)
  }
}
