import { runWithSqliteBusyRetry, type SqliteDatabase } from '@main/support/sqlite'
import { readDeletedLocalProjectIds } from '@main/workspace/tombstones'

export type OpenDatabase = () => Promise<SqliteDatabase>

/** Writes what a slow request has brought. Meanwhile the connection may have been renewed, or the project deleted. */
export function saveLateResult(
  openDatabase: OpenDatabase,
  projectId: string,
  write: (db: SqliteDatabase) => void,
): Promise<void> {
  return runWithSqliteBusyRetry(async () => {
    const db = await openDatabase()
    if (!readDeletedLocalProjectIds(db).has(projectId)) write(db)
  })
}
