import type { SqliteDatabase } from '@main/support/sqlite'
import { statement } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import { nameOfRecord } from '@shared/changes/record-texts'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import type { PullNews } from './news'

const TABLE_OF = new Map([
  ['character', TABLES.characters.name],
  ['scene_location', TABLES.sceneLocations.name],
  ['prop_item', TABLES.propItems.name],
])

/** New cards whose names have one here already. Requests would tell of two, and only the authors know whether it is one. */
export const findNamesakes = (
  db: SqliteDatabase,
  projectId: string,
  incoming: readonly WorkspaceCloudEntity[],
): PullNews[] =>
  incoming.flatMap(({ entityType, entityId, payload }) => {
    const table = TABLE_OF.get(entityType)
    const sql = `SELECT id FROM ${table} WHERE project_id = ? AND name = ?`
    const held = table ? statement(db, sql).all(projectId, nameOfRecord(payload)) : []
    return held.length > 0 && held.every(({ id }) => id !== entityId) ? [{ kind: 'namesake', payload }] : []
  })
