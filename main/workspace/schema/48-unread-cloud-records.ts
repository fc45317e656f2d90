import type { SqliteDatabase } from '@main/support/sqlite'

/** Which records of the cloud this release could not read. Another may. */
export function ensureUnreadCloudRecordSchema(db: SqliteDatabase): void {
  db.exec(`CREATE TABLE IF NOT EXISTS cloud_sync_unread (
    project_id TEXT NOT NULL, entity_type TEXT NOT NULL, entity_id TEXT NOT NULL,
    PRIMARY KEY (project_id, entity_type, entity_id)) STRICT`)
}
