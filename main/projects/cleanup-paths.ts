import { type Dirent, lstatSync, readdirSync, type Stats } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { relativeManagedPath } from '@main/support/managed-path'
import { isMissing } from '@main/support/missing'
import { readDatabase, SQLITE_COMPANIONS, type SqliteDatabase } from '@main/support/sqlite'

const FILE_PATH = /\.(?:json|db|sqlite)$|\.tansycanvas/

/** Of the path itself, never of what a link points to. */
export const statIfPresent = (path: string): Stats | undefined => lstatSync(path, { throwIfNoEntry: false })

/** Only "not found" counts as absent: a folder that cannot be read may well hold something. */
export function listIfPresent(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch (error) {
    if (isMissing(error)) return []
    throw error
  }
}

function validateCleanupPath(root: string, path: string): void {
  const relative = relativeManagedPath(root, path)
  if (!relative) throw new Error('项目资源路径越界')
  const segments = relative.split(sep)
  for (let depth = 0; depth <= segments.length; depth++) {
    const stats = statIfPresent(join(root, ...segments.slice(0, depth)))
    if (!stats) return
    if (stats.isSymbolicLink()) throw new Error('项目资源路径包含符号链接，已停止清理')
    const isExpectedFile = depth === segments.length && stats.isFile() && FILE_PATH.test(relative)
    if (!stats.isDirectory() && !isExpectedFile) throw new Error('项目资源路径类型无效，已停止清理')
  }
}

/** Fails unless every path lies strictly inside `root` and is reached through real folders. */
export function validateCleanupPaths(root: string, paths: readonly string[]): void {
  for (const path of paths) validateCleanupPath(root, path)
}

/** Checks again at the last moment, which leaves a link little time to take the path's place. */
export async function removeManagedPath(root: string, path: string): Promise<void> {
  validateCleanupPath(root, path)
  await rm(path, { recursive: true, force: true, maxRetries: 3, retryDelay: 100 })
}

/** SQLite opens these beside the database, and would follow a link. */
export function assertDatabaseCompanions(file: string): void {
  for (const suffix of SQLITE_COMPANIONS) {
    if (statIfPresent(file + suffix)?.isFile() === false) throw new Error('数据库日志路径无效')
  }
}

/** Whether there is such a database. Fails when it cannot be opened safely. */
export function hasManagedDatabase(root: string, file: string): boolean {
  validateCleanupPath(root, file)
  if (!statIfPresent(file)) return false
  assertDatabaseCompanions(file)
  return true
}

/** Answers nothing when there is no such database. */
export function readManagedDatabase<T>(root: string, file: string, read: (db: SqliteDatabase) => T): T | undefined {
  return hasManagedDatabase(root, file) ? readDatabase(file, read) : undefined
}
