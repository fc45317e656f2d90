import type { SqliteDatabase } from '@main/support/sqlite'
import { addMissingColumns, INTEGER, LIST, NOTHING, OBJECT, TEXT, textOr } from './columns'

const COLUMNS = {
  sort_order: INTEGER,
  appearance_description: TEXT,
  character_images_json: LIST,
  asset_kind: textOr('individual'),
  base_appearance_id: TEXT,
  appearance_variants_json: LIST,
  character_profile_json: OBJECT,
  voice_reference_json: NOTHING,
  voice_reference_history_json: LIST,
}

export function ensureCharacterColumns(db: SqliteDatabase): void {
  addMissingColumns(db, 'characters', COLUMNS, (added) => {
    if (!added.includes('sort_order')) return
    db.exec(`UPDATE characters SET sort_order = numbered.position
      FROM (SELECT rowid AS row, row_number() OVER (PARTITION BY project_id ORDER BY rowid) - 1 AS position
        FROM characters) AS numbered
      WHERE characters.rowid = numbered.row`)
  })
}
