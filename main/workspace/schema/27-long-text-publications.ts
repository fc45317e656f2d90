/*
 * Creates a table of publications and one of the documents in each. document_id is unique by
 * itself, so a document belongs to one publication only.
 */
import type { SqliteDatabase } from '@main/support/sqlite'

export function ensureLongTextPublicationSchema(db: SqliteDatabase): void {
  // delivery_pending starts at 1, and the CHECK refuses any number but 0 and 1.
  db.exec(`
    CREATE TABLE IF NOT EXISTS long_text_publications (
      publication_id TEXT PRIMARY KEY, project_id TEXT NOT NULL, job_id TEXT NOT NULL, result_id TEXT NOT NULL,
      source_hash TEXT NOT NULL, reference_work_id TEXT NOT NULL, request_hash TEXT NOT NULL,
      committed_at TEXT NOT NULL,
      delivery_pending INTEGER NOT NULL DEFAULT 1 CHECK (delivery_pending IN (0, 1))
    ) STRICT;
    CREATE TABLE IF NOT EXISTS long_text_publication_documents (
      publication_id TEXT NOT NULL REFERENCES long_text_publications (publication_id),
      document_id TEXT NOT NULL UNIQUE, ordinal INTEGER NOT NULL,
      PRIMARY KEY (publication_id, document_id)
    ) STRICT;
  `)
}
