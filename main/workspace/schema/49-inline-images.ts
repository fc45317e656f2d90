import type { SqliteDatabase } from '@main/support/sqlite'

const COLUMNS = [
  ['characters', 'character_images_json'],
  ['characters', 'appearance_variants_json'],
  ['scene_locations', 'scene_images_json'],
  ['scene_locations', 'color_palette_images_json'],
  ['prop_items', 'prop_images_json'],
]

/** SQLite takes the indexes only for a query that says it in the same words. */
export const holdsInlineImage = (column: string) => `${column} LIKE '%"data:image/%'`

/** Every save looks for such rows. There are hardly ever any, and it must not read all cards to find that out. */
export function ensureInlineImageIndexes(db: SqliteDatabase): void {
  for (const [table, column = ''] of COLUMNS)
    db.exec(
      `CREATE INDEX IF NOT EXISTS idx_inline_${column} ON ${table} (project_id) WHERE ${holdsInlineImage(column)}`,
    )
}
