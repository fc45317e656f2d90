import type { SqliteDatabase } from '@main/support/sqlite'

/** The other tables of a project have its id at the head of their key or of an index. */
const TABLES = [
  'knowledge_documents',
  'worldview_entries',
  'characters',
  'organizations',
  'character_relationships',
  'organization_memberships',
  'scene_families',
  'scene_locations',
  'prop_items',
  'inspiration_entries',
  'workflow_documents',
  'outline_items',
  'chapter_versions',
  'plot_threads',
]

/** Reading one project must not walk through the rows of all others. */
export function ensureProjectIndexes(db: SqliteDatabase): void {
  for (const table of TABLES) db.exec(`CREATE INDEX IF NOT EXISTS idx_${table}_of_project ON ${table} (project_id)`)
}
