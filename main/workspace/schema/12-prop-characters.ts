import type { SqliteDatabase } from '@main/support/sqlite'
import { addMissingColumns, LIST } from './columns'

export function ensurePropCharacterColumns(db: SqliteDatabase): void {
  addMissingColumns(db, 'prop_items', { character_ids_json: LIST }, () => {
    db.exec("UPDATE prop_items SET character_ids_json = json_array(character_id) WHERE trim(character_id) <> ''")
  })
}
