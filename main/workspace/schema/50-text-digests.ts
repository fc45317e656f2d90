import type { SqliteDatabase } from '@main/support/sqlite'

export interface DigestedTexts {
  table: string
  column: string
}

/** What stands in a page for the long texts of these columns. Whatever changes a text takes its digest away. */
export const DIGESTED_TEXTS: readonly DigestedTexts[] = [
  { table: 'chapters', column: 'humanized_content' },
  { table: 'chapter_versions', column: 'content' },
]

export function ensureTextDigestSchema(db: SqliteDatabase): void {
  db.exec(`CREATE TABLE IF NOT EXISTS text_digests (
    project_id TEXT NOT NULL, source TEXT NOT NULL, id TEXT NOT NULL, digest TEXT NOT NULL,
    PRIMARY KEY (project_id, source, id)) STRICT`)
  for (const { table, column } of DIGESTED_TEXTS) {
    for (const [event, name] of [
      [`UPDATE OF ${column}`, 'changed'],
      ['DELETE', 'deleted'],
    ])
      db.exec(`CREATE TRIGGER IF NOT EXISTS ${table}_digest_${name} AFTER ${event} ON ${table} BEGIN
        DELETE FROM text_digests WHERE project_id = OLD.project_id AND source = '${table}' AND id = OLD.id;
      END`)
  }
}
