import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { nameOfRecord } from '@shared/changes/record-texts'
import type { CloudOwnerType } from '@shared/cloud/project-sync'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { isAutomaticTeamGraphParentEntityType } from '@shared/cloud-sync/entity-types'
import { isRowEntityType, WORKSPACE_ENTITY_SQLITE_TABLE } from '../entities/tables'
import type { PullNews } from './news'

/** Until its author has named a card. */
const NEW_NAME = /^新(?:角色|场景|道具)(?: \d+)?$/

/**
 * Of a card whose name another one has here: requests would tell of two, and only the authors know whether it is one. Of
 * one that a teammate has renamed: whoever is writing would go on with the old name.
 */
export function newsOfName(
  db: SqliteDatabase,
  { entityType, entityId, projectId, payload }: WorkspaceCloudEntity,
  ownerType: CloudOwnerType,
): PullNews[] {
  const name = nameOfRecord(payload)
  if (!name || !isRowEntityType(entityType) || !isAutomaticTeamGraphParentEntityType(entityType)) return []
  const sql = `SELECT id, name FROM ${WORKSPACE_ENTITY_SQLITE_TABLE[entityType].target.name}
    WHERE project_id = ? AND (id = ? OR name = ?)`
  const held = statement(db, sql).all(projectId, entityId, name)
  const former = cellText(held.find(({ id }) => id === entityId)?.name)
  if (former === name) return []
  const isRenamed = ownerType === 'team' && former && !NEW_NAME.test(former)
  return [
    ...(held.some(({ id }) => id !== entityId) ? [{ kind: 'namesake', payload } as const] : []),
    ...(isRenamed ? [{ kind: 'renamed', payload: { name: `${former} → ${name}` } } as const] : []),
  ]
}
