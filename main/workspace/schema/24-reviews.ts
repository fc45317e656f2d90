/*
 * Creates the tables for chapter reviews: one session per chapter, batches with their report, and
 * checkpoints within a batch. Deleting a chapter removes its session and deleting a batch removes
 * its checkpoints, provided that foreign keys are switched on for the connection.
 */
import type { SqliteDatabase } from '@main/support/sqlite'

// The JSON stands last in each row, so that reading the other columns does not walk through it.
export function ensureChapterReviewSchema(db: SqliteDatabase): void {
  // A session names its batch without a foreign key, so it outlives a deleted batch. A chapter has
  // one checkpoint per stage in a batch, and the same stage in another batch gets a row of its
  // own.
  db.exec(`
    CREATE TABLE IF NOT EXISTS chapter_review_sessions (
      chapter_id TEXT PRIMARY KEY REFERENCES chapters (id) ON DELETE CASCADE,
      project_id TEXT NOT NULL, review_batch_id TEXT NOT NULL, source_content_hash TEXT NOT NULL,
      created_at TEXT NOT NULL, updated_at TEXT NOT NULL, review_json TEXT NOT NULL
    ) STRICT;
    CREATE INDEX IF NOT EXISTS idx_chapter_review_sessions_of_project
      ON chapter_review_sessions (project_id, review_batch_id);

    CREATE TABLE IF NOT EXISTS chapter_review_batches (
      batch_id TEXT PRIMARY KEY, project_id TEXT NOT NULL, state TEXT NOT NULL,
      created_at TEXT NOT NULL, updated_at TEXT NOT NULL, report_json TEXT NOT NULL
    ) STRICT;
    CREATE INDEX IF NOT EXISTS idx_chapter_review_batches_of_project ON chapter_review_batches (project_id, updated_at);

    CREATE TABLE IF NOT EXISTS chapter_review_checkpoints (
      project_id TEXT NOT NULL,
      batch_id TEXT NOT NULL REFERENCES chapter_review_batches (batch_id) ON DELETE CASCADE,
      chapter_id TEXT NOT NULL, stage TEXT NOT NULL, source_content_hash TEXT NOT NULL,
      created_at TEXT NOT NULL, updated_at TEXT NOT NULL, payload_json TEXT NOT NULL,
      PRIMARY KEY (batch_id, chapter_id, stage)
    ) STRICT`)
}
