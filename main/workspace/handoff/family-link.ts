import { hashPayload } from '@main/support/payload-hash'
import type { SqliteDatabase } from '@main/support/sqlite'
import type { AssetMutation } from '@shared/mutations/types'
import { isAutomaticSceneFamily } from '@shared/scenes/automatic-family'
import { nowIso, trimmedText } from '@shared/values'
import type { Row } from '../rows/codec'
import { sceneFamilyCodec, sceneLocationCodec } from '../rows/scenes'
import { insertRow, selectRow, statement, updateRow } from '../rows/statements'
import { TABLES } from '../rows/tables'

/** A family that the user named, shaped or shares with other scenes stays. */
export function sceneNeedsFamilyLink(db: SqliteDatabase, projectId: string, row: Row, familyName: string): boolean {
  if (!familyName.trim()) return false
  if (!row.family_id) return true
  const family = selectRow(db, TABLES.sceneFamilies, { project_id: projectId, id: row.family_id })
  if (!family) return row.family_id === `family-${row.id}`
  if (family.name === familyName || (row.family_role && row.family_role !== row.name)) return false
  const members = statement(db, 'SELECT id FROM scene_locations WHERE project_id = ? AND family_id = ?').all(
    projectId,
    row.family_id,
  )
  return (
    members.length === 1 && isAutomaticSceneFamily(sceneFamilyCodec.fromRow(family), sceneLocationCodec.fromRow(row))
  )
}

/** `current` is the scene's row from before the mutation; a new scene has none. */
export function linkSceneFamily(
  db: SqliteDatabase,
  { projectId, entityId, payload }: AssetMutation,
  current?: Row,
): void {
  const familyName = trimmedText(payload.familyName)
  if (!familyName || (current && !sceneNeedsFamilyLink(db, projectId, current, familyName))) return

  const namesakes = statement(db, 'SELECT id FROM scene_families WHERE project_id = ? AND name = ?')
    .all(projectId, familyName)
    .map(({ id }) => id)
  const familyId = namesakes.length === 1 ? namesakes[0] : `scene-family_${hashPayload({ projectId, familyName })}`
  // The family of that id may have been renamed since; it is still the one that was meant.
  if (!selectRow(db, TABLES.sceneFamilies, { project_id: projectId, id: familyId })) {
    const now = nowIso()
    insertRow(db, TABLES.sceneFamilies, {
      id: familyId,
      project_id: projectId,
      name: familyName,
      base_scene_id: entityId,
      created_at: now,
      updated_at: now,
    })
  }
  updateRow(db, TABLES.sceneLocations, {
    project_id: projectId,
    id: entityId,
    family_id: familyId,
    family_role: current?.family_role || payload.name,
  })
}
