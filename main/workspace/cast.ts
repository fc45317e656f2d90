import type { SqliteDatabase } from '@main/support/sqlite'
import type { Renamed } from '@shared/chapters/source-mark'
import { tellingAliases } from '@shared/characters/aliases'
import { aliasesOfCast } from '@shared/characters/former-names'
import type { AppearanceOwner } from '@shared/characters/name-index'
import { normalizeCharacterTags } from '@shared/characters/tags'
import { renamedIn } from '@shared/episodes/name-index'
import { parseJson, trimmedList } from '@shared/values'
import { cellText } from './rows/codec'
import { statement } from './rows/statements'

export interface CastMember extends AppearanceOwner {
  aliases: readonly string[]
  formerNames: readonly string[]
}

const CAST = `SELECT id, name, tags_json,
    iif(json_valid(character_profile_json), character_profile_json ->> '$.formerNames', '') AS former_names
  FROM characters WHERE project_id = ? ORDER BY rowid`

/** A project's characters with the other names that tell whom one means. */
export function readCast(db: SqliteDatabase, projectId: string): CastMember[] {
  const cast = statement(db, CAST)
    .all(projectId)
    .map(({ id, name, tags_json, former_names }) => ({
      id: cellText(id),
      name: cellText(name),
      tags: normalizeCharacterTags(parseJson(tags_json)),
      formerNames: trimmedList(parseJson(former_names)),
    }))
  const called = aliasesOfCast(cast)
  return cast.map(({ id, name, formerNames }, at) => ({ id, name, formerNames, aliases: tellingAliases(called[at]) }))
}

const PLACES = `SELECT name, former_names_json AS former FROM scene_locations WHERE project_id = ?`
const FAMILIES = `SELECT name, extra_json ->> 'formerNames' AS former FROM scene_families WHERE project_id = ?`
const PROPS = `SELECT name, aliases_json AS former FROM prop_items WHERE project_id = ?`

/** What the author calls otherwise by now. */
export function readRenamed(db: SqliteDatabase, projectId: string): Renamed {
  const read = (sql: string) =>
    statement(db, sql)
      .all(projectId)
      .map(({ name, former }) => ({ name: cellText(name), formerNames: trimmedList(parseJson(former)) }))
  return renamedIn({
    characters: readCast(db, projectId),
    sceneFamilies: read(FAMILIES),
    sceneLocations: read(PLACES),
    propItems: read(PROPS).map(({ name, formerNames: aliases }) => ({ name, aliases })),
  })
}
