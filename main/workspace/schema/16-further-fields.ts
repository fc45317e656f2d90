import type { SqliteDatabase } from '@main/support/sqlite'
import { addMissingColumns, OBJECT } from './columns'

const TABLES = [
  'worldview_entries',
  'organizations',
  'character_relationships',
  'organization_memberships',
  'inspiration_entries',
  'plot_threads',
  'outline_volumes',
  'outline_items',
  'chapter_versions',
  'scene_families',
  'ai_messages',
  'global_assistant_sessions',
  'ai_runs',
]

/** The members of a record that have no column of their own. */
export function ensureFurtherFieldColumns(db: SqliteDatabase): void {
  for (const table of TABLES) addMissingColumns(db, table, { extra_json: OBJECT })
}
