// How far the first upload of a project's files has come. After a hard end, what is unfinished tells that there is more.
import type { SqliteDatabase } from '@main/support/sqlite'
import { statement } from '@main/workspace/rows/statements'
import type { WorkspaceAssetCandidate } from '@shared/cloud-sync/wire'
import { cutText, nowIso } from '@shared/values'

export type ImportState = 'pending' | 'missing' | 'reused' | 'success' | 'failed'

const MAX_ERROR_LENGTH = 1000
const UNFINISHED = "state IN ('pending', 'failed')"

export function markAssetImport(
  db: SqliteDatabase,
  operationId: string,
  { projectId, localPath }: WorkspaceAssetCandidate,
  state: ImportState,
  error = '',
): void {
  statement(
    db,
    `INSERT INTO cloud_sync_asset_imports
      (operation_id, project_id, local_path, state, attempt_count, last_error, updated_at) VALUES (?, ?, ?, ?, 1, ?, ?)
    ON CONFLICT DO UPDATE SET state = excluded.state, attempt_count = attempt_count + 1,
      last_error = excluded.last_error, updated_at = excluded.updated_at`,
  ).run(operationId, projectId, localPath, state, cutText(error, MAX_ERROR_LENGTH), nowIso())
}

/** A later run has seen to the file. */
export function settleAssetImports(
  db: SqliteDatabase,
  { projectId, localPath }: WorkspaceAssetCandidate,
  state: ImportState,
): void {
  const sql = `UPDATE cloud_sync_asset_imports SET state = ?, last_error = '', updated_at = ?
    WHERE project_id = ? AND local_path = ? AND ${UNFINISHED}`
  statement(db, sql).run(state, nowIso(), projectId, localPath)
}

export const hasUnfinishedAssetImport = (db: SqliteDatabase, projectId: string): boolean =>
  !!statement(db, `SELECT 1 FROM cloud_sync_asset_imports WHERE project_id = ? AND ${UNFINISHED}`).get(projectId)
