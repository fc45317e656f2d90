import type { SqliteDatabase } from '@main/support/sqlite'

/** What the row of a Feishu Base said when its record was last imported. */
export function ensureFeishuCellSchema(db: SqliteDatabase): void {
  db.exec(`CREATE TABLE IF NOT EXISTS feishu_imported_cells (
      project_id TEXT NOT NULL, record_id TEXT NOT NULL, cells_json TEXT NOT NULL,
      PRIMARY KEY (project_id, record_id)
    ) STRICT`)
}
