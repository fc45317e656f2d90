import type { SqliteDatabase } from '@main/support/sqlite'
import { addMissingColumns, LIST } from './columns'

/** The ids that a work had in the archives through which it has come. */
export const ensureFormerIds = (db: SqliteDatabase): void =>
  addMissingColumns(db, 'projects', { former_ids_json: LIST })
