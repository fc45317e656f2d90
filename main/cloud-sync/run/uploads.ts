import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { markWorkspaceCloudEntityDirty } from '@main/workspace/sync-marks'
import type { WorkspaceAssetCandidate } from '@shared/cloud-sync/wire'
import { listWorkspaceAssetCandidates } from '../files/candidates'
import { isCompleteCloudAssetRecord, readCloudAssetRecord } from '../files/records'
import { readDirtySyncRows } from '../state/dirty'

/**
 * The files that a run brings to the cloud: those of the records to send, which may be new under an old name, and every
 * other that has not got there, as after an import that was cut short.
 */
export function listFilesToUpload(db: SqliteDatabase, projectId: string): WorkspaceAssetCandidate[] {
  const changed = new Set(readDirtySyncRows(db, projectId).map(({ entityId }) => entityId))
  return listWorkspaceAssetCandidates(db, projectId).filter(
    ({ entityId, localPath }) =>
      changed.has(entityId) || !isCompleteCloudAssetRecord(readCloudAssetRecord(db, projectId, localPath)),
  )
}

/** The records of uploaded files travel like any other. One that is the same as before loses its mark when it is built. */
export function markUploadedFiles(db: SqliteDatabase, projectId: string, uploadedIds: Iterable<string>): void {
  const unknown = statement(
    db,
    `SELECT asset_entity_id FROM cloud_sync_assets AS asset WHERE project_id = ? AND asset_entity_id <> ''
      AND NOT EXISTS (SELECT 1 FROM cloud_sync_entities AS entity WHERE entity.project_id = asset.project_id
        AND entity_type = 'asset' AND entity.entity_id = asset_entity_id)`,
  )
  inTransaction(db, () => {
    const ids = new Set([...uploadedIds, ...unknown.all(projectId).map((row) => cellText(row.asset_entity_id))])
    for (const entityId of ids) markWorkspaceCloudEntityDirty(db, { projectId, entityType: 'asset', entityId })
  })
}
