import type { SqliteDatabase } from '@main/support/sqlite'
import { addMissingColumns, INTEGER } from './columns'

/** Whether the cloud has refused the visual style of a team's work, which then stays on this machine. */
export const ensureStyleRefusalColumn = (db: SqliteDatabase): void =>
  addMissingColumns(db, 'cloud_sync_projects', { refuses_style: INTEGER })
