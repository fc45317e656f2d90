import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import type { WaitingDocument } from '@shared/cloud-sync/document-status'
import { readWorkspaceCloudSyncProject } from './overview'

/** The split documents that the sync still has to send. Those of a team do not travel by themselves, so none waits. */
export function readWaitingDocuments(db: SqliteDatabase, projectId: string): WaitingDocument[] {
  const sql = `SELECT entity_id FROM cloud_sync_entities
    WHERE project_id = ? AND entity_type = 'chapter_parallel_document' AND dirty = 1 AND deleted = 0`
  const rows = statement(db, sql).all(projectId)
  if (rows.length === 0) return []
  const { status } = readWorkspaceCloudSyncProject(db, { id: projectId, title: '' })
  if (status === 'local' || status === 'archived') return []
  const state = status === 'error' ? 'publish-failed' : 'publishing'
  return rows.map((row) => ({ documentId: cellText(row.entity_id), state }))
}
