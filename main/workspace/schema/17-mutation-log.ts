import type { SqliteDatabase } from '@main/support/sqlite'
import { ensureChapterColumns } from './07-chapters'
import { OVERRIDES } from './columns'

/** Also run by every worker that applies mutations, which may meet a file that the host has not upgraded. */
export function ensureWorkspaceMutationSchema(db: SqliteDatabase): void {
  ensureChapterColumns(db)
  db.exec(`
    CREATE TABLE IF NOT EXISTS workspace_mutation_log (
      durable_sequence INTEGER PRIMARY KEY AUTOINCREMENT, mutation_id TEXT NOT NULL UNIQUE, project_id TEXT NOT NULL,
      entity_type TEXT NOT NULL, entity_id TEXT NOT NULL, created_at TEXT NOT NULL, durable_at TEXT NOT NULL
    ) STRICT;
    CREATE INDEX IF NOT EXISTS workspace_mutation_project_sequence_idx
      ON workspace_mutation_log (project_id, durable_sequence DESC);
    CREATE TABLE IF NOT EXISTS chapter_asset_associations (
      project_id TEXT NOT NULL, chapter_id TEXT NOT NULL, overrides_json ${OVERRIDES}, updated_at TEXT NOT NULL,
      PRIMARY KEY (project_id, chapter_id)
    ) STRICT;
    -- Serves the search below and the totals of projects without touching a chapter's row.
    CREATE INDEX IF NOT EXISTS idx_chapters_project ON chapters (project_id, id, word_count);
    INSERT INTO chapter_asset_associations (project_id, chapter_id, overrides_json, updated_at)
      SELECT project_id, id, asset_association_overrides_json, datetime('now') FROM chapters AS chapter
      WHERE NOT EXISTS (
        SELECT 1 FROM chapter_asset_associations WHERE project_id = chapter.project_id AND chapter_id = chapter.id)`)
}
