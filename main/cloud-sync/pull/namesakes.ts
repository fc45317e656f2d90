import type { SqliteDatabase } from '@main/support/sqlite'
import { statement } from '@main/workspace/rows/statements'
import { nameOfRecord } from '@shared/changes/record-texts'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { isAutomaticTeamGraphParentEntityType } from '@shared/cloud-sync/entity-types'
import { isRowEntityType, WORKSPACE_ENTITY_SQLITE_TABLE } from '../entities/tables'

/** A new card whose name another one has here. Requests would tell of two, and only the authors know whether it is one. */
export function isNamesake(db: SqliteDatabase, { entityType, entityId, projectId, payload }: WorkspaceCloudEntity) {
  if (!isRowEntityType(entityType) || !isAutomaticTeamGraphParentEntityType(entityType)) return false
  const { name } = WORKSPACE_ENTITY_SQLITE_TABLE[entityType].target
  const sql = `SELECT id FROM ${name} WHERE project_id = ? AND name = ?`
  const held = statement(db, sql).all(projectId, nameOfRecord(payload))
  return held.length > 0 && held.every(({ id }) => id !== entityId)
}
