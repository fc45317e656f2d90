import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { markWorkspaceCloudEntityDirty } from '@main/workspace/sync-marks'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { nowIso, parseJson, trimmedList } from '@shared/values'
import { buildWorkspaceCloudEntities } from '../entities/build'
import { listWorkspaceAssetCandidates } from '../files/candidates'
import { deleteCloudAssetRecordByEntityId } from '../files/records'
import { settleDirtyEntities } from './dirty'

function ensureProjectRow(db: SqliteDatabase, projectId: string): void {
  const sql = `INSERT INTO cloud_sync_projects (local_project_id, sync_status, created_at, updated_at)
    VALUES (?, 'local', ?, ?) ON CONFLICT DO UPDATE SET updated_at = excluded.updated_at`
  statement(db, sql).run(projectId, nowIso(), nowIso())
}

/**
 * Before an import: every record of the project gets a row with its hashes, and from now on each edit leaves its mark.
 * Answers the records to send, which are all that the cloud does not have yet.
 */
export function recordWorkspaceSyncSnapshot(db: SqliteDatabase, projectId: string): WorkspaceCloudEntity[] {
  return inTransaction(db, () => {
    ensureProjectRow(db, projectId)
    const known = statement(
      db,
      'SELECT 1 FROM cloud_sync_entities WHERE project_id = ? AND entity_type = ? AND entity_id = ?',
    )
    for (const { entityType, entityId } of buildWorkspaceCloudEntities(db, projectId)) {
      if (known.get(projectId, entityType, entityId)) continue
      markWorkspaceCloudEntityDirty(db, { projectId, entityType, entityId })
    }
    return settleDirtyEntities(db, projectId)
  })
}

interface ImageEntityChange {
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
      .all(projectId)
      .filter(
        (record) => removed.has(cellText(record.local_path)) || (explicitReplace && record.entity_id === entityId),
      )
    if (records.length === 0) return
    const listed = new Set(listWorkspaceAssetCandidates(db, projectId).map(({ localPath }) => localPath))
    for (const record of records) {
      if (listed.has(cellText(record.local_path))) continue
      const id = cellText(record.asset_entity_id) || cellText(record.asset_id)
      markWorkspaceCloudEntityDirty(db, { projectId, entityType: 'asset', entityId: id, deleted: true })
      // Listed again, the file must be uploaded again.
      deleteCloudAssetRecordByEntityId(db, projectId, id)
    }
  })
}
