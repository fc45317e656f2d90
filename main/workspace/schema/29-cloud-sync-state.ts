/*
 * Creates the tables that record how far projects and their entities are in step with the cloud: a
 * state row for each, an outbox of operations, two logs and the conflicts. The triggers of
 * ensureSyncMarks fill the entity rows. They join cloud_sync_projects to do so, which means that
 * the project's row must be there before an edit can be marked. A deleted entity keeps its row
 * with deleted = 1, as the deletion itself still waits to be sent.
 */
import type { SqliteDatabase } from '@main/support/sqlite'
import { INTEGER, LIST, NOTHING, OBJECT, TEXT, textOr } from './columns'

/** Where each project and each of its records stands against the cloud. "None" is '' or 0, never NULL. */
export function ensureCloudSyncStateSchema(db: SqliteDatabase): void {
  // The index on dirty entities is partial: with 5000 entities of which 3 are dirty it has 3
  // entries, and SQLite can use it only for a query that itself asks for dirty = 1. The mark
  // trigger inserts entities without last_remote_hash and last_seen_revision and later tests them
  // for '' and 0, so it depends on the defaults given here. operation_id is unique, so one
  // operation cannot stand in the outbox twice.
  db.exec(`
    CREATE TABLE IF NOT EXISTS cloud_sync_projects (
      local_project_id TEXT PRIMARY KEY, cloud_project_id ${TEXT}, owner_type ${TEXT}, owner_id ${TEXT},
      sync_mode ${textOr('active')}, sync_status ${textOr('local')}, cloud_revision ${INTEGER},
      last_pulled_cursor ${TEXT}, last_pushed_at ${TEXT}, last_error ${TEXT},
      list_order_json ${OBJECT},
      created_at TEXT NOT NULL, updated_at TEXT NOT NULL
    ) STRICT;
    CREATE INDEX IF NOT EXISTS cloud_sync_projects_cloud ON cloud_sync_projects (cloud_project_id);

    CREATE TABLE IF NOT EXISTS cloud_sync_entities (
      project_id TEXT NOT NULL, entity_type TEXT NOT NULL, entity_id TEXT NOT NULL,
      payload_hash ${TEXT}, semantic_hash ${TEXT}, last_remote_hash ${TEXT},
      cloud_revision ${INTEGER}, last_seen_revision ${INTEGER}, dirty ${INTEGER}, deleted ${INTEGER},
      deletion_intent ${TEXT}, last_synced_at ${TEXT}, updated_at TEXT NOT NULL,
      PRIMARY KEY (project_id, entity_type, entity_id)
    ) STRICT;
    CREATE INDEX IF NOT EXISTS cloud_sync_entities_dirty ON cloud_sync_entities (project_id) WHERE dirty = 1;

    CREATE TABLE IF NOT EXISTS cloud_sync_outbox (
      id TEXT PRIMARY KEY, operation_id TEXT NOT NULL UNIQUE, project_id TEXT NOT NULL, cloud_project_id TEXT NOT NULL,
      base_revision ${INTEGER}, changes_json ${LIST}, list_order_json ${NOTHING}, write_scope ${TEXT},
      status ${textOr('pending')}, attempt_count ${INTEGER}, next_attempt_at ${TEXT}, last_error ${TEXT},
      created_at TEXT NOT NULL, updated_at TEXT NOT NULL
    ) STRICT;
    CREATE INDEX IF NOT EXISTS cloud_sync_outbox_project ON cloud_sync_outbox (project_id, status);

    CREATE TABLE IF NOT EXISTS cloud_sync_patch_log (
      id TEXT PRIMARY KEY, project_id TEXT NOT NULL, cloud_project_id ${TEXT}, direction TEXT NOT NULL,
      change_count ${INTEGER}, conflict_count ${INTEGER}, revision ${INTEGER}, created_at TEXT NOT NULL
    ) STRICT;
    CREATE INDEX IF NOT EXISTS cloud_sync_patch_log_project ON cloud_sync_patch_log (project_id, created_at);

    CREATE TABLE IF NOT EXISTS cloud_sync_run_log (
      id TEXT PRIMARY KEY, project_id TEXT NOT NULL, phase ${TEXT}, status ${textOr('failed')}, error ${TEXT},
      change_count ${INTEGER}, revision ${INTEGER}, created_at TEXT NOT NULL, updated_at TEXT NOT NULL
    ) STRICT;
    CREATE INDEX IF NOT EXISTS cloud_sync_run_log_project ON cloud_sync_run_log (project_id, updated_at);

    CREATE TABLE IF NOT EXISTS cloud_sync_conflicts (
      id TEXT PRIMARY KEY, project_id TEXT NOT NULL, entity_type TEXT NOT NULL, entity_id TEXT NOT NULL,
      base_revision ${INTEGER}, local_payload_json ${NOTHING}, remote_payload_json ${NOTHING},
      local_deleted ${INTEGER}, remote_deleted ${INTEGER}, status ${textOr('open')}, resolution ${TEXT},
      created_at TEXT NOT NULL, resolved_at ${TEXT}
    ) STRICT;
    CREATE INDEX IF NOT EXISTS cloud_sync_conflicts_project ON cloud_sync_conflicts (project_id, status)`)
}
