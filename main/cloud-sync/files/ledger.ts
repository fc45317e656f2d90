// Every asset of the cloud that a project knows, and every place that uses it.
import type { SqliteDatabase } from '@main/support/sqlite'
import { statement } from '@main/workspace/rows/statements'
import { nowIso } from '@shared/values'

interface LedgerAsset {
  assetId: string
  projectId: string
  sha256: string
  sizeBytes: number
  mime: string
  objectKey: string
  objectVersionId?: string
}

interface LedgerReference {
  projectId: string
  assetId: string
  referenceType: string
  referenceId: string
  collectionKey: string
  localPath: string
}

/** A deleted asset stays deleted. */
export function upsertWorkspaceAsset(db: SqliteDatabase, asset: LedgerAsset): void {
  const { assetId, projectId, sha256, sizeBytes, mime, objectKey, objectVersionId = '' } = asset
  if (!assetId || !projectId) throw new Error('workspace asset requires assetId and projectId')
  const now = nowIso()
  statement(
    db,
    `INSERT INTO workspace_assets
      (asset_id, project_id, sha256, size_bytes, mime, object_key, object_version_id, created_at, updated_at)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)
    ON CONFLICT (asset_id) DO UPDATE SET sha256 = excluded.sha256, size_bytes = excluded.size_bytes,
      mime = excluded.mime, object_key = excluded.object_key, object_version_id = excluded.object_version_id,
      updated_at = excluded.updated_at`,
  ).run(assetId, projectId, sha256, Math.max(0, sizeBytes), mime, objectKey, objectVersionId, now, now)
}

/** After its asset. */
export function upsertWorkspaceAssetReference(db: SqliteDatabase, reference: LedgerReference): void {
  const { projectId, assetId, referenceType, referenceId, collectionKey, localPath } = reference
  const now = nowIso()
  statement(
    db,
    `INSERT INTO workspace_asset_references
      (project_id, asset_id, reference_type, reference_id, collection_key, local_path, created_at, updated_at)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?)
    ON CONFLICT DO UPDATE SET state = 'active', updated_at = excluded.updated_at`,
  ).run(projectId, assetId, referenceType, referenceId, collectionKey, localPath, now, now)
}

export function markWorkspaceAssetDeleted(
  db: SqliteDatabase,
  projectId: string,
  assetId: string,
  deletedAt = nowIso(),
): void {
  statement(
    db,
    `UPDATE workspace_assets SET status = 'deleted', deleted_at = ?, updated_at = ?
      WHERE project_id = ? AND asset_id = ?`,
  ).run(deletedAt, deletedAt, projectId, assetId)
  statement(
    db,
    `UPDATE workspace_asset_references SET state = 'deleted', updated_at = ? WHERE project_id = ? AND asset_id = ?`,
  ).run(deletedAt, projectId, assetId)
  statement(
    db,
    `UPDATE canvas_asset_bindings SET state = 'unavailable', updated_at = ?
      WHERE project_id = ? AND asset_id = ? AND state = 'active'`,
  ).run(deletedAt, projectId, assetId)
}
