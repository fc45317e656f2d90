import type { SqliteDatabase } from '@main/support/sqlite'

/** The records as cloud and machine last agreed on them, and the hashes of what was sent without an answer so far. */
export function ensureCloudAgreementSchema(db: SqliteDatabase): void {
  const record = 'project_id TEXT NOT NULL, entity_type TEXT NOT NULL, entity_id TEXT NOT NULL'
  db.exec(`
    CREATE TABLE IF NOT EXISTS cloud_sync_agreed (
      ${record}, payload_json TEXT NOT NULL, PRIMARY KEY (project_id, entity_type, entity_id)
    ) STRICT;
    CREATE TABLE IF NOT EXISTS cloud_sync_sent (
      ${record}, payload_hash TEXT NOT NULL, PRIMARY KEY (project_id, entity_type, entity_id, payload_hash)
    ) STRICT`)
}
