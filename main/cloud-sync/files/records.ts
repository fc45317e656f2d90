// What the cloud holds for each file of a project: one record per path.
import { sha256Of } from '@main/support/file-digests'
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { selectRow, statement, updateRow, upsertRow } from '@main/workspace/rows/statements'
import { assertAllowedCloudAssetLocalPath } from '@shared/cloud-sync/asset-paths'
import type { WorkspaceEntityChange } from '@shared/cloud-sync/entities'
import type { AssetContent, WorkspaceAssetCandidate } from '@shared/cloud-sync/wire'
import { assetFolderOwner } from '@shared/copies/remap'
import { asRecord, asText, clampedNumber, nowIso, trimmedText } from '@shared/values'
import { markWorkspaceAssetDeleted, upsertWorkspaceAsset, upsertWorkspaceAssetReference } from './ledger'
import { mimeFromPath, normalizeWorkspaceAssetMime } from './mime'

export interface WorkspaceCloudAssetRecord extends WorkspaceAssetCandidate, AssetContent {
  assetId: string
  objectKey: string
  objectVersionId?: string
  uploadedByUserId?: string
  updatedAt: string
}

const RECORDS = { name: 'cloud_sync_assets', key: ['project_id', 'local_path'] }
const VERSIONS = { name: 'cloud_sync_asset_versions', key: ['version_id'] }

const toRecord = (row: Row): WorkspaceCloudAssetRecord => ({
  id: cellText(row.asset_entity_id) || cellText(row.asset_id),
  projectId: cellText(row.project_id),
  kind: cellText(row.kind),
  localPath: cellText(row.local_path),
  entityId: cellText(row.entity_id),
  assetId: cellText(row.asset_id),
  objectKey: cellText(row.object_key),
  uploadedByUserId: cellText(row.uploaded_by_user_id),
  sha256: cellText(row.sha256),
  size: Number(row.size),
  mime: cellText(row.mime),
  updatedAt: cellText(row.updated_at),
})

export function readCloudAssetRecord(
  db: SqliteDatabase,
  projectId: string,
  localPath: string,
): WorkspaceCloudAssetRecord | undefined {
  const row = selectRow(db, RECORDS, { project_id: projectId, local_path: localPath })
  return row && toRecord(row)
}

/** For whoever knows only the path. A project can list a file that lies in the folder of another. */
export function readCloudAssetRecordByPath(
  db: SqliteDatabase,
  localPath: string,
): WorkspaceCloudAssetRecord | undefined {
  const sql = 'SELECT * FROM cloud_sync_assets WHERE local_path = ? ORDER BY project_id = ? DESC, updated_at DESC'
  const row = statement(db, sql).get(localPath, assetFolderOwner(localPath) ?? '')
  return row && toRecord(row)
}

/** The file can be fetched by others. Who lists it, and as what, plays no part. */
export function isCompleteCloudAssetRecord(record: WorkspaceCloudAssetRecord | undefined): boolean {
  return !!record && !!record.assetId && !!record.objectKey && !!record.sha256 && !!record.mime && record.size > 0
}

/** The record in an `asset` entity. Throws for a path that no asset may have. */
export function parseAssetEntity(
  entity: Pick<WorkspaceEntityChange, 'projectId' | 'entityId' | 'payload' | 'updatedAt'>,
): WorkspaceCloudAssetRecord | undefined {
  const payload = asRecord(entity.payload)
  const [assetId, kind] = [trimmedText(payload.assetId), trimmedText(payload.kind)]
  const localPath = trimmedText(payload.localPath)
  if (!assetId || !kind || !localPath) return undefined
  return {
    id: asText(payload.id) || entity.entityId,
    projectId: asText(payload.projectId) || entity.projectId,
    kind,
    localPath: assertAllowedCloudAssetLocalPath(localPath, kind),
    entityId: asText(payload.entityId),
    assetId,
    objectKey: asText(payload.objectKey),
    objectVersionId: asText(payload.objectVersionId),
    sha256: asText(payload.sha256),
    size: Math.trunc(clampedNumber(payload.size, 0, Number.MAX_SAFE_INTEGER, 0)),
    mime: normalizeWorkspaceAssetMime(asText(payload.mime)),
    updatedAt: asText(payload.updatedAt) || entity.updatedAt,
  }
}

export function assetEntityPayload(record: WorkspaceCloudAssetRecord) {
  const { id, projectId, kind, localPath, entityId, assetId, objectKey, sha256, size, updatedAt } = record
  const mime = normalizeWorkspaceAssetMime(record.mime || mimeFromPath(localPath))
  return { id, projectId, kind, localPath, entityId, assetId, objectKey, sha256, size, mime, updatedAt }
}

function versionId({ projectId, localPath, assetId, sha256 }: WorkspaceCloudAssetRecord): string {
  const digest = sha256Of([projectId, localPath, assetId, sha256].join('\0'))
  return `version-${digest.slice(0, 40)}`
}

/** One for each content that a path has had. The same asset can stand under other paths, too. */
function recordVersion(db: SqliteDatabase, record: WorkspaceCloudAssetRecord, columns: Row, now: string): void {
  const sql = `SELECT version_id FROM cloud_sync_asset_versions
    WHERE project_id = ? AND local_path = ? AND sha256 = ?`
  const known = statement(db, sql).get(record.projectId, record.localPath, record.sha256)?.version_id
  const seen = { ...(!known && { first_seen_at: now }), last_seen_at: now }
  upsertRow(db, VERSIONS, { version_id: known ?? versionId(record), ...columns, ...seen })
}

/** The hashes of what the path held before the record's content. `size` names the only ones that can matter. */
export function readOlderContents(
  db: SqliteDatabase,
  { projectId, localPath, sha256 }: Pick<WorkspaceCloudAssetRecord, 'projectId' | 'localPath' | 'sha256'>,
  size: number,
): string[] {
  const sql = `SELECT sha256 FROM cloud_sync_asset_versions
    WHERE project_id = ? AND local_path = ? AND size = ? AND sha256 <> ?`
  return statement(db, sql)
    .all(projectId, localPath, size, sha256)
    .map((row) => cellText(row.sha256))
}

/** Writes the record, its version and its place in the ledger. Belongs into a transaction. */
export function upsertCloudAssetRecord(db: SqliteDatabase, record: WorkspaceCloudAssetRecord): void {
  const { projectId, localPath, kind, entityId, assetId, objectKey, objectVersionId, uploadedByUserId } = record
  const { sha256, size, mime } = record
  const updatedAt = record.updatedAt || nowIso()
  const columns = {
    local_path: localPath,
    asset_entity_id: record.id,
    asset_id: assetId,
    object_key: objectKey,
    // Whoever answered for the file may not know who has sent it.
    ...(uploadedByUserId && { uploaded_by_user_id: uploadedByUserId }),
    project_id: projectId,
    kind,
    entity_id: entityId,
    sha256,
    size,
    mime,
  }
  recordVersion(db, record, columns, updatedAt)
  upsertRow(db, RECORDS, { ...columns, last_uploaded_at: record.updatedAt, updated_at: updatedAt })
  upsertWorkspaceAsset(db, { assetId, projectId, sha256, sizeBytes: size, mime, objectKey, objectVersionId })
  upsertWorkspaceAssetReference(db, {
    projectId,
    assetId,
    referenceType: kind,
    referenceId: entityId,
    collectionKey: kind,
    localPath,
  })
}

/** After a look at the content. */
export function repairWorkspaceCloudAssetMime(
  db: SqliteDatabase,
  { projectId, localPath, assetId, sha256 }: WorkspaceCloudAssetRecord,
  mime: string,
): void {
  inTransaction(db, () => {
    updateRow(db, RECORDS, { project_id: projectId, local_path: localPath, mime })
    updateRow(
      db,
      { name: VERSIONS.name, key: ['project_id', 'local_path', 'sha256'] },
      { project_id: projectId, local_path: localPath, sha256, mime },
    )
    updateRow(db, { name: 'workspace_assets', key: ['asset_id'] }, { asset_id: assetId, mime })
  })
}

/** The id may be that of the `asset` entity, of the asset or of the record that owns the file. */
export function deleteCloudAssetRecordByEntityId(db: SqliteDatabase, projectId: string, entityId: string): void {
  const rows = statement(
    db,
    `DELETE FROM cloud_sync_assets WHERE project_id = ? AND ? IN (asset_entity_id, asset_id, entity_id)
      RETURNING asset_id`,
  ).all(projectId, entityId)
  for (const { asset_id } of rows) markWorkspaceAssetDeleted(db, projectId, cellText(asset_id))
}
