/*
 * Creates the tables for files that the workspace shares with the cloud, in three groups: what the
 * cloud holds for a local path, a ledger of assets with whatever refers to them, and deletions and
 * list changes of pictures. Each group is a string of statements built from common column
 * fragments, and all three run as one script. In the ledger, references, canvas bindings, revision
 * dependencies and the collection queue point at workspace_assets by foreign key. The first group
 * names assets by id alone, so its records can exist without a ledger row.
 */
import type { SqliteDatabase } from '@main/support/sqlite'
import { INTEGER, LIST, OBJECT, TEXT, textOr } from './columns'

/**
 * Neither time has a default, so an INSERT that leaves one out fails instead of storing an empty
 * time.
 */
const WRITTEN = 'created_at TEXT NOT NULL, updated_at TEXT NOT NULL'
/**
 * With foreign keys switched on, RESTRICT makes SQLite refuse to delete an asset while a row built
 * with this fragment names it, whatever the state of that row. An entry in
 * workspace_asset_gc_queue blocks it too, so that entry has to go before the asset does. RESTRICT
 * acts at once, even where constraint checks are deferred, so the order also matters inside a
 * transaction.
 */
const ASSET = 'asset_id TEXT NOT NULL REFERENCES workspace_assets (asset_id) ON DELETE RESTRICT'
/**
 * Shared by the current records and their versions, so that both describe a file with the same
 * columns. It holds no key, because the two tables differ there: a path that has had two contents
 * keeps one row in cloud_sync_assets for its project, but can have two in
 * cloud_sync_asset_versions, told apart by version_id. It neither starts nor ends with a comma, so
 * each table sets one on both sides.
 */
const RECORD = `
  asset_entity_id ${TEXT}, asset_id TEXT NOT NULL, object_key ${TEXT}, uploaded_by_user_id ${TEXT},
  project_id TEXT NOT NULL, kind ${TEXT}, entity_id ${TEXT}, sha256 ${TEXT}, size ${INTEGER}, mime ${TEXT}`

/** What the cloud holds of each file: one record per project and path, and every content that a path has had. */
const RECORDS = `
  CREATE TABLE IF NOT EXISTS cloud_sync_assets (
    local_path TEXT NOT NULL, ${RECORD}, last_uploaded_at ${TEXT}, updated_at TEXT NOT NULL,
    PRIMARY KEY (project_id, local_path)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS cloud_sync_assets_path ON cloud_sync_assets (local_path);
  CREATE INDEX IF NOT EXISTS cloud_sync_assets_entity ON cloud_sync_assets (project_id, entity_id);

  CREATE TABLE IF NOT EXISTS cloud_sync_asset_versions (
    version_id TEXT PRIMARY KEY, local_path TEXT NOT NULL, ${RECORD},
    first_seen_at TEXT NOT NULL, last_seen_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS cloud_sync_asset_versions_path ON cloud_sync_asset_versions (local_path, sha256);
  CREATE INDEX IF NOT EXISTS cloud_sync_asset_versions_asset ON cloud_sync_asset_versions (asset_id, sha256);

  CREATE TABLE IF NOT EXISTS cloud_sync_asset_imports (
    operation_id TEXT NOT NULL, project_id TEXT NOT NULL, local_path TEXT NOT NULL, state TEXT NOT NULL,
    attempt_count ${INTEGER}, last_error ${TEXT}, updated_at TEXT NOT NULL,
    PRIMARY KEY (operation_id, local_path)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS cloud_sync_asset_recovery (
    local_path TEXT PRIMARY KEY, project_id ${TEXT}, asset_id ${TEXT}, last_error ${TEXT},
    last_attempt_at TEXT NOT NULL, next_attempt_at TEXT NOT NULL, updated_at TEXT NOT NULL
  ) STRICT;`

/** An asset that is referred to leaves by its status only. */
const LEDGER = `
  CREATE TABLE IF NOT EXISTS workspace_assets (
    asset_id TEXT PRIMARY KEY, project_id TEXT NOT NULL, sha256 TEXT NOT NULL, size_bytes ${INTEGER}, mime ${TEXT},
    object_key ${TEXT}, object_version_id ${TEXT}, status ${textOr('active')}, deleted_at ${TEXT}, ${WRITTEN},
    UNIQUE (project_id, asset_id)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS workspace_assets_project_status ON workspace_assets (project_id, status, updated_at);

  CREATE TABLE IF NOT EXISTS workspace_asset_references (
    project_id TEXT NOT NULL, ${ASSET}, reference_type TEXT NOT NULL, reference_id TEXT NOT NULL,
    collection_key ${TEXT}, local_path ${TEXT}, state ${textOr('active')}, ${WRITTEN},
    PRIMARY KEY (project_id, asset_id, reference_type, reference_id, collection_key, local_path)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS workspace_asset_references_asset
    ON workspace_asset_references (project_id, asset_id, state);

  CREATE TABLE IF NOT EXISTS canvas_asset_bindings (
    project_id TEXT NOT NULL, chapter_id TEXT NOT NULL, canvas_revision_id ${TEXT}, node_id TEXT NOT NULL, ${ASSET},
    sha256 ${TEXT}, mime ${TEXT}, width ${INTEGER}, height ${INTEGER}, local_cache_key ${TEXT},
    state ${textOr('active')}, ${WRITTEN},
    PRIMARY KEY (project_id, chapter_id, canvas_revision_id, node_id)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS canvas_asset_bindings_asset ON canvas_asset_bindings (project_id, asset_id, state);

  CREATE TABLE IF NOT EXISTS canvas_revision_asset_dependencies (
    project_id TEXT NOT NULL, canvas_revision_id TEXT NOT NULL, ${ASSET}, sha256 ${TEXT},
    required INTEGER NOT NULL DEFAULT 1, created_at TEXT NOT NULL,
    PRIMARY KEY (project_id, canvas_revision_id, asset_id)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS canvas_revision_asset_dependencies_asset
    ON canvas_revision_asset_dependencies (project_id, asset_id);

  CREATE TABLE IF NOT EXISTS workspace_asset_migration_ledger (
    project_id TEXT NOT NULL, source_path TEXT NOT NULL, source_sha256 ${TEXT}, asset_id ${TEXT}, state TEXT NOT NULL,
    reason ${TEXT}, metadata_json ${OBJECT}, ${WRITTEN},
    PRIMARY KEY (project_id, source_path, source_sha256)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS workspace_asset_migration_runs (
    run_id TEXT PRIMARY KEY, project_id TEXT NOT NULL, mode TEXT NOT NULL, status ${textOr('running')},
    checked_count ${INTEGER}, migrated_count ${INTEGER}, unresolved_count ${INTEGER}, mismatch_count ${INTEGER},
    last_error ${TEXT}, started_at TEXT NOT NULL, completed_at ${TEXT}
  ) STRICT;

  CREATE TABLE IF NOT EXISTS workspace_asset_gc_queue (
    project_id TEXT NOT NULL, ${ASSET}, state ${textOr('pending-gc')}, eligible_at ${TEXT},
    last_checked_at TEXT NOT NULL, blocking_reasons_json ${LIST},
    PRIMARY KEY (project_id, asset_id)
  ) STRICT;`

/** Deleted pictures, which no machine may bring back, and changes of picture lists that wait for the cloud. */
const IMAGES = `
  CREATE TABLE IF NOT EXISTS cloud_sync_image_deletions (
    operation_id TEXT PRIMARY KEY, project_id TEXT NOT NULL, target_type TEXT NOT NULL, target_id TEXT NOT NULL,
    image_collections_json TEXT NOT NULL, collection_id ${TEXT}, remove_all_matching_references ${INTEGER},
    removed_assets_json ${LIST}, removed_images_json TEXT NOT NULL, operation_kind ${textOr('recycle')},
    expected_revision ${INTEGER}, desired_paths_hash ${TEXT}, cloud_revision ${INTEGER}, attempt_count ${INTEGER},
    next_attempt_at ${TEXT}, confirmed_at ${TEXT}, terminal_error ${TEXT}, state ${textOr('cloud_pending')},
    last_error ${TEXT}, ${WRITTEN}
  ) STRICT;
  CREATE INDEX IF NOT EXISTS cloud_sync_image_deletions_project_idx
    ON cloud_sync_image_deletions (project_id, state, updated_at);

  CREATE TABLE IF NOT EXISTS cloud_sync_legacy_image_reconciliation (
    operation_id TEXT PRIMARY KEY, project_id TEXT NOT NULL, asset_entity_id TEXT NOT NULL, local_path TEXT NOT NULL,
    target_type TEXT NOT NULL, target_id TEXT NOT NULL, collection_key TEXT NOT NULL, collection_id ${TEXT},
    position ${INTEGER}, state ${textOr('pending')}, attempt_count ${INTEGER}, next_attempt_at ${TEXT},
    last_error ${TEXT}, ${WRITTEN}
  ) STRICT;
  CREATE INDEX IF NOT EXISTS cloud_sync_legacy_image_reconciliation_project_idx
    ON cloud_sync_legacy_image_reconciliation (project_id, state, updated_at);

  CREATE TABLE IF NOT EXISTS cloud_sync_image_publications (
    project_id TEXT NOT NULL, entity_type TEXT NOT NULL, entity_id TEXT NOT NULL, state TEXT NOT NULL,
    issue_code ${TEXT}, last_error ${TEXT}, retryable ${INTEGER}, attempt_count ${INTEGER}, operation_id ${TEXT},
    operation_kind ${TEXT}, operation_images_json ${LIST}, operation_removed_images_json ${LIST},
    operation_updated_at ${TEXT}, updated_at TEXT NOT NULL,
    PRIMARY KEY (project_id, entity_type, entity_id)
  ) STRICT;`

/**
 * Several keys contain a column that may be empty, such as canvas_revision_id in
 * canvas_asset_bindings or source_sha256 in workspace_asset_migration_ledger. A primary key of a
 * STRICT table takes no NULL, so "none" has to be '' there. Two bindings without a revision for
 * the same project, chapter and node therefore collide instead of lying side by side.
 */
export function ensureCloudAssetSchema(db: SqliteDatabase): void {
  // The groups are joined without a separator, so RECORDS and LEDGER must each end with a
  // semicolon. Their order is free as far as foreign keys go, since SQLite looks for the parent
  // table when rows are written, not when the child table is created.
  // cloud_sync_image_publications has to exist before a trigger of ensureSyncMarks first fires on
  // an entity that became clean or deleted, because that trigger deletes from it.
  db.exec(RECORDS + LEDGER + IMAGES)
}
