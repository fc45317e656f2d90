import type { SqliteDatabase } from '@main/support/sqlite'
import { addMissingColumns, LEGACY_VOLUME_ID, textOr } from './columns'

export function ensureVolumeColumns(db: SqliteDatabase): void {
  addMissingColumns(db, 'outline_items', { volume_id: textOr(LEGACY_VOLUME_ID), status: textOr('planned') })
  addMissingColumns(db, 'chapters', { volume_id: textOr(LEGACY_VOLUME_ID) })
}
