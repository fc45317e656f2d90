// What waits for the cloud after the pictures of an entity were changed, and what has become of it so far. The row goes by
// itself when the entity has nothing left to send (`schema/34-sync-marks.ts`).
import { randomUUID } from 'node:crypto'
import type { ImageListChange } from '@main/assets/rows'
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { deleteRow, selectRow, statement, upsertRow } from '@main/workspace/rows/statements'
import {
  classifyWorkspaceImagePublicationError,
  type ImagePublicationIssueCode,
  type WorkspaceImagePublicationStatus,
  workspaceImagePublicationRequiresAttention,
} from '@shared/cloud-sync/image-publication'
import type { WorkspaceImageOperation } from '@shared/images/list-operations'
import { IMAGE_ENTITY_TYPES, type ImageEntityType, type ImageOwner } from '@shared/images/types'
import { isOneOf, nowIso } from '@shared/values'
import type { HeldBackRecord } from '../run/held-back'
import { rowKeyOf } from '../state/agreed'
import { readWorkspaceCloudProjectBinding } from '../state/binding'
import { readSyncRow } from '../state/dirty'
import { recordWorkspaceImageEntitySyncSnapshot } from '../state/snapshots'
import { operationOfRow } from './operations'

const PUBLICATIONS = { name: 'cloud_sync_image_publications', key: ['project_id', 'entity_type', 'entity_id'] }
const WAITING = '图片已保存，等待 workspace outbox 同步'

function writeState(
  db: SqliteDatabase,
  entity: ImageOwner,
  state: Pick<WorkspaceImagePublicationStatus, 'state' | 'issueCode' | 'message' | 'retryable'>,
  operation?: WorkspaceImageOperation,
): void {
  const key = rowKeyOf(entity)
  upsertRow(db, PUBLICATIONS, {
    ...key,
    state: state.state,
    issue_code: state.issueCode,
    last_error: state.message,
    retryable: Number(state.retryable),
    attempt_count: Number(selectRow(db, PUBLICATIONS, key)?.attempt_count ?? 0) + 1,
    ...(operation && {
      operation_id: operation.operationId,
      operation_kind: operation.imagePatchOperation,
      operation_images_json: JSON.stringify(operation.images),
      operation_removed_images_json: JSON.stringify(operation.removedImages),
      operation_updated_at: operation.updatedAt,
    }),
    updated_at: nowIso(),
  })
}

/** One operation that does what the waiting one and the new one did. */
function joinOperations(
  waiting: WorkspaceImageOperation | undefined,
  next: WorkspaceImageOperation,
): WorkspaceImageOperation {
  if (!waiting || next.imagePatchOperation === 'replace') return next
  const removed = new Set([...waiting.removedImages, ...next.removedImages])
  for (const image of next.images) removed.delete(image)
  const kept = waiting.images.filter((image) => !removed.has(image))
  const isAddition = next.imagePatchOperation === 'add'
  const images = [...new Set(isAddition ? [...kept, ...next.images] : [...next.images, ...kept])]
  // A removal from a list that was put in order leaves the rest of it in that order.
  const isOrdered = waiting.imagePatchOperation === 'reorder' || waiting.imagePatchOperation === 'replace'
  const imagePatchOperation =
    next.imagePatchOperation === 'remove' && isOrdered && waiting.images.length > 0
      ? waiting.imagePatchOperation
      : next.imagePatchOperation
  return { ...next, imagePatchOperation, images, removedImages: [...removed] }
}

/** Without an operation, one that waits goes on waiting. */
export function markWorkspaceImagePublicationPending(
  db: SqliteDatabase,
  entity: ImageOwner,
  operation?: WorkspaceImageOperation,
): void {
  const waiting = operationOfRow(selectRow(db, PUBLICATIONS, rowKeyOf(entity)) ?? {})
  const state = { state: 'pending', issueCode: 'pending', message: WAITING, retryable: true } as const
  writeState(db, entity, state, operation && joinOperations(waiting, operation))
}

export const markWorkspaceImagePublicationFailed = (db: SqliteDatabase, entity: ImageOwner, error: unknown): void =>
  writeState(db, entity, { state: 'error', ...classifyWorkspaceImagePublicationError(error) })

/** After a run that could not send what waits here. */
export function markWaitingImagePublicationsFailed(db: SqliteDatabase, projectId: string, error: unknown): void {
  inTransaction(db, () => {
    const rows = statement(db, 'SELECT * FROM cloud_sync_image_publications WHERE project_id = ?').all(projectId)
    for (const row of rows) markWorkspaceImagePublicationFailed(db, entityOfRow(row), error)
  })
}

/** Records that cannot be sent, since the file of a picture is neither here nor in the cloud. */
export function markMissingPictures(db: SqliteDatabase, projectId: string, heldBack: readonly HeldBackRecord[]): void {
  for (const { entityType, entityId, message } of heldBack) {
    if (!isOneOf(entityType, IMAGE_ENTITY_TYPES)) continue
    markWorkspaceImagePublicationFailed(db, { projectId, entityType, entityId }, message)
  }
}

const entityOfRow = (row: Row): ImageOwner => ({
  projectId: cellText(row.project_id),
  entityType: cellText(row.entity_type) as ImageEntityType,
  entityId: cellText(row.entity_id),
})

function toStatus(row: Row): WorkspaceImagePublicationStatus {
  const isError = row.state === 'error'
  const message = cellText(row.last_error)
  const issue = classifyWorkspaceImagePublicationError(message)
  const state = {
    state: isError ? 'error' : 'pending',
    retryable: row.retryable === 1 && (!isError || issue.retryable),
    attemptCount: Number(row.attempt_count),
  } as const
  const operation = operationOfRow(row)
  return {
    ...entityOfRow(row),
    ...state,
    issueCode: isError ? issue.issueCode : (cellText(row.issue_code) as ImagePublicationIssueCode),
    message,
    updatedAt: cellText(row.updated_at),
    requiresAttention: workspaceImagePublicationRequiresAttention(state),
    ...(operation && { operation }),
  }
}

/** Oldest first. Empty unless the project belongs to a team, and is neither paused nor in the recycle bin. */
export function readWorkspaceImagePublicationStatuses(
  db: SqliteDatabase,
  projectId: string,
): WorkspaceImagePublicationStatus[] {
  const sql = `SELECT publication.* FROM cloud_sync_image_publications AS publication
    JOIN cloud_sync_projects ON local_project_id = project_id
    WHERE project_id = ? AND sync_mode = 'active' AND owner_type = 'team' AND cloud_project_id <> ''
      AND sync_status <> 'archived'
    ORDER BY publication.updated_at, entity_type, entity_id`
  return statement(db, sql).all(projectId).map(toStatus)
}

/**
 * In the transaction that changed the lists of an entity: no older list of the cloud may undo the change before the cloud
 * has it. That holds for one author's two machines as for a team.
 */
export function noteImageListChange(db: SqliteDatabase, change: ImageListChange): void {
  const { projectId, entityType, entityId, operation: kind, images, operationId = randomUUID() } = change
  // No mark, no change.
  if (!readWorkspaceCloudProjectBinding(db, projectId) || !readSyncRow(db, projectId, change)?.dirty) return
  const isRemoval = kind === 'remove'
  const removedImages = isRemoval && change.removedImages.length === 0 ? images : change.removedImages
  const entity = { projectId, entityType, entityId }
  markWorkspaceImagePublicationPending(db, entity, {
    ...entity,
    imagePatchOperation: kind,
    images: isRemoval ? [] : images,
    removedImages,
    operationId,
    updatedAt: nowIso(),
  })
  recordWorkspaceImageEntitySyncSnapshot(db, projectId, {
    entityType,
    entityId,
    explicitRemovedLocalPaths: removedImages,
    explicitReplace: kind === 'replace',
  })
}

/** Hands an entity to the next run once more. */
export function renewImagePublication(db: SqliteDatabase, entity: ImageOwner): void {
  inTransaction(db, () => {
    const row = selectRow(db, PUBLICATIONS, rowKeyOf(entity))
    if (row?.operation_id) markWorkspaceImagePublicationPending(db, entity)
    else deleteRow(db, PUBLICATIONS, rowKeyOf(entity))
  })
}
