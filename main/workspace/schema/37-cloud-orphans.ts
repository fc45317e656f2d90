import type { SqliteDatabase } from '@main/support/sqlite'
import { TEXT } from './columns'

/** Records of the cloud that wait for the one that they belong to. */
export function ensureCloudOrphanSchema(db: SqliteDatabase): void {
  db.exec(`CREATE TABLE IF NOT EXISTS cloud_sync_orphans (
      project_id TEXT NOT NULL, entity_type TEXT NOT NULL, entity_id TEXT NOT NULL,
      payload_json TEXT NOT NULL, remote_payload_hash ${TEXT}, updated_at TEXT NOT NULL,
      PRIMARY KEY (project_id, entity_type, entity_id)
    ) STRICT`)
}
