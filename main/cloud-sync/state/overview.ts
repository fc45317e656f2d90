import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import type {
  BackgroundSyncState,
  WorkspaceCloudSyncOverview,
  WorkspaceCloudSyncProject,
} from '@shared/cloud/project-sync'
import {
  normalizeCloudWorkspaceOwnerType,
  normalizeCloudWorkspaceSyncMode,
  requiresExplicitCanonicalChapterSync,
} from '@shared/cloud-sync/binding'
import { WORKSPACE_CLOUD_SYNC_SCHEMA_VERSION } from '@shared/cloud-sync/contract'
import {
  isAutomaticWorkspacePatchBlockedByTeamChapterDependency,
  isTeamExplicitFormalTextEntityType,
} from '@shared/cloud-sync/entity-types'
import { readPublishedWorkspaceCloudChapterIds, UNKNOWN_TO_CLOUD } from './binding'

/** One that is under way tells more than one that waits, and that more than one that was refused. */
const SHOWN_OPERATION = `SELECT status, last_error, updated_at FROM cloud_sync_outbox
  WHERE project_id = ? AND status IN ('in_flight', 'retry', 'pending', 'blocked')
  ORDER BY CASE status WHEN 'in_flight' THEN 0 WHEN 'retry' THEN 1 WHEN 'pending' THEN 2 ELSE 3 END, updated_at DESC
  LIMIT 1`

/** A record whose picture is lost goes only when its author has done something. */
function readLostFile(db: SqliteDatabase, projectId: string): string {
  const sql = `SELECT last_error FROM cloud_sync_image_publications
    WHERE project_id = ? AND state = 'error' AND issue_code = 'source-missing' ORDER BY updated_at DESC LIMIT 1`
  return cellText(statement(db, sql).get(projectId)?.last_error)
}

/** What the automatic sync will send. The text of a team waits for its publication. */
function countPendingEntities(
  db: SqliteDatabase,
  projectId: string,
  { isTeamText, keepsStyle }: { isTeamText: boolean; keepsStyle: boolean },
): number {
  const sql = 'SELECT entity_type, entity_id FROM cloud_sync_entities WHERE project_id = ? AND dirty = 1'
  const dirty = statement(db, sql).all(projectId)
  if (!isTeamText || dirty.length === 0) return dirty.length
  const options = { excludeChapters: true, publishedChapterIds: readPublishedWorkspaceCloudChapterIds(db, projectId) }
  return dirty.filter((row) => {
    const entity = { entityType: cellText(row.entity_type), entityId: cellText(row.entity_id) }
    if (isTeamExplicitFormalTextEntityType(entity.entityType)) return false
    if (keepsStyle && entity.entityType === 'visual_style_profile') return false
    return !isAutomaticWorkspacePatchBlockedByTeamChapterDependency(entity, options)
  }).length
}

function stateOf(
  project: Pick<WorkspaceCloudSyncProject, 'cloudProjectId' | 'syncMode' | 'conflictCount' | 'lastError'> & {
    pending: number
  },
  row: Row,
  operation: Row | undefined,
): BackgroundSyncState {
  if (row.sync_status === UNKNOWN_TO_CLOUD) return 'unknown'
  if (project.syncMode === 'local-only' || !project.cloudProjectId) return 'local'
  if (row.sync_status === 'archived') return 'archived'
  if (row.sync_status === 'syncing' || operation?.status === 'in_flight') return 'syncing'
  if (project.conflictCount > 0) return 'conflict'
  if (project.lastError) return 'error'
  return project.pending > 0 ? 'pending' : 'synced'
}

export function readWorkspaceCloudSyncProject(
  db: SqliteDatabase,
  { id, title }: { id: string; title: string },
): WorkspaceCloudSyncProject {
  const known = statement(db, 'SELECT * FROM cloud_sync_projects WHERE local_project_id = ?').get(id)
  // Most works of a large library have never been in the cloud, and so have nothing else to be asked for.
  const row = known ?? {}
  const operation = known && statement(db, SHOWN_OPERATION).get(id)
  const openConflicts = "SELECT count(*) AS count FROM cloud_sync_conflicts WHERE project_id = ? AND status = 'open'"
  const syncMode = normalizeCloudWorkspaceSyncMode(row.sync_mode)
  const cloudProjectId = row.sync_status === UNKNOWN_TO_CLOUD ? '' : cellText(row.cloud_project_id)
  const isTeamText =
    syncMode === 'active' && requiresExplicitCanonicalChapterSync({ ownerType: row.owner_type, cloudProjectId })
  const keepsStyle = isTeamText && row.refuses_style === 1
  const pending = known ? countPendingEntities(db, id, { isTeamText, keepsStyle }) : 0
  const conflictCount = known ? Number(statement(db, openConflicts).get(id)?.count) : 0
  const failure = cellText(operation?.last_error) || cellText(row.last_error)
  const lastError = failure || (pending > 0 ? readLostFile(db, id) : '')
  const state = stateOf({ cloudProjectId, syncMode, conflictCount, lastError, pending }, row, operation)
  return {
    localProjectId: id,
    cloudProjectId,
    ownerType: normalizeCloudWorkspaceOwnerType(row.owner_type),
    ownerId: cellText(row.owner_id),
    syncMode,
    title,
    status: state,
    backgroundSyncState: state,
    formalChapterSyncMode: isTeamText ? 'explicit-team-version' : 'automatic',
    keepsStyle,
    cloudRevision: Number(row.cloud_revision ?? 0),
    pendingEntities: pending,
    pendingAutomaticEntities: pending,
    pendingFormalChapters: 0,
    conflictCount,
    lastPulledCursor: cellText(row.last_pulled_cursor),
    lastPushedAt: cellText(row.last_pushed_at),
    lastError,
    updatedAt: cellText(operation?.updated_at ?? row.updated_at),
  }
}

/** How every project of the library stands against the cloud, from its tables alone. */
export function readWorkspaceCloudSyncOverview(db: SqliteDatabase): WorkspaceCloudSyncOverview {
  const projects = statement(db, 'SELECT id, title FROM projects ORDER BY rowid').all()
  return {
    schemaVersion: WORKSPACE_CLOUD_SYNC_SCHEMA_VERSION,
    projects: projects.map(({ id, title }) =>
      readWorkspaceCloudSyncProject(db, { id: cellText(id), title: cellText(title) }),
    ),
  }
}
