import { DELETED_PAYLOAD_HASH } from '@main/support/payload-hash'
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import {
  normalizeCloudWorkspaceOwnerType,
  normalizeCloudWorkspaceSyncMode,
  requiresExplicitCanonicalChapterSync,
  type WorkspaceCloudProjectBinding,
} from '@shared/cloud-sync/binding'

/**
 * The status of a project whose cloud project its cloud does not know. It is like one that was never shared, and can be
 * shared anew; the row stays, should the former cloud come back.
 */
export const UNKNOWN_TO_CLOUD = 'unknown'

/** Nothing for a project that is not bound; a paused one still is. */
export function readWorkspaceCloudProjectBinding(
  db: SqliteDatabase,
  localProjectId: string,
): WorkspaceCloudProjectBinding | null {
  const row = statement(db, 'SELECT * FROM cloud_sync_projects WHERE local_project_id = ?').get(localProjectId)
  if (!row?.cloud_project_id || row.sync_status === UNKNOWN_TO_CLOUD) return null
  return {
    localProjectId,
    cloudProjectId: cellText(row.cloud_project_id),
    ownerType: normalizeCloudWorkspaceOwnerType(row.owner_type),
    ownerId: cellText(row.owner_id),
    cloudRevision: Number(row.cloud_revision),
    lastPulledCursor: cellText(row.last_pulled_cursor),
    syncStatus: cellText(row.sync_status),
    syncMode: normalizeCloudWorkspaceSyncMode(row.sync_mode),
  }
}

/** The project's chapters are a team's formal text, which is published by hand. */
export const holdsTeamText = (db: SqliteDatabase, localProjectId: string): boolean =>
  requiresExplicitCanonicalChapterSync(readWorkspaceCloudProjectBinding(db, localProjectId))

/** The chapters of which the cloud holds an acknowledged version. */
export function readPublishedWorkspaceCloudChapterIds(db: SqliteDatabase, localProjectId: string): Set<string> {
  const rows = statement(
    db,
    `SELECT entity_id FROM cloud_sync_entities WHERE project_id = ? AND entity_type = 'chapter' AND deleted = 0
      AND cloud_revision > 0 AND last_remote_hash NOT IN ('', ?)`,
  ).all(localProjectId, DELETED_PAYLOAD_HASH)
  return new Set(rows.map(({ entity_id }) => cellText(entity_id)))
}
