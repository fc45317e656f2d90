import type { SqliteDatabase } from '@main/support/sqlite'

/** They are read and deleted by their chapter, and stand behind long texts. */
export function ensureVersionIndex(db: SqliteDatabase): void {
  db.exec('CREATE INDEX IF NOT EXISTS idx_chapter_versions_of_chapter ON chapter_versions (project_id, chapter_id)')
}
