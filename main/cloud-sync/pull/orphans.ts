// Some records have no place here without the one that they belong to, and the cloud may send that later: it had refused it
// at first. Since it sends nothing twice, they wait in the database.
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { deleteRow, statement, upsertRow } from '@main/workspace/rows/statements'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { entityKey } from '@shared/cloud-sync/entity-types'
import { parseJson } from '@shared/values'
import { toEntity } from '../entities/model'
import { lacksParent } from '../entities/rows'
import { rowKeyOf } from '../state/agreed'

const ORPHANS = { name: 'cloud_sync_orphans', key: ['project_id', 'entity_type', 'entity_id'] }

const toOrphan = (row: Row): WorkspaceCloudEntity => ({
  ...toEntity({
    projectId: cellText(row.project_id),
    entityType: cellText(row.entity_type),
    entityId: cellText(row.entity_id),
    payload: parseJson(row.payload_json),
    updatedAt: cellText(row.updated_at),
  }),
  remotePayloadHash: cellText(row.remote_payload_hash),
})

/** Of the records that found no place, those whose parent may still come. */
export function keepOrphans(db: SqliteDatabase, skipped: readonly WorkspaceCloudEntity[]): void {
  for (const entity of skipped) {
    if (entity.deleted || !lacksParent(db, entity)) continue
    upsertRow(db, ORPHANS, {
      ...rowKeyOf(entity),
      payload_json: JSON.stringify(entity.payload),
      remote_payload_hash: entity.remotePayloadHash || entity.payloadHash,
      updated_at: entity.updatedAt,
    })
  }
}

/** Those whose parents are here or among `remote` wait no longer. Where `remote` has a newer word, that alone counts. */
export function takeOrphans(
  db: SqliteDatabase,
  projectId: string,
  remote: readonly WorkspaceCloudEntity[],
): WorkspaceCloudEntity[] {
  const rows = statement(db, 'SELECT * FROM cloud_sync_orphans WHERE project_id = ?').all(projectId)
  if (rows.length === 0) return []
  const told = new Set(remote.map(entityKey))
  const arriving = new Set(remote.filter(({ deleted }) => !deleted).map(entityKey))
  return rows.flatMap((row) => {
    const orphan = toOrphan(row)
    const isOutdated = told.has(entityKey(orphan))
    if (!isOutdated && lacksParent(db, orphan, arriving)) return []
    deleteRow(db, ORPHANS, row)
    return isOutdated ? [] : [orphan]
  })
}
