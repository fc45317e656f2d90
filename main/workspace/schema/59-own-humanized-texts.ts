import type { SqliteDatabase } from '@main/support/sqlite'
import { addMissingColumns, LIST } from './columns'

/** By chapter of a team what its author has published from here of its de-AI text. */
export function ensureOwnHumanizedTexts(db: SqliteDatabase): void {
  addMissingColumns(db, 'cloud_sync_own_texts', { humanized_texts_json: LIST })
}
