// Pictures that were deleted elsewhere. No stale list of a page and no search of the folders may bring them back.
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { deleteRow, insertFreeRow, selectRow, statement, upsertRow } from '@main/workspace/rows/statements'
import type { CloudImageDeletion } from '@shared/cloud-sync/wire'
import { normalizeWorkspaceImagePaths, slashedPath } from '@shared/images/references'
import { isOneOf, nowIso, parseJson, recordList } from '@shared/values'
import { listWorkspaceAssetCandidates } from '../files/candidates'

/**
 * Keyed by the operation alone, so a deletion that is reported twice rewrites its row instead of
 * adding a second one.
 */
const JOURNAL = { name: 'cloud_sync_image_deletions', key: ['operation_id'] }
/**
 * Keyed by the path within its project. Several operations on one path share this row, while each
 * of them has its own in the journal.
 */
const REMOVED = { name: 'removed_images', key: ['project_id', 'path'] }

export interface WorkspaceImageDeletion {
  operationId: string
  projectId: string
  targetType: string
  targetId: string
  imageCollections: readonly string[]
  /** The variant of a character. */
  collectionId?: string
  assetId: string
  localPath: string
}

/**
 * Records the deletion twice: the journal row says which operation took the picture from which
 * record, and `removed_images` holds the bare path. `restoreImage` has to undo both.
 */
export function upsertWorkspaceImageDeletionJournal(db: SqliteDatabase, deletion: WorkspaceImageDeletion): void {
  const { operationId, projectId, assetId, localPath } = deletion
  const now = nowIso()
  // The old row is read before it is overwritten, so `created_at` keeps the time of the first
  // report while `updated_at` moves on. A missing or empty time becomes now.
  upsertRow(db, JOURNAL, {
    operation_id: operationId,
    project_id: projectId,
    target_type: deletion.targetType,
    target_id: deletion.targetId,
    image_collections_json: JSON.stringify(deletion.imageCollections),
    collection_id: deletion.collectionId ?? '',
    remove_all_matching_references: 1,
    removed_assets_json: JSON.stringify([{ assetId, localPath }]),
    removed_images_json: JSON.stringify([localPath]),
    state: 'converged',
    created_at: cellText(selectRow(db, JOURNAL, { operation_id: operationId })?.created_at) || now,
    updated_at: now,
  })
  insertFreeRow(db, REMOVED, { project_id: projectId, path: localPath })
}

const imagesOf = (row: Row) => normalizeWorkspaceImagePaths(parseJson(row.removed_images_json))

const readJournal = (db: SqliteDatabase, projectId: string): Row[] =>
  statement(db, 'SELECT * FROM cloud_sync_image_deletions WHERE project_id = ?').all(projectId)

/**
 * A restoration is matched by asset or path and not by operation, as it may come under another
 * operation id than the deletion. One that names asset `a1` also clears the row `remote:op7:a1`.
 */
function restoreImage(db: SqliteDatabase, projectId: string, { assetId, localPath }: CloudImageDeletion): void {
  for (const row of readJournal(db, projectId)) {
    const isOfAsset = recordList(parseJson(row.removed_assets_json)).some((asset) => asset.assetId === assetId)
    if (isOfAsset || imagesOf(row).includes(localPath)) deleteRow(db, JOURNAL, row)
  }
  deleteRow(db, REMOVED, { project_id: projectId, path: localPath })
}

/** A picture that was moved is deleted from its old place only. */
const isListedElsewhere = (db: SqliteDatabase, projectId: string, { targetId, localPath }: CloudImageDeletion) =>
  listWorkspaceAssetCandidates(db, projectId).some((file) => file.localPath === localPath && file.entityId !== targetId)

/** What the cloud tells of pictures, once the records that it has sent along are written. */
export function applyRemoteWorkspaceImageDeletionDeltas(
  db: SqliteDatabase,
  projectId: string,
  deltas: readonly CloudImageDeletion[],
): void {
  // The order of the reports counts: a picture that is deleted and then restored in one batch ends
  // without a row in either table.
  for (const reported of deltas) {
    const delta = { ...reported, localPath: slashedPath(reported.localPath) }
    const { operationId, assetId, localPath, status } = delta
    if (!localPath) continue
    // A status other than `restored`, `deleted` or `purged` changes nothing.
    if (status === 'restored') restoreImage(db, projectId, delta)
    else if (isOneOf(status, ['deleted', 'purged']) && !isListedElsewhere(db, projectId, delta)) {
      // One operation can delete several pictures, so the asset is part of the id: `op7` with `a1`
      // and `a2` gives `remote:op7:a1` and `remote:op7:a2`. With `op7` alone the second would
      // overwrite the first.
      upsertWorkspaceImageDeletionJournal(db, {
        ...delta,
        operationId: `remote:${operationId}:${assetId}`,
        projectId,
      })
    }
  }
}
