import type { SqliteDatabase } from '@main/support/sqlite'
import { addMissingColumns, LIST } from './columns'

/** What a scene was called before its author renamed it. A family keeps its own among its further fields. */
export function ensureFormerSceneNames(db: SqliteDatabase): void {
  addMissingColumns(db, 'scene_locations', { former_names_json: LIST })
}
