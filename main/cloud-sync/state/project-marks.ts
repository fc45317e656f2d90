// The states of a project against the cloud. None of these touches a project that is not bound.
import { inTransaction, quoteIdentifier, type SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { nowIso } from '@shared/values'
import { isProjectUnknownToCloud } from '../answers'
import { UNKNOWN_TO_CLOUD } from './binding'

const BOUND = "local_project_id = ? AND cloud_project_id <> ''"

function setStatus(db: SqliteDatabase, projectId: string, status: string, more = '', where = BOUND): boolean {
  const sql = `UPDATE cloud_sync_projects SET sync_status = ?, last_error = '', ${more} updated_at = ? WHERE ${where}`
  return statement(db, sql).run(status, nowIso(), projectId).changes > 0
}

/** Failures are forgotten. Changes that the cloud has not taken must outlast the pause. */
export function clearWorkspaceCloudProjectImagePublicationStatuses(db: SqliteDatabase, localProjectId: string): void {
  const sql = "DELETE FROM cloud_sync_image_publications WHERE project_id = ? AND operation_id = ''"
  statement(db, sql).run(localProjectId)
}

/** False for a project that is not bound. */
export function pauseWorkspaceCloudSync(db: SqliteDatabase, localProjectId: string): boolean {
  const isPaused = setStatus(db, localProjectId, 'local', "sync_mode = 'local-only',")
  clearWorkspaceCloudProjectImagePublicationStatuses(db, localProjectId)
  return isPaused
}

export const resumeWorkspaceCloudSync = (db: SqliteDatabase, localProjectId: string): boolean =>
  setStatus(db, localProjectId, 'synced', "sync_mode = 'active',")

export const markProjectSyncHealthy = (db: SqliteDatabase, localProjectId: string): void =>
  void setStatus(db, localProjectId, 'synced', '', `${BOUND} AND sync_mode = 'active'`)

export const markProjectSyncRecovering = (db: SqliteDatabase, localProjectId: string): void =>
  void setStatus(db, localProjectId, 'syncing')

/** It goes on when the project is in a list of the cloud again. `refusal` is what the cloud says, if it was asked. */
export function markProjectCloudArchived(db: SqliteDatabase, localProjectId: string, refusal?: unknown): void {
  setStatus(db, localProjectId, isProjectUnknownToCloud(refusal) ? UNKNOWN_TO_CLOUD : 'archived')
  clearWorkspaceCloudProjectImagePublicationStatuses(db, localProjectId)
}

/** It was in the recycle bin or unknown when its cloud was last asked. */
export function isOutOfCloud(db: SqliteDatabase, localProjectId: string): boolean {
  const sql = 'SELECT 1 FROM cloud_sync_projects WHERE local_project_id = ? AND sync_status IN (?, ?)'
  return statement(db, sql).get(localProjectId, 'archived', UNKNOWN_TO_CLOUD) !== undefined
}

/** Before the project is shared anew: nothing that was sent to a cloud which is gone may pass for sent. */
export function forgetFormerCloud(db: SqliteDatabase, localProjectId: string): void {
  inTransaction(db, () => {
    const sql = 'DELETE FROM cloud_sync_projects WHERE local_project_id = ? AND sync_status = ?'
    if (statement(db, sql).run(localProjectId, UNKNOWN_TO_CLOUD).changes === 0) return
    const tables = db.prepare<[], string>(`SELECT tables.name FROM sqlite_schema AS tables
      JOIN pragma_table_info(tables.name) AS columns
      WHERE tables.type = 'table' AND tables.name GLOB 'cloud_*' AND columns.name = 'project_id'`)
    for (const name of tables.pluck().all())
      db.prepare(`DELETE FROM ${quoteIdentifier(name)} WHERE project_id = ?`).run(localProjectId)
  })
}

/** Answers the local projects that are bound to the cloud project. */
export function markProjectCloudRestored(db: SqliteDatabase, cloudProjectId: string): string[] {
  const sql = `UPDATE cloud_sync_projects SET last_error = '', updated_at = ?, sync_status = iif(EXISTS (
      SELECT 1 FROM cloud_sync_entities WHERE project_id = local_project_id AND dirty = 1), 'pending', 'synced')
    WHERE cloud_project_id = ? AND cloud_project_id <> '' RETURNING local_project_id`
  const rows = statement(db, sql).all(nowIso(), cloudProjectId)
  return rows.map(({ local_project_id }) => cellText(local_project_id))
}

/** Until the cloud takes it, the style of a team's work stays here, and is nothing that waits to be sent. */
export function markStyleRefused(db: SqliteDatabase, localProjectId: string, isRefused: boolean): void {
  const sql = 'UPDATE cloud_sync_projects SET refuses_style = ? WHERE local_project_id = ?'
  statement(db, sql).run(Number(isRefused), localProjectId)
}

/** The project then counts as failed until a mark clears the error. */
export function markProjectSyncError(db: SqliteDatabase, localProjectId: string, message: string): void {
  const sql = `UPDATE cloud_sync_projects SET sync_status = 'pending', last_error = ?, updated_at = ?
    WHERE local_project_id = ?`
  statement(db, sql).run(message.slice(0, 2000), nowIso(), localProjectId)
}
