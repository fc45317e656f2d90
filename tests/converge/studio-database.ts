// Reads the books of a studio.
import { join } from 'node:path'
import { openDatabase, type SqliteDatabase } from '@main/support/sqlite'

export function withDatabase<T>(studio: { userDataDir: string }, read: (db: SqliteDatabase) => T): T {
  const db = openDatabase(join(studio.userDataDir, 'data', 'workspace.db'), { readonly: true })
  try {
    return read(db)
  } finally {
    db.close()
  }
}

export const queryIn =
  (userDataDir: string) =>
  <Row>(sql: string, ...parameters: unknown[]): Row[] =>
    withDatabase({ userDataDir }, (db) => db.prepare<unknown[], Row>(sql).all(...parameters))
