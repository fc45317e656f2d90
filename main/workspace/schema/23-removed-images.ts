/*
 * Creates a table in which a removed image path stands at most once per project.
 */
import type { SqliteDatabase } from '@main/support/sqlite'

export function ensureRemovedImagesSchema(db: SqliteDatabase): void {
  db.exec(`CREATE TABLE IF NOT EXISTS removed_images (
    project_id TEXT NOT NULL, path TEXT NOT NULL, PRIMARY KEY (project_id, path)
  ) STRICT`)
}
