import { statSync } from 'node:fs'
import { join } from 'node:path'
import { WORKSPACE_DATABASE_KEY } from '@main/backups/layout'
import { emptyWriteAheadLog, openDatabase, runWithSqliteBusyRetry } from '@main/support/sqlite'
import type { StorageCleanupResult } from '@shared/storage/types'
import { clamp } from '@shared/values'
import { freePageBytes, readCheckedDatabase } from './checks'
import { freeBytesOf } from './inventory'

const VACUUM_RETRY_DELAYS_MS = [100, 250, 500, 1000]

export function assertRoomToCompact(root: string, key: string): void {
  const freeBytes = freeBytesOf(root)
  if (freeBytes !== null && freeBytes < 2 * statSync(join(root, key)).size) {
    throw new Error('磁盘剩余空间不足以安全整理数据库，请先清理缓存或旧项目后重试')
  }
}

/** Gives the free pages of a database back to the disk. */
export async function compactDatabase(root: string, key = WORKSPACE_DATABASE_KEY): Promise<StorageCleanupResult> {
  const path = join(root, key)
  const unusedBytes = readCheckedDatabase(root, path, freePageBytes)
  const sizeBefore = statSync(path).size
  const freeBytesBefore = freeBytesOf(root)
  assertRoomToCompact(root, key)
  const db = openDatabase(path, { fileMustExist: true, busyTimeoutMs: 0 })
  try {
    await runWithSqliteBusyRetry(() => db.exec('VACUUM'), VACUUM_RETRY_DELAYS_MS)
    // The log now holds the whole database, and whoever had to wait for the rebuild writes at this very moment.
    const isBusy = !(await emptyWriteAheadLog(db, VACUUM_RETRY_DELAYS_MS))
    return {
      removedFiles: 0,
      reclaimedBytes: isBusy ? 0 : clamp(sizeBefore - statSync(path).size, 0, unusedBytes),
      freeBytesBefore,
      freeBytesAfter: freeBytesOf(root),
      warnings: isBusy ? ['数据库已整理，另一个窗口仍在读取；日志文件将在读写结束后回收。'] : [],
    }
  } finally {
    db.close()
  }
}
