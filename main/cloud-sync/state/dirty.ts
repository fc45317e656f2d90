// From marks to records that can be sent. A mark says only that a record was written; here it is built and compared.
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { markWorkspaceCloudEntityDirty } from '@main/workspace/sync-marks'
import { payloadRecord, type WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { entityKey } from '@shared/cloud-sync/entity-types'
import { asRecord, nowIso } from '@shared/values'
import { buildWorkspaceCloudEntities, filterPublishableWorkspaceEntities } from '../entities/build'
import { semanticHashOf, toDeletedEntity } from '../entities/model'
import { underFormerNumber } from '../pull/one-title'
import { readAgreedPayload } from './agreed'
import { readActiveCloudWorkspaceOutboxOperation } from './outbox'

export const SYNC_ENTITIES = { name: 'cloud_sync_entities', key: ['project_id', 'entity_type', 'entity_id'] }

export interface SyncRow {
  entityType: string
  entityId: string
  payloadHash: string
  semanticHash: string
  lastRemoteHash: string
  cloudRevision: number
  lastSeenRevision: number
  dirty: boolean
  deleted: boolean
  lastSyncedAt: string
  updatedAt: string
}

const toSyncRow = (row: Row): SyncRow => ({
  entityType: cellText(row.entity_type),
  entityId: cellText(row.entity_id),
  payloadHash: cellText(row.payload_hash),
  semanticHash: cellText(row.semantic_hash),
  lastRemoteHash: cellText(row.last_remote_hash),
  cloudRevision: Number(row.cloud_revision),
  lastSeenRevision: Number(row.last_seen_revision),
  dirty: row.dirty === 1,
  deleted: row.deleted === 1,
  lastSyncedAt: cellText(row.last_synced_at),
  updatedAt: cellText(row.updated_at),
})

export function readSyncRow(
  db: SqliteDatabase,
  projectId: string,
  { entityType, entityId }: Pick<SyncRow, 'entityType' | 'entityId'>,
): SyncRow | undefined {
  const sql = 'SELECT * FROM cloud_sync_entities WHERE project_id = ? AND entity_type = ? AND entity_id = ?'
  const row = statement(db, sql).get(projectId, entityType, entityId)
  return row && toSyncRow(row)
}

export const readDirtySyncRows = (db: SqliteDatabase, projectId: string): SyncRow[] =>
  statement(db, 'SELECT * FROM cloud_sync_entities WHERE project_id = ? AND dirty = 1').all(projectId).map(toSyncRow)

/**
 * Whether the record that hashes to `semanticHash` is the one that was last in step with the cloud. A row without a
 * payload hash is marked but not yet built, and still has the semantic hash of that version.
 */
export function isUnchangedSinceSync(row: SyncRow | undefined, semanticHash: string): boolean {
  if (!row || row.deleted || row.semanticHash !== semanticHash) return false
  return !row.dirty || row.payloadHash === ''
}

/**
 * Whether somebody has worked on it since. Which item a chapter tells, that its summary tells its text, and the number that
 * it has among the others, is found without him.
 */
export function isUneditedSinceSync(db: SqliteDatabase, entity: WorkspaceCloudEntity): boolean {
  if (isUnchangedSinceSync(readSyncRow(db, entity.projectId, entity), semanticHashOf(entity))) return true
  const payload = asRecord(payloadRecord(entity))
  const known = entity.entityType === 'chapter' && readAgreedPayload(db, entity, [payload])
  if (!known) return false
  const sides = [payload, ...underFormerNumber(payload, known.title)]
  const agreed = readAgreedPayload(db, entity, sides)
  const { outlineItemId, summarySource } = known
  return sides
    .map((side) => semanticHashOf({ ...entity, payload: { ...side, outlineItemId, summarySource } }))
    .includes(semanticHashOf({ ...entity, payload: agreed }))
}

/** What is to be sent: the cloud's answer to this version cleans the row. */
export function writeHashes(
  db: SqliteDatabase,
  entity: WorkspaceCloudEntity,
  semanticHash = semanticHashOf(entity),
  dirty = true,
): void {
  const sql = `UPDATE cloud_sync_entities SET payload_hash = ?, semantic_hash = ?, dirty = ?, updated_at = ?
    WHERE project_id = ? AND entity_type = ? AND entity_id = ?`
  const { projectId, entityType, entityId, payloadHash } = entity
  statement(db, sql).run(payloadHash, semanticHash, Number(dirty), nowIso(), projectId, entityType, entityId)
}

/** The mark of a record that no longer exists. */
function settleMissing(db: SqliteDatabase, projectId: string, row: SyncRow): WorkspaceCloudEntity[] {
  const { entityType, entityId } = row
  const isKnownToCloud =
    row.lastRemoteHash || row.lastSeenRevision > 0 || readActiveCloudWorkspaceOutboxOperation(db, projectId)
  // Files are deleted outright or not at all: one that no record lists for a moment is still wanted.
  if (isKnownToCloud && entityType !== 'asset') {
    markWorkspaceCloudEntityDirty(db, { projectId, entityType, entityId, deleted: true })
    return [toDeletedEntity({ projectId, entityType, entityId })]
  }
  const sql = 'DELETE FROM cloud_sync_entities WHERE project_id = ? AND entity_type = ? AND entity_id = ?'
  statement(db, sql).run(projectId, entityType, entityId)
  return []
}

/**
 * The records of a project that must be sent, as they stand now, and their hashes in their rows: the answer to this very
 * version cleans the row, and a later edit keeps it dirty. A record that means the same as before loses its mark. What
 * `isWanted` leaves out stays marked and is not built. Call it in the turn of the workspace store in which the base
 * revision is read, after `writePublications`.
 */
export function settleDirtyEntities(
  db: SqliteDatabase,
  projectId: string,
  isWanted: (row: SyncRow) => boolean = () => true,
): WorkspaceCloudEntity[] {
  return inTransaction(db, () => {
    const rows = readDirtySyncRows(db, projectId).filter(isWanted)
    const records = rows.filter(({ deleted }) => !deleted)
    const built = new Map(
      records.length > 0
        ? buildWorkspaceCloudEntities(db, projectId, { records }).map((entity) => [entityKey(entity), entity])
        : [],
    )
    const changed = rows.flatMap((row) => {
      if (row.deleted) return [toDeletedEntity({ projectId, ...row }, row.payloadHash)]
      const entity = built.get(entityKey(row))
      if (!entity) return settleMissing(db, projectId, row)
      const semanticHash = semanticHashOf(entity)
      const isDirty = !isUnchangedSinceSync(row, semanticHash)
      writeHashes(db, entity, semanticHash, isDirty)
      return isDirty ? [entity] : []
    })
    return filterPublishableWorkspaceEntities(changed)
  })
}
