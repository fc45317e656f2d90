// Which files a clean-up may remove. The overview shows the size of the very same selections.

import { lstatSync, readFileSync } from 'node:fs'
import { basename, dirname, join, relative } from 'node:path'
import {
  filesBeside,
  GENERATED_BACKUP_DIR_PATTERN,
  getBackupRootPath,
  isDatedAhead,
  MANIFEST_FILE_NAME,
  mirrorOf,
  SAFETY_BACKUP_PATTERN,
  SAFETY_DIR_NAME,
  WORKSPACE_DATABASE_KEY,
} from '@main/backups/layout'
import { normalizeBackupManifest } from '@main/backups/manifest'
import { REGENERABLE_STORAGE_PATHS } from '@main/backups/regenerable'
import { findLastBackups } from '@main/backups/rescue'
import type { SqliteDatabase } from '@main/support/sqlite'
import { assertParents, readCheckedDatabase } from './checks'
import { filesAt, foldersIn, type Inventory, type StorageInventoryFile } from './inventory'

const DAY_MS = 24 * 60 * 60 * 1000
const MAX_MANIFEST_BYTES = 16 * 1024 * 1024

type DatabaseTest = (db: SqliteDatabase) => boolean

export function regenerableFiles(inventory: Inventory): StorageInventoryFile[] {
  const { root } = inventory
  const mayBeInUse = ({ path, mtime }: StorageInventoryFile) =>
    /\.tmp(?:-|$)/.test(path.slice(root.length)) && Date.now() - mtime <= DAY_MS
  const folders = REGENERABLE_STORAGE_PATHS.map((path) => join(root, path))
  return filesAt(inventory, folders).filter((file) => !mayBeInUse(file))
}

/** When a complete backup of this very directory was made; nothing for any other. */
function timeOfOwnBackup(root: string, backupPath: string): number | undefined {
  const file = join(backupPath, MANIFEST_FILE_NAME)
  assertParents(root, file)
  const status = lstatSync(file)
  if (!status.isFile() || status.size > MAX_MANIFEST_BYTES) return undefined
  const manifest = normalizeBackupManifest(JSON.parse(readFileSync(file, 'utf8')))
  if (manifest?.source !== root || manifest.failedEntries.length || !manifest.copiedEntries.includes('data')) {
    return undefined
  }
  const time = Date.parse(manifest.createdAt)
  return Number.isNaN(time) ? undefined : time
}

/** Newest first. */
function verifiedBackups(inventory: Inventory, test: DatabaseTest): string[] {
  const { root, warnings } = inventory
  const backupRoot = getBackupRootPath(root)
  const verified: { path: string; time: number }[] = []
  for (const name of foldersIn(inventory, backupRoot).sort().reverse()) {
    if (!GENERATED_BACKUP_DIR_PATTERN.test(name)) continue
    const path = join(backupRoot, name)
    try {
      const time = timeOfOwnBackup(root, path)
      const database = join(mirrorOf(path), WORKSPACE_DATABASE_KEY)
      if (time !== undefined && readCheckedDatabase(root, database, test)) verified.push({ path, time })
    } catch {
      warnings.add(`备份 ${name} 无法验证，已保留。`)
    }
  }
  return verified.sort((a, b) => b.time - a.time).map(({ path }) => path)
}

/** Newest first. */
function verifiedSafetyBackups(inventory: Inventory, test: DatabaseTest): string[] {
  const { root, warnings } = inventory
  const folder = join(getBackupRootPath(root), SAFETY_DIR_NAME)
  function isVerified(path: string): boolean {
    if (dirname(path) !== folder || !SAFETY_BACKUP_PATTERN.test(basename(path))) return false
    try {
      return readCheckedDatabase(root, path, test)
    } catch {
      warnings.add(`数据库备份 ${relative(root, path)} 无法验证，已保留。`)
      return false
    }
  }
  return filesAt(inventory, [folder])
    .map(({ path }) => path)
    .reverse()
    .filter(isVerified)
}

/** One dated by a clock that ran ahead stays, but does not stand in for the newest. */
const allButNewest = (paths: string[]) => paths.filter((path) => !isDatedAhead(path)).slice(1)

const filesOfBackups = (inventory: Inventory, paths: readonly string[]) =>
  filesAt(inventory, [...paths, ...paths.map(filesBeside)])

/** All verified backups but the newest of each kind. */
export function oldBackupFiles(inventory: Inventory): StorageInventoryFile[] {
  const old = [verifiedBackups, verifiedSafetyBackups].flatMap((list) => allButNewest(list(inventory, () => true)))
  const last = findLastBackups(inventory.root)
  return filesOfBackups(
    inventory,
    old.filter((path) => !last.includes(path)),
  )
}

/** The verified backups that hold projects, and only deleted ones. */
export function deletedProjectBackupFiles(inventory: Inventory, deletedIds: readonly string[]): StorageInventoryFile[] {
  if (!deletedIds.length) return []
  function holdsOnlyDeletedProjects(db: SqliteDatabase): boolean {
    const ids = db.prepare<[], string>('SELECT id FROM projects').pluck().all()
    return ids.length > 0 && ids.every((id) => deletedIds.includes(id))
  }
  const paths = [verifiedBackups, verifiedSafetyBackups].flatMap((list) => list(inventory, holdsOnlyDeletedProjects))
  return filesOfBackups(inventory, paths)
}
