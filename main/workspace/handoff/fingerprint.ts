import { hashPayload } from '@main/support/payload-hash'
import type { SqliteDatabase } from '@main/support/sqlite'
import { characterTagLabels, normalizeCharacterTags } from '@shared/characters/tags'
import type { AssetEntityType } from '@shared/mutations/types'
import { asList, parseJson, type UnknownRecord } from '@shared/values'
import { cellText, type Row } from '../rows/codec'
import { selectRow } from '../rows/statements'
import { TABLES, type Table } from '../rows/tables'

export const ASSET_TABLES: Record<AssetEntityType, Table> = {
  character: TABLES.characters,
  scene_location: TABLES.sceneLocations,
  prop_item: TABLES.propItems,
}

function aliasesOf(row: Row): unknown[] {
  return asList(parseJson(row.aliases_json)).filter((alias) => typeof alias === 'string')
}

/** The texts of an asset. Images, voices and links are left out: adding one is no conflict. */
export function normalizeAssetRow(entityType: AssetEntityType, row: Row): UnknownRecord {
  const common = { name: cellText(row.name), description: cellText(row.description) }
  if (entityType === 'character') {
    return {
      ...common,
      role: cellText(row.role),
      appearanceDescription: cellText(row.appearance_description),
      tags: characterTagLabels(normalizeCharacterTags(parseJson(row.tags_json))),
      profile: parseJson(row.character_profile_json) ?? {},
      assetKind: cellText(row.asset_kind, 'individual'),
    }
  }
  const drawn = {
    ...common,
    type: cellText(row.type),
    visualDescription: cellText(row.visual_description),
    importance: cellText(row.importance, 'minor'),
  }
  if (entityType === 'scene_location') return drawn
  return {
    ...drawn,
    aliases: aliasesOf(row),
    storyFunction: cellText(row.story_function),
    currentState: cellText(row.current_state),
  }
}

export function assetRowSha(entityType: AssetEntityType, row: Row): string {
  return hashPayload(normalizeAssetRow(entityType, row))
}

export function readAssetRow(
  db: SqliteDatabase,
  entityType: AssetEntityType,
  projectId: string,
  id: string,
): Row | undefined {
  return selectRow(db, ASSET_TABLES[entityType], { project_id: projectId, id })
}

/** Empty when there is no such row. */
export function readAssetSha(db: SqliteDatabase, entityType: AssetEntityType, projectId: string, id: string): string {
  const row = readAssetRow(db, entityType, projectId, id)
  return row ? assetRowSha(entityType, row) : ''
}
