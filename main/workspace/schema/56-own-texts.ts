import type { SqliteDatabase } from '@main/support/sqlite'

/** By chapter of a team what its author has published from here, in the pieces that he had written himself. */
export function ensureOwnTextSchema(db: SqliteDatabase): void {
  db.exec(`CREATE TABLE IF NOT EXISTS cloud_sync_own_texts (
    project_id TEXT NOT NULL, chapter_id TEXT NOT NULL, texts_json TEXT NOT NULL,
    PRIMARY KEY (project_id, chapter_id)) STRICT`)
}
