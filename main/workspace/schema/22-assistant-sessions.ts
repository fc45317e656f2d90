/*
 * Creates the table of assistant sessions, whose index gives one project's sessions in order of
 * updated_at without a sort.
 */
import type { SqliteDatabase } from '@main/support/sqlite'

export function ensureAssistantSessionSchema(db: SqliteDatabase): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS assistant_sessions (
      id TEXT PRIMARY KEY, project_id TEXT NOT NULL, title TEXT NOT NULL,
      created_at TEXT NOT NULL, updated_at TEXT NOT NULL, messages_json TEXT NOT NULL
    ) STRICT;
    CREATE INDEX IF NOT EXISTS idx_assistant_sessions_of_project ON assistant_sessions (project_id, updated_at)`)
}
