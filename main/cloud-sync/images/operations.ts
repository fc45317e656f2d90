import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { entityKey } from '@shared/cloud-sync/entity-types'
import { IMAGE_LIST_OPERATIONS, type WorkspaceImageOperation } from '@shared/images/list-operations'
import { normalizeWorkspaceImagePaths } from '@shared/images/references'
import type { ImageEntityType } from '@shared/images/types'
import { isOneOf, parseJson } from '@shared/values'

/** By entity key, the changes of picture lists that the cloud has not taken yet. */
export function readDurableWorkspaceImageOperations(
  db: SqliteDatabase,
  projectId: string,
): Map<string, WorkspaceImageOperation> {
  const sql = "SELECT * FROM cloud_sync_image_publications WHERE project_id = ? AND operation_id <> ''"
  const rows = statement(db, sql).all(projectId)
  return new Map(
    rows.flatMap((row) => {
      const [entityType, entityId] = [cellText(row.entity_type) as ImageEntityType, cellText(row.entity_id)]
      const kind = row.operation_kind
      if (!isOneOf(kind, IMAGE_LIST_OPERATIONS)) return []
      const operation: WorkspaceImageOperation = {
        projectId,
        entityType,
        entityId,
        imagePatchOperation: kind,
        images: normalizeWorkspaceImagePaths(parseJson(row.operation_images_json)),
        removedImages: normalizeWorkspaceImagePaths(parseJson(row.operation_removed_images_json)),
        operationId: cellText(row.operation_id),
        updatedAt: cellText(row.operation_updated_at),
      }
      return [[entityKey({ entityType, entityId }), operation] as const]
    }),
  )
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
