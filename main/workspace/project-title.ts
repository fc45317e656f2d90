import type { SqliteDatabase } from '@main/support/sqlite'

/** Nothing while the database is not open: a title is never worth opening it for. */
export function readProjectTitle(db: SqliteDatabase | undefined, projectId: string): string | undefined {
  return db?.prepare<[string], { title: string }>('SELECT title FROM projects WHERE id = ?').get(projectId)?.title
}
