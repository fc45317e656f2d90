import type { SqliteDatabase } from '@main/support/sqlite'
import { addMissingColumns, INTEGER } from './columns'

const TABLES = [
  'character_relationships',
  'organization_memberships',
  'plot_threads',
  'ai_messages',
  'global_assistant_sessions',
]

/** These records have no order of their own, and rows keep their place when they change. */
export function ensureListOrderColumns(db: SqliteDatabase): void {
  for (const table of TABLES) addMissingColumns(db, table, { sort_order: INTEGER })
}
