import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { entityKey } from '@shared/cloud-sync/entity-types'
import { IMAGE_LIST_OPERATIONS, type WorkspaceImageOperation } from '@shared/images/list-operations'
import { normalizeWorkspaceImagePaths } from '@shared/images/references'
import type { ImageEntityType } from '@shared/images/types'
import { isOneOf, parseJson } from '@shared/values'

/** Nothing for a row that only tells of a failure. */
export function operationOfRow(row: Row): WorkspaceImageOperation | undefined {
  const kind = row.operation_kind
  if (!row.operation_id || !isOneOf(kind, IMAGE_LIST_OPERATIONS)) return undefined
  return {
    projectId: cellText(row.project_id),
    entityType: cellText(row.entity_type) as ImageEntityType,
    entityId: cellText(row.entity_id),
    imagePatchOperation: kind,
    images: normalizeWorkspaceImagePaths(parseJson(row.operation_images_json)),
    removedImages: normalizeWorkspaceImagePaths(parseJson(row.operation_removed_images_json)),
    operationId: cellText(row.operation_id),
    updatedAt: cellText(row.operation_updated_at),
  }
}

/** By entity key, the changes of picture lists that the cloud has not taken yet. */
export function readDurableWorkspaceImageOperations(
  db: SqliteDatabase,
  projectId: string,
): Map<string, WorkspaceImageOperation> {
  const rows = statement(db, 'SELECT * FROM cloud_sync_image_publications WHERE project_id = ?').all(projectId)
  const operations = rows.flatMap((row) => operationOfRow(row) ?? [])
  return new Map(operations.map((operation) => [entityKey(operation), operation]))
}

/** A change that was made before a teammate deleted one of its pictures must not bring that back. */
export function dropImagesFromWaitingOperations(db: SqliteDatabase, projectId: string, paths: readonly string[]): void {
  if (paths.length === 0) return
  const write = statement(
    db,
    `UPDATE cloud_sync_image_publications SET operation_images_json = ?
      WHERE project_id = ? AND entity_type = ? AND entity_id = ?`,
  )
  for (const { images, entityType, entityId } of readDurableWorkspaceImageOperations(db, projectId).values()) {
    const kept = images.filter((image) => !paths.includes(image))
    if (kept.length < images.length) write.run(JSON.stringify(kept), projectId, entityType, entityId)
  }
}
