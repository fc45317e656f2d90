// Which pictures were deleted from which record. The entries outlive a restart and protect the files from being found again.
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { deleteRow, selectRow, statement, upsertRow } from '@main/workspace/rows/statements'
import { IMAGE_PARENT_TYPES } from '@shared/cloud-sync/entity-types'
import type { CloudImageDeletion } from '@shared/cloud-sync/wire'
import { normalizeWorkspaceImagePaths, slashedPath } from '@shared/images/references'
import { asText, isOneOf, nowIso, parseJson, recordList } from '@shared/values'
import { listWorkspaceAssetCandidates } from '../files/candidates'
import { setWorkspaceImageDeletionQuarantine } from './quarantine'

const JOURNAL = { name: 'cloud_sync_image_deletions', key: ['operation_id'] }

export interface WorkspaceImageDeletionEntry {
  operationId: string
  projectId: string
  targetType: string
  targetId: string
  imageCollections: readonly string[]
  /** The variant of a character. */
  collectionId?: string
  removedAssets: readonly { assetId: string; localPath: string }[]
}

type StoredEntry = Pick<WorkspaceImageDeletionEntry, 'operationId' | 'projectId' | 'removedAssets'> & {
  removedImages: string[]
}

const toEntry = (row: Row): StoredEntry => ({
  operationId: cellText(row.operation_id),
  projectId: cellText(row.project_id),
  removedAssets: recordList(parseJson(row.removed_assets_json)).map(({ assetId, localPath }) => ({
    assetId: asText(assetId),
    localPath: asText(localPath),
  })),
  removedImages: normalizeWorkspaceImagePaths(parseJson(row.removed_images_json)),
})

export const readWorkspaceImageDeletionJournal = (db: SqliteDatabase, projectId: string): StoredEntry[] =>
  statement(db, 'SELECT * FROM cloud_sync_image_deletions WHERE project_id = ? ORDER BY created_at')
    .all(projectId)
    .map(toEntry)

/** Notes the deletion and quarantines its pictures. */
export function upsertWorkspaceImageDeletionJournal(db: SqliteDatabase, entry: WorkspaceImageDeletionEntry): void {
  const { operationId, projectId, targetType, targetId, imageCollections, collectionId = '', removedAssets } = entry
  const removedImages = normalizeWorkspaceImagePaths(removedAssets.map(({ localPath }) => localPath))
  const now = nowIso()
  upsertRow(db, JOURNAL, {
    operation_id: operationId,
    project_id: projectId,
    target_type: targetType,
    target_id: targetId,
    image_collections_json: JSON.stringify(imageCollections),
    collection_id: collectionId,
    remove_all_matching_references: 1,
    removed_assets_json: JSON.stringify(removedAssets),
    removed_images_json: JSON.stringify(removedImages),
    state: 'converged',
    created_at: cellText(selectRow(db, JOURNAL, { operation_id: operationId })?.created_at) || now,
    updated_at: now,
  })
  setWorkspaceImageDeletionQuarantine(db, { projectId, imagePaths: removedImages, pending: true })
}

/** The pictures may be shown again, unless another deletion names them too. */
function clearWorkspaceImageDeletionJournal(
  db: SqliteDatabase,
  { operationId, projectId, removedImages }: StoredEntry,
) {
  deleteRow(db, JOURNAL, { operation_id: operationId })
  const named = new Set(readWorkspaceImageDeletionJournal(db, projectId).flatMap((entry) => entry.removedImages))
  const imagePaths = removedImages.filter((path) => !named.has(path))
  setWorkspaceImageDeletionQuarantine(db, { projectId, imagePaths, pending: false })
}

const concerns = (entry: StoredEntry, { assetId }: CloudImageDeletion, localPath: string) =>
  entry.removedAssets.some((asset) => asset.assetId === assetId) || entry.removedImages.includes(localPath)

/** A record with unsent changes may list a deleted picture anew. */
export function hasUnsentChanges(db: SqliteDatabase, projectId: string, entityId: string): boolean {
  const sql = `SELECT 1 FROM cloud_sync_entities WHERE project_id = ? AND entity_id = ? AND dirty = 1
    AND entity_type IN (${IMAGE_PARENT_TYPES.map((type) => `'${type}'`).join(', ')})`
  return !!statement(db, sql).get(projectId, entityId)
}

/** A picture that was moved is deleted from its old place only. */
const isStillWanted = (db: SqliteDatabase, projectId: string, targetId: string, localPath: string) =>
  listWorkspaceAssetCandidates(db, projectId).some(
    (file) => file.localPath === localPath && (file.entityId !== targetId || hasUnsentChanges(db, projectId, targetId)),
  )

/** What the cloud tells of pictures: "restored" before the records that list them are written, deletions after them. */
export function applyRemoteWorkspaceImageDeletionDeltas(
  db: SqliteDatabase,
  projectId: string,
  deltas: readonly CloudImageDeletion[],
): void {
  for (const delta of deltas) {
    const { operationId, assetId, targetType, targetId, imageCollections, status } = delta
    const localPath = slashedPath(delta.localPath)
    if (!localPath) continue
    if (status === 'restored') {
      for (const entry of readWorkspaceImageDeletionJournal(db, projectId)) {
        if (concerns(entry, delta, localPath)) clearWorkspaceImageDeletionJournal(db, entry)
      }
      // An answer to a single path quarantines without an entry.
      setWorkspaceImageDeletionQuarantine(db, { projectId, imagePaths: [localPath], pending: false })
    } else if (isOneOf(status, ['deleted', 'purged']) && !isStillWanted(db, projectId, targetId, localPath)) {
      upsertWorkspaceImageDeletionJournal(db, {
        operationId: `remote:${operationId}:${assetId}`,
        projectId,
        targetType,
        targetId,
        imageCollections,
        removedAssets: [{ assetId, localPath }],
      })
    }
  }
}
