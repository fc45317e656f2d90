/*
 * Creates the table of asset extraction runs, each kept as one JSON text and found by project and
 * asset type.
 */
import type { SqliteDatabase } from '@main/support/sqlite'

export function ensureExtractionRunSchema(db: SqliteDatabase): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS asset_extraction_runs (
      id TEXT PRIMARY KEY, project_id TEXT NOT NULL, asset_type TEXT NOT NULL, run_json TEXT NOT NULL
    ) STRICT;
    CREATE INDEX IF NOT EXISTS asset_extraction_project ON asset_extraction_runs (project_id, asset_type);
  `)
}
