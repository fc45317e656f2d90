import type { SqliteDatabase } from '@main/support/sqlite'

/** Every start looks for chapters whose overrides have no second copy yet, and must not walk through their texts for that. */
export function ensureOverrideIndex(db: SqliteDatabase): void {
  db.exec(`CREATE INDEX IF NOT EXISTS idx_chapters_overrides
    ON chapters (project_id, id, asset_association_overrides_json)`)
}
