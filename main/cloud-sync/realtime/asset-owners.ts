import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { selectRow, statement } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import { type EntityTarget, isAutomaticTeamGraphParentEntityType } from '@shared/cloud-sync/entity-types'
import { uniqueTargets } from './subscription'

const OWNER_TYPES: Record<string, string> = {
  'character-image': 'character',
  'character-avatar': 'character',
  'prop-image': 'prop_item',
  'scene-image': 'scene_location',
}

function ownerOf(db: SqliteDatabase, projectId: string, assetEntityId: string): EntityTarget[] {
  const sql = 'SELECT kind, entity_id FROM cloud_sync_assets WHERE project_id = ? AND asset_entity_id = ?'
  return statement(db, sql)
    .all(projectId, assetEntityId)
    .flatMap((row) => {
      const entityId = cellText(row.entity_id)
      const entityType = OWNER_TYPES[cellText(row.kind)]
      if (!entityId || !entityType) return []
      const isFamily =
        entityType === 'scene_location' &&
        selectRow(db, TABLES.sceneFamilies, { project_id: projectId, id: entityId }) !== undefined
      return [{ entityType: isFamily ? 'scene_family' : entityType, entityId }]
    })
}

/** The changed characters, scenes and props, and those whose files have changed. */
export function changedGraphAssetTargets(
  db: SqliteDatabase,
  localProjectId: string,
  changed: readonly EntityTarget[],
): EntityTarget[] {
  return uniqueTargets(
    changed.flatMap((entity) => {
      if (isAutomaticTeamGraphParentEntityType(entity.entityType)) return [entity]
      return entity.entityType === 'asset' ? ownerOf(db, localProjectId, entity.entityId) : []
    }),
  )
}
