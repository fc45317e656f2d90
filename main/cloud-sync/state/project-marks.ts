// The states of a project against the cloud. None of these touches a project that is not bound.
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { nowIso } from '@shared/values'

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

export function markProjectCloudArchived(db: SqliteDatabase, localProjectId: string): void {
  setStatus(db, localProjectId, 'archived')
  clearWorkspaceCloudProjectImagePublicationStatuses(db, localProjectId)
}

/** Answers the local projects that are bound to the cloud project. */
export function markProjectCloudRestored(db: SqliteDatabase, cloudProjectId: string): string[] {
  const sql = `UPDATE cloud_sync_projects SET last_error = '', updated_at = ?, sync_status = iif(EXISTS (
      SELECT 1 FROM cloud_sync_entities WHERE project_id = local_project_id AND dirty = 1), 'pending', 'synced')
    WHERE cloud_project_id = ? AND cloud_project_id <> '' RETURNING local_project_id`
  const rows = statement(db, sql).all(nowIso(), cloudProjectId)
  return rows.map(({ local_project_id }) => cellText(local_project_id))
}

/** The project then counts as failed until a mark clears the error. */
export function markProjectSyncError(db: SqliteDatabase, localProjectId: string, message: string): void {
  const sql = `UPDATE cloud_sync_projects SET sync_status = 'pending', last_error = ?, updated_at = ?
    WHERE local_project_id = ?`
  statement(db, sql).run(message.slice(0, 2000), nowIso(), localProjectId)
}
