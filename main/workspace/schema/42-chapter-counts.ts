import type { SqliteDatabase } from '@main/support/sqlite'

/** How long each book is must not take as long as reading it. */
export function ensureChapterCountIndex(db: SqliteDatabase): void {
  db.exec('CREATE INDEX IF NOT EXISTS idx_chapters_word_count ON chapters (project_id, word_count)')
}
