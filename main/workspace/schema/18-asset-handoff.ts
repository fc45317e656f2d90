/*
 * Creates two tables that hold at most one row per entity: one for the sha written for it, one for
 * a mutation pending on it.
 */
import type { SqliteDatabase } from '@main/support/sqlite'
import { TEXT } from './columns'

export function ensureAssetHandoffSchema(db: SqliteDatabase): void {
  // project_id is not in either key, so two projects cannot both hold a row for the same entity
  // type and id.
  db.exec(`
    CREATE TABLE IF NOT EXISTS decomposition_asset_writes (
      entity_type TEXT NOT NULL, entity_id TEXT NOT NULL, project_id TEXT NOT NULL, sha TEXT NOT NULL,
      job_id ${TEXT}, written_at TEXT NOT NULL, PRIMARY KEY (entity_type, entity_id)
    ) STRICT;
    CREATE TABLE IF NOT EXISTS decomposition_pending_assets (
      entity_type TEXT NOT NULL, entity_id TEXT NOT NULL, project_id TEXT NOT NULL, mutation_id TEXT NOT NULL,
      job_id ${TEXT}, created_at TEXT NOT NULL, PRIMARY KEY (entity_type, entity_id)
    ) STRICT`)
}
