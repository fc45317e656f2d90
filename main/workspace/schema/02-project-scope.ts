import type { SqliteDatabase } from '@main/support/sqlite'
import { addMissingColumns, defaultProjectColumn } from './columns'

const TABLES = [
  'worldview_entries',
  'characters',
  'organizations',
  'character_relationships',
  'organization_memberships',
  'scene_families',
  'scene_locations',
  'prop_items',
  'inspiration_entries',
  'outline_volumes',
  'outline_items',
  'chapters',
  'chapter_versions',
  'chapter_parallel_documents',
  'ai_messages',
]

export function ensureProjectScopedColumns(db: SqliteDatabase): void {
  const columns = { project_id: defaultProjectColumn(db) }
  for (const table of TABLES) addMissingColumns(db, table, columns)
}
