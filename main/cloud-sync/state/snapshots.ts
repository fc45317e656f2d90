import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { insertRow, statement } from '@main/workspace/rows/statements'
import { markWorkspaceCloudEntityDirty } from '@main/workspace/sync-marks'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { entityKey } from '@shared/cloud-sync/entity-types'
import { nowIso, parseJson, trimmedList } from '@shared/values'
import { semanticHashOf } from '../entities/model'
import { SYNC_ENTITIES, settleDirtyEntities } from './dirty'

function ensureProjectRow(db: SqliteDatabase, projectId: string): void {
  const sql = `INSERT INTO cloud_sync_projects (local_project_id, sync_status, created_at, updated_at)
    VALUES (?, 'local', ?, ?) ON CONFLICT DO UPDATE SET updated_at = excluded.updated_at`
  statement(db, sql).run(projectId, nowIso(), nowIso())
}

/**
 * Before and during an import: every record of the project gets a row with its hashes, and from now on each edit leaves
 * its mark. `entities` are all of them, built in this turn.
 */
export function recordWorkspaceSyncSnapshot(
  db: SqliteDatabase,
  projectId: string,
  entities: readonly WorkspaceCloudEntity[],
): void {
  inTransaction(db, () => {
    ensureProjectRow(db, projectId)
    const known = statement(db, 'SELECT entity_type, entity_id FROM cloud_sync_entities WHERE project_id = ?').all(
      projectId,
    )
    const keys = new Set(
      known.map((row) => entityKey({ entityType: cellText(row.entity_type), entityId: cellText(row.entity_id) })),
    )
    settleDirtyEntities(db, projectId, { build: () => entities })
    for (const entity of entities) {
      if (keys.has(entityKey(entity))) continue
      insertRow(db, SYNC_ENTITIES, {
        project_id: projectId,
        entity_type: entity.entityType,
        entity_id: entity.entityId,
        payload_hash: entity.payloadHash,
        semantic_hash: semanticHashOf(entity),
        dirty: 1,
        updated_at: nowIso(),
      })
    }
  })
}

/** Where a record can name a file: as a whole column, or as a text within JSON. */
const FILE_COLUMNS: Record<string, string[]> = {
  characters: [
    'avatar',
    'character_images_json',
    'appearance_variants_json',
    'voice_reference_json',
    'voice_reference_history_json',
  ],
  scene_families: ['color_palette_images_json', 'spatial_blueprint_json'],
  scene_locations: ['scene_images_json', 'color_palette_images_json'],
  prop_items: ['prop_images_json'],
  chapters: ['asset_association_overrides_json'],
  projects: ['cover', 'cover_history_json'],
  project_workspace_settings: ['visual_style_profile_json'],
}

/** Whether any record of the project still shows the file. */
export function isFileListed(db: SqliteDatabase, projectId: string, localPath: string): boolean {
  return Object.entries(FILE_COLUMNS).some(([table, columns]) => {
    const owner = ['projects', 'project_workspace_settings'].includes(table) ? 'id' : 'project_id'
    const mentions = columns.map((column) => `${column} = @path OR instr(${column}, @quoted)`).join(' OR ')
    const sql = `SELECT 1 FROM ${table} WHERE ${owner} = @projectId AND (${mentions}) LIMIT 1`
    return statement(db, sql).get({ projectId, path: localPath, quoted: JSON.stringify(localPath) }) !== undefined
  })
}

export interface ImageEntityChange {
  entityType: string
  entityId: string
  /** What the user has removed, the removals of a waiting operation included. */
  explicitRemovedLocalPaths?: readonly string[]
  /** The list was replaced as a whole. */
  explicitReplace?: boolean
}

/**
 * After the images of an entity were changed: deletes the cloud's files that were removed here, unless another record
 * lists them, as after a move. The entity itself was marked when it was written.
 */
export function recordWorkspaceImageEntitySyncSnapshot(
  db: SqliteDatabase,
  projectId: string,
  { entityType, entityId, explicitRemovedLocalPaths, explicitReplace }: ImageEntityChange,
): void {
  inTransaction(db, () => {
    const waiting = statement(
      db,
      `SELECT operation_removed_images_json AS removed FROM cloud_sync_image_publications
        WHERE project_id = ? AND entity_type = ? AND entity_id = ?`,
    ).get(projectId, entityType, entityId)
    const removed = new Set([...trimmedList(explicitRemovedLocalPaths), ...trimmedList(parseJson(waiting?.removed))])
    const records = statement(db, 'SELECT * FROM cloud_sync_assets WHERE project_id = ?')
    for (const record of records.all(projectId)) {
      const localPath = cellText(record.local_path)
      const isRemoved = removed.has(localPath) || (explicitReplace && record.entity_id === entityId)
      if (!isRemoved || isFileListed(db, projectId, localPath)) continue
      const id = cellText(record.asset_entity_id) || cellText(record.asset_id)
      markWorkspaceCloudEntityDirty(db, { projectId, entityType: 'asset', entityId: id, deleted: true })
    }
  })
}
