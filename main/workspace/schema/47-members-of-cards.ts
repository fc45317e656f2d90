import type { SqliteDatabase } from '@main/support/sqlite'
import { addMissingColumns, OBJECT } from './columns'

const TABLES = ['characters', 'scene_locations', 'prop_items', 'chapters', 'reference_works']

/** What a newer release on another machine has written beside the fields that are known here. */
export function ensureFurtherCardMembers(db: SqliteDatabase): void {
  for (const table of TABLES) addMissingColumns(db, table, { extra_json: OBJECT })
}
