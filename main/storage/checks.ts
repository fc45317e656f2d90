// What is tested before a path is trusted.
import { lstatSync } from 'node:fs'
import { join, sep } from 'node:path'
import { assertDatabaseCompanions } from '@main/projects/cleanup-paths'
import { relativeManagedPath } from '@main/support/managed-path'
import { openDatabase, openWithoutDiskSpace, type SqliteDatabase, sqliteErrorKind } from '@main/support/sqlite'
import { errorCode } from '@shared/values'

const INVALID_HEADER = '数据库文件头无效'

/** The path lies inside the root, and no link leads to it. */
export function assertParents(root: string, path: string): void {
  const segments = relativeManagedPath(root, path)?.split(sep)
  if (!segments) throw new Error('存储路径越界')
  let parent = root
  for (const segment of segments) {
    if (!lstatSync(parent).isDirectory()) throw new Error('存储路径包含链接或无效目录')
    parent = join(parent, segment)
  }
}

/**
 * Checks a database's path and header, then reads it; a missing file fails with `ENOENT`.
 * The header is left to SQLite: closing the file by any other way would drop the locks of the host's connections.
 */
export function readCheckedDatabase<T>(root: string, path: string, read: (db: SqliteDatabase) => T): T {
  assertParents(root, path)
  const status = lstatSync(path)
  if (!status.isFile()) throw new Error('数据库路径无效')
  assertDatabaseCompanions(path)
  if (!status.size) throw new Error(INVALID_HEADER)
  let db = openDatabase(path, { readonly: true })
  try {
    try {
      db.pragma('schema_version')
    } catch (error) {
      if (sqliteErrorKind(error) !== 'full') throw error
      // After a start on a full disk, this is where the author looks for what can go.
      db.close()
      db = openWithoutDiskSpace(path)
    }
    return read(db)
  } catch (error) {
    throw errorCode(error) === 'SQLITE_NOTADB' ? new Error(INVALID_HEADER) : error
  } finally {
    db.close()
  }
}

export function freePageBytes(db: SqliteDatabase): number {
  return Number(db.pragma('freelist_count', { simple: true })) * Number(db.pragma('page_size', { simple: true }))
}
