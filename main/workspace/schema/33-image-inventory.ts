/*
 * Creates the tables of a picture inventory: runs with their entries, and apart from them assets
 * with their references. An entry's key includes the target and the collection, so a picture that
 * two records name has two entries in the same run.
 */
import type { SqliteDatabase } from '@main/support/sqlite'
import { INTEGER, LIST, TEXT, textOr } from './columns'

/**
 * Used by both the entries and the assets. Hash, size and type stand twice, the cloud's beside the
 * file's own, so a difference between the two can be stored.
 */
const CONTENT = `
  object_key ${TEXT}, sha256 ${TEXT}, size ${INTEGER}, mime ${TEXT},
  cloud_sha256 ${TEXT}, cloud_size ${INTEGER}, cloud_mime ${TEXT}`

/** Every picture that any record named at the time of a backup. */
export function ensureImageInventorySchema(db: SqliteDatabase): void {
  // Deleting a run takes its entries along but leaves assets and references. An asset cannot be
  // deleted while a reference names it, so the references go first. Both rules need foreign keys
  // switched on.
  db.exec(`
    CREATE TABLE IF NOT EXISTS workspace_image_migration_runs (
      run_id TEXT PRIMARY KEY, project_id TEXT NOT NULL, status ${textOr('recorded')}, entry_count ${INTEGER},
      created_at TEXT NOT NULL, completed_at ${TEXT}, error ${TEXT}
    ) STRICT;

    CREATE TABLE IF NOT EXISTS workspace_image_migration_entries (
      run_id TEXT NOT NULL REFERENCES workspace_image_migration_runs (run_id) ON DELETE CASCADE,
      project_id TEXT NOT NULL, local_path TEXT NOT NULL, target_type TEXT NOT NULL, target_id TEXT NOT NULL,
      collection_key TEXT NOT NULL, asset_id ${TEXT}, asset_entity_id ${TEXT}, ${CONTENT}, status TEXT NOT NULL,
      source_kinds_json ${LIST}, error ${TEXT}, created_at TEXT NOT NULL,
      PRIMARY KEY (run_id, project_id, local_path, target_type, target_id, collection_key)
    ) STRICT;
    CREATE INDEX IF NOT EXISTS workspace_image_migration_entries_project_idx
      ON workspace_image_migration_entries (project_id, local_path, created_at);

    CREATE TABLE IF NOT EXISTS workspace_image_assets (
      asset_id TEXT PRIMARY KEY, project_id TEXT NOT NULL, local_path TEXT NOT NULL, ${CONTENT},
      status TEXT NOT NULL, created_at TEXT NOT NULL
    ) STRICT;

    CREATE TABLE IF NOT EXISTS workspace_image_references (
      reference_key TEXT PRIMARY KEY, asset_id TEXT NOT NULL REFERENCES workspace_image_assets (asset_id),
      project_id TEXT NOT NULL, local_path TEXT NOT NULL, target_type TEXT NOT NULL, target_id TEXT NOT NULL,
      collection_key TEXT NOT NULL, status TEXT NOT NULL, first_seen_at TEXT NOT NULL, last_seen_at TEXT NOT NULL
    ) STRICT;
    CREATE INDEX IF NOT EXISTS workspace_image_references_project_idx
      ON workspace_image_references (project_id, local_path, status)`)
}
