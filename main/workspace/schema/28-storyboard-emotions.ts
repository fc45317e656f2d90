/*
 * Creates the table of emotion profiles for storyboard units. unit_hash and catalog_version are
 * part of the unique constraint, so a changed unit or another catalog version can have a row
 * beside the older one.
 */
import type { SqliteDatabase } from '@main/support/sqlite'

export function ensureStoryboardEmotionSchema(db: SqliteDatabase): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS storyboard_emotion_profiles (
      id TEXT PRIMARY KEY, project_id TEXT NOT NULL, chapter_id TEXT NOT NULL, document_id TEXT NOT NULL,
      unit_id TEXT NOT NULL, source_hash TEXT NOT NULL, unit_hash TEXT NOT NULL, catalog_version TEXT NOT NULL,
      analysis_model_key TEXT NOT NULL, status TEXT NOT NULL,
      created_at TEXT NOT NULL, updated_at TEXT NOT NULL, payload_json TEXT NOT NULL,
      UNIQUE (project_id, document_id, unit_id, unit_hash, catalog_version)
    ) STRICT`)
}
