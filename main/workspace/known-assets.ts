import type { SqliteDatabase } from '@main/support/sqlite'
import { type KnownAssets, knownAssetsOf } from '@shared/extraction/asset-finder'
import { normalizeAssetExtractionState } from '@shared/extraction/state'
import type { AssetDeletions } from '@shared/extraction/types'
import { parseJson } from '@shared/values'
import { characterCodec } from './rows/characters'
import type { Codec } from './rows/codec'
import { propItemCodec } from './rows/props'
import { sceneFamilyCodec, sceneLocationCodec } from './rows/scenes'
import { selectRow, statement } from './rows/statements'
import { TABLES, type Table } from './rows/tables'

export function readDeletions(db: SqliteDatabase, projectId: string): AssetDeletions | undefined {
  const settings = selectRow(db, TABLES.workspaceSettings, { id: projectId })
  return normalizeAssetExtractionState(parseJson(settings?.asset_extraction_state_json)).deleted
}

/** A project's cards by their names, and those that its author has deleted. */
export function readKnownAssets(
  db: SqliteDatabase,
  projectId: string,
): { known: KnownAssets; deletions?: AssetDeletions } {
  const read = <T>({ name }: Table, codec: Codec<T>) =>
    statement(db, `SELECT * FROM ${name} WHERE project_id = ? ORDER BY rowid`).all(projectId).map(codec.fromRow)
  return {
    known: knownAssetsOf({
      characters: read(TABLES.characters, characterCodec),
      sceneFamilies: read(TABLES.sceneFamilies, sceneFamilyCodec),
      sceneLocations: read(TABLES.sceneLocations, sceneLocationCodec),
      propItems: read(TABLES.propItems, propItemCodec),
    }),
    deletions: readDeletions(db, projectId),
  }
}
