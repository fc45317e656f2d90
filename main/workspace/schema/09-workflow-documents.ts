import type { SqliteDatabase } from '@main/support/sqlite'
import { addMissingColumns, defaultProjectColumn, LEGACY_VOLUME_ID, TEXT } from './columns'

export function ensureWorkflowDocumentColumns(db: SqliteDatabase): void {
  addMissingColumns(db, 'workflow_documents', { project_id: defaultProjectColumn(db), volume_id: TEXT })
  db.prepare(
    `UPDATE workflow_documents SET volume_id = coalesce(
      (SELECT id FROM outline_volumes WHERE project_id = workflow_documents.project_id ORDER BY sort_order, rowid), ?)
    WHERE coalesce(volume_id, '') = ''`,
  ).run(LEGACY_VOLUME_ID)
}
