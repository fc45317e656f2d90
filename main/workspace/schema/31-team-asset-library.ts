/*
 * Creates the local tables for a team's asset library: nodes, their media, references from graph
 * entities to media, deletion events, a state row per project, bindings between local and cloud
 * nodes, a media cache and an audit of merged scenes. They are linked by ids without foreign keys,
 * so rows can be written in any order, and deleting a node's row leaves its media and references
 * in place. Nodes, media and references each carry a revision and a deleted flag of their own.
 */
import type { SqliteDatabase } from '@main/support/sqlite'
import { INTEGER, LIST, OBJECT, TEXT, textOr } from './columns'

/** The library that a team keeps in the cloud, as last read. */
export function ensureTeamAssetLibrarySchema(db: SqliteDatabase): void {
  // In the indexes on media and references, deleted stands before the order column, so a query for
  // deleted = 0 gets its rows already sorted. variant_id and usage must not be NULL: a UNIQUE
  // constraint treats two NULLs as different, so the same reference could be stored twice. An
  // asset deleted at revisions 4 and 9 has two events, while a repeat of 4 is refused. The merge
  // audit is keyed by the duplicate, so one canonical scene can take in several.
  db.exec(`
    CREATE TABLE IF NOT EXISTS cloud_asset_nodes (
      id TEXT PRIMARY KEY, project_id TEXT NOT NULL, type TEXT NOT NULL, role ${textOr('root')},
      parent_asset_id ${TEXT}, name ${TEXT}, description ${TEXT}, tags_json ${LIST}, workspace_binding_json ${TEXT},
      revision ${INTEGER}, deleted ${INTEGER}, updated_at TEXT NOT NULL
    ) STRICT;
    CREATE INDEX IF NOT EXISTS cloud_asset_nodes_project_idx ON cloud_asset_nodes (project_id, deleted, updated_at);

    CREATE TABLE IF NOT EXISTS cloud_asset_media (
      id TEXT PRIMARY KEY, project_id TEXT NOT NULL, asset_node_id TEXT NOT NULL, media_type TEXT NOT NULL,
      purpose TEXT NOT NULL, storage_key ${TEXT}, sha256 ${TEXT}, mime ${TEXT}, size ${INTEGER},
      media_order ${INTEGER}, source_local_path ${TEXT}, revision ${INTEGER}, deleted ${INTEGER},
      updated_at TEXT NOT NULL, url ${TEXT}
    ) STRICT;
    CREATE INDEX IF NOT EXISTS cloud_asset_media_node_idx
      ON cloud_asset_media (project_id, asset_node_id, deleted, media_order);

    CREATE TABLE IF NOT EXISTS cloud_graph_asset_refs (
      id TEXT PRIMARY KEY, project_id TEXT NOT NULL, graph_entity_type TEXT NOT NULL, graph_entity_id TEXT NOT NULL,
      asset_node_id TEXT NOT NULL, asset_media_id TEXT NOT NULL, variant_id ${TEXT}, usage ${TEXT},
      sort_order ${INTEGER}, is_cover ${INTEGER}, revision ${INTEGER}, deleted ${INTEGER}, updated_at TEXT NOT NULL,
      UNIQUE (project_id, graph_entity_type, graph_entity_id, asset_media_id, variant_id, usage)
    ) STRICT;
    CREATE INDEX IF NOT EXISTS cloud_graph_asset_refs_entity_idx
      ON cloud_graph_asset_refs (project_id, graph_entity_type, graph_entity_id, deleted, sort_order);

    CREATE TABLE IF NOT EXISTS cloud_asset_deletion_events (
      id TEXT PRIMARY KEY, project_id TEXT NOT NULL, asset_id TEXT NOT NULL, delete_revision INTEGER NOT NULL,
      deleted_at TEXT NOT NULL, UNIQUE (project_id, asset_id, delete_revision)
    ) STRICT;

    CREATE TABLE IF NOT EXISTS cloud_asset_library_state (
      project_id TEXT PRIMARY KEY, protocol_version INTEGER NOT NULL DEFAULT 1, cutover_revision ${INTEGER},
      cursor ${TEXT}, migration_state ${textOr('pending')}, last_error ${TEXT}, updated_at TEXT NOT NULL
    ) STRICT;

    CREATE TABLE IF NOT EXISTS cloud_asset_node_bindings (
      project_id TEXT NOT NULL, local_node_id TEXT NOT NULL, cloud_node_id TEXT NOT NULL, updated_at TEXT NOT NULL,
      PRIMARY KEY (project_id, local_node_id)
    ) STRICT;
    CREATE INDEX IF NOT EXISTS cloud_asset_node_bindings_cloud_idx
      ON cloud_asset_node_bindings (project_id, cloud_node_id);

    CREATE TABLE IF NOT EXISTS cloud_asset_media_cache (
      project_id TEXT NOT NULL, cloud_project_id TEXT NOT NULL, cloud_media_id TEXT NOT NULL, sha256 TEXT NOT NULL,
      local_path TEXT NOT NULL, state TEXT NOT NULL, revision ${INTEGER}, last_error ${TEXT}, updated_at TEXT NOT NULL,
      PRIMARY KEY (project_id, cloud_media_id)
    ) STRICT;
    CREATE INDEX IF NOT EXISTS cloud_asset_media_cache_state_idx
      ON cloud_asset_media_cache (project_id, state, updated_at);

    CREATE TABLE IF NOT EXISTS scene_identity_merge_audit (
      project_id TEXT NOT NULL, canonical_scene_id TEXT NOT NULL, duplicate_scene_id TEXT NOT NULL,
      identity_key TEXT NOT NULL, canonical_before_json TEXT NOT NULL, duplicate_before_json TEXT NOT NULL,
      merged_after_json TEXT NOT NULL, reference_updates_json ${OBJECT}, created_at TEXT NOT NULL,
      PRIMARY KEY (project_id, duplicate_scene_id)
    ) STRICT`)
}
