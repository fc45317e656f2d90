/*
 * Stores a scene location from the cloud. Before the row reaches writeRow, ids of absorbed scenes
 * are replaced, missing former names are completed from the row held here, and the identity key is
 * worked out anew. That key depends on the name of the scene's family, which is read from the
 * database, so a family has to be written before its scenes.
 */
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { sceneLocationCodec, withIdentityKey } from '@main/workspace/rows/scenes'
import { selectRow } from '@main/workspace/rows/statements'
import { resolveCanonicalSceneIdentityId } from '@main/workspace/scene-aliases'
import { withFreeIdentityKey } from '@main/workspace/snapshot/write'
import type { Renamable } from '@shared/characters/former-names'
import { rememberingName } from '@shared/scenes/former-names'
import { asRecord, asText, type UnknownRecord } from '@shared/values'
import { WORKSPACE_ENTITY_SQLITE_TABLE } from './tables'
import { type Incoming, writeRow } from './write-row'

/** What names a scene that another one has absorbed names that one. */
function remapSceneAssetStateAliases(db: SqliteDatabase, projectId: string, value: unknown): UnknownRecord {
  const state = asRecord(value)
  const canonical = (id: unknown) => resolveCanonicalSceneIdentityId(db, projectId, asText(id))
  const { baseSceneId, inheritedFromSceneId } = state
  return {
    ...state,
    baseSceneId: canonical(baseSceneId),
    inheritedFromSceneId: canonical(inheritedFromSceneId),
  }
}

/** An older program on another machine does not know the earlier names, and sends none. */
function formerNamesOf({ db, projectId, entityId, payload }: Incoming): unknown {
  const { target } = WORKSPACE_ENTITY_SQLITE_TABLE.scene_location
  // Nothing is held if the names were sent or the scene is new here. In both cases the payload's
  // own value stands.
  const held = payload.formerNames ? undefined : selectRow(db, target, { project_id: projectId, id: entityId })
  if (!held) return payload.formerNames
  // Compares the held scene with the incoming name, so this has to run before the row is
  // overwritten.
  return rememberingName<Renamable>(sceneLocationCodec.fromRow(held), { name: asText(payload.name) }).formerNames
}

export function writeSceneLocation(incoming: Incoming): boolean {
  const { db, projectId, entityId, payload } = incoming
  const kind = WORKSPACE_ENTITY_SQLITE_TABLE.scene_location
  const assetState = remapSceneAssetStateAliases(db, projectId, payload.assetState)
  const scene = { ...payload, assetState, formerNames: formerNamesOf(incoming) }
  const row: Row = { ...kind.toRow(scene), id: entityId, project_id: projectId }
  // Looked up within the same project. Without a family, or with an unnamed one, the key is made
  // without a family name.
  const family = selectRow(db, WORKSPACE_ENTITY_SQLITE_TABLE.scene_family.target, {
    project_id: projectId,
    id: row.family_id,
  })
  // Made from the decoded row rather than the payload, so that it rests on the values that will be
  // stored.
  const { identityKey = '' } = withIdentityKey(sceneLocationCodec.fromRow(row), cellText(family?.name) || undefined)
  return writeRow(incoming, kind, withFreeIdentityKey(db, { ...row, identity_key: identityKey }))
}
