// What was sent by hand, until its fate is known: after an answer that was lost, a pull tells whether it got there. Nothing
// of it is sent again by itself.
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { entityKey } from '@shared/cloud-sync/entity-types'

type Sent = Pick<WorkspaceCloudEntity, 'entityType' | 'entityId' | 'payloadHash'>

export function noteSent(db: SqliteDatabase, projectId: string, entities: readonly Sent[]): void {
  const insert = statement(db, 'INSERT OR IGNORE INTO cloud_sync_sent VALUES (?, ?, ?, ?)')
  for (const { entityType, entityId, payloadHash } of entities) insert.run(projectId, entityType, entityId, payloadHash)
}

/** The cloud has said what it holds of them. */
export function forgetSent(
  db: SqliteDatabase,
  projectId: string,
  entities: readonly Omit<Sent, 'payloadHash'>[],
): void {
  const forget = statement(db, 'DELETE FROM cloud_sync_sent WHERE project_id = ? AND entity_type = ? AND entity_id = ?')
  for (const { entityType, entityId } of entities) forget.run(projectId, entityType, entityId)
}

export const hasSent = (db: SqliteDatabase, projectId: string): boolean =>
  statement(db, 'SELECT 1 FROM cloud_sync_sent WHERE project_id = ?').get(projectId) !== undefined

/** Whether this very version of a record was sent from here. */
export function readSent(db: SqliteDatabase, projectId: string): (entity: Sent) => boolean {
  const keyOf = (entity: Sent) => `${entityKey(entity)}:${entity.payloadHash}`
  const rows = statement(db, 'SELECT * FROM cloud_sync_sent WHERE project_id = ?').all(projectId)
  const sent = new Set(
    rows.map((row) =>
      keyOf({
        entityType: cellText(row.entity_type),
        entityId: cellText(row.entity_id),
        payloadHash: cellText(row.payload_hash),
      }),
    ),
  )
  return (entity) => sent.has(keyOf(entity))
}
