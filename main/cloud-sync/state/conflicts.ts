// Conflicts settle themselves: the cloud's version wins, but for the text of a team project, which stays as a draft. A
// conflict never clears a dirty mark. The pull that follows has the cloud's version, and decides there.
import { sha256Of } from '@main/support/file-digests'
import { hashPayload } from '@main/support/payload-hash'
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { insertRow, statement, updateRow, upsertRow } from '@main/workspace/rows/statements'
import { requiresExplicitCanonicalChapterSync } from '@shared/cloud-sync/binding'
import {
  type CloudWorkspaceConflict,
  workspaceImageConflictPayloadsMatchWithoutImages,
} from '@shared/cloud-sync/conflicts'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import {
  entityKey,
  isAutomaticTeamGraphParentEntityType,
  isTeamExplicitFormalTextEntityType,
} from '@shared/cloud-sync/entity-types'
import type { CloudReportedConflict } from '@shared/cloud-sync/wire'
import { nowIso, parseJson } from '@shared/values'
import { buildWorkspaceCloudEntities } from '../entities/build'
import { entitiesSemanticallyMatch, semanticHashPayload } from '../entities/model'
import { rowKeyOf } from './agreed'
import { readWorkspaceCloudProjectBinding } from './binding'
import { SYNC_ENTITIES } from './dirty'

const CONFLICTS = { name: 'cloud_sync_conflicts', key: ['id'] }

export type ProjectConflict = CloudReportedConflict & { projectId: string }

type Subject = Pick<ProjectConflict, 'projectId' | 'entityType' | 'entityId' | 'localPayload' | 'localDeleted'>

const preservesLocalDraft = (db: SqliteDatabase, { projectId, entityType }: Subject) =>
  isTeamExplicitFormalTextEntityType(entityType) &&
  requiresExplicitCanonicalChapterSync(readWorkspaceCloudProjectBinding(db, projectId))

const resolutionWord = (isPreserved: boolean) => (isPreserved ? 'auto-local-draft-preserved' : 'auto-cloud-latest')

function keepDirty(db: SqliteDatabase, subject: Subject): void {
  const { entityType, localDeleted } = subject
  if (updateRow(db, SYNC_ENTITIES, { ...rowKeyOf(subject), dirty: 1, updated_at: nowIso() })) return
  const payload = localDeleted ? null : subject.localPayload
  insertRow(db, SYNC_ENTITIES, {
    ...rowKeyOf(subject),
    payload_hash: hashPayload(payload),
    semantic_hash: semanticHashPayload(payload, entityType),
    dirty: 1,
    deleted: Number(localDeleted),
    updated_at: nowIso(),
  })
}

function hasWaitingImageOperation(db: SqliteDatabase, { projectId, entityType, entityId }: Subject): boolean {
  const sql = `SELECT 1 FROM cloud_sync_image_publications
    WHERE project_id = ? AND entity_type = ? AND entity_id = ? AND operation_id <> ''`
  const isParent = isAutomaticTeamGraphParentEntityType(entityType)
  return isParent && statement(db, sql).get(projectId, entityType, entityId) !== undefined
}

/** The next pull reads these projects from the beginning. */
export function pullFromTheBeginning(db: SqliteDatabase, projectIds: Iterable<string>): void {
  const sql = `UPDATE cloud_sync_projects SET cloud_revision = 0, last_pulled_cursor = '', sync_status = 'pending',
    updated_at = ? WHERE local_project_id = ? AND cloud_project_id <> '' AND sync_mode = 'active'`
  for (const projectId of new Set(projectIds)) statement(db, sql).run(nowIso(), projectId)
}

/** Up to where the cloud was ever known here. It stands at an earlier revision only once it came back from a copy. */
export function readKnownRevision(db: SqliteDatabase, projectId: string): number {
  const sql = `SELECT max(project.cloud_revision, coalesce(max(last_seen_revision), 0)) AS revision
    FROM cloud_sync_projects AS project LEFT JOIN cloud_sync_entities ON project_id = local_project_id
    WHERE local_project_id = ?`
  return Number(statement(db, sql).get(projectId)?.revision)
}

/** A cloud that came back from a copy gets again what it has lost. */
export function forgetLostRevisions(db: SqliteDatabase, projectId: string): void {
  const sql = `UPDATE cloud_sync_entities SET cloud_revision = 0, last_seen_revision = 0, last_remote_hash = '',
    semantic_hash = '', dirty = max(dirty, 1 - deleted) WHERE project_id = ?`
  inTransaction(db, () => {
    statement(db, sql).run(projectId)
    pullFromTheBeginning(db, [projectId])
  })
}

const sidesOf = (conflict: ProjectConflict): Row => ({
  local_payload_json: JSON.stringify(conflict.localPayload ?? null),
  remote_payload_json: JSON.stringify(conflict.remotePayload ?? null),
  local_deleted: Number(Boolean(conflict.localDeleted)),
  remote_deleted: Number(Boolean(conflict.remoteDeleted)),
})

const identityOf = (conflict: ProjectConflict): Row => ({
  id: conflict.conflictId,
  ...rowKeyOf(conflict),
  base_revision: conflict.baseRevision || 0,
})

/**
 * Stores what the cloud has reported, settled. Unless the cloud's versions are being written already, the next pull reads
 * the project from the beginning to get them.
 */
export function recordCloudWorkspaceConflicts(
  db: SqliteDatabase,
  conflicts: readonly ProjectConflict[],
  { isPulling = false } = {},
): void {
  inTransaction(db, () => {
    for (const conflict of conflicts) {
      const { conflictId, projectId, entityType, entityId } = conflict
      const isPreserved = preservesLocalDraft(db, conflict)
      const now = nowIso()
      const supersede = `UPDATE cloud_sync_conflicts SET status = 'superseded', resolution = 'deduped', resolved_at = ?
        WHERE project_id = ? AND entity_type = ? AND entity_id = ? AND status = 'open' AND id <> ?`
      statement(db, supersede).run(now, projectId, entityType, entityId, conflictId)
      const settled = {
        ...sidesOf(conflict),
        status: 'resolved',
        resolution: resolutionWord(isPreserved),
        resolved_at: now,
      }
      const isKnown = updateRow(db, CONFLICTS, { id: conflictId, ...settled })
      if (!isKnown) insertRow(db, CONFLICTS, { ...identityOf(conflict), ...settled, created_at: now })
      if (isPreserved || hasWaitingImageOperation(db, conflict)) keepDirty(db, conflict)
    }
    if (isPulling) return
    pullFromTheBeginning(
      db,
      conflicts.map(({ projectId }) => projectId),
    )
  })
}

/**
 * For a chapter that both sides have changed: it waits for the user. False when the user is asked about just that already.
 * A version of the cloud that was settled before asks again, since the team has come back to it.
 */
export function recordOpenChapterConflict(
  db: SqliteDatabase,
  conflict: Omit<ProjectConflict, 'conflictId'> & { remotePayloadHash: string },
): boolean {
  const { projectId, entityId, remotePayloadHash } = conflict
  const hash = sha256Of([projectId, entityId, remotePayloadHash].join('\0'))
  const conflictId = `local-${hash.slice(0, 40)}`
  if (readOpenCloudWorkspaceConflict(db, conflictId)) return false
  const stored = { ...conflict, conflictId }
  inTransaction(db, () => {
    // An older version of the cloud's text is no longer the one to decide about.
    const supersede = `UPDATE cloud_sync_conflicts SET status = 'superseded', resolution = 'deduped', resolved_at = ?
      WHERE project_id = ? AND entity_type = ? AND entity_id = ? AND status = 'open'`
    statement(db, supersede).run(nowIso(), projectId, conflict.entityType, entityId)
    const open = { status: 'open', resolution: '', resolved_at: '', created_at: nowIso() }
    upsertRow(db, CONFLICTS, { ...identityOf(stored), ...sidesOf(stored), ...open })
  })
  return true
}

function toConflict(row: Row): CloudWorkspaceConflict {
  return {
    id: cellText(row.id),
    projectId: cellText(row.project_id),
    entityType: cellText(row.entity_type),
    entityId: cellText(row.entity_id),
    baseRevision: Number(row.base_revision),
    localDeleted: row.local_deleted === 1,
    remoteDeleted: row.remote_deleted === 1,
    localPayload: parseJson(row.local_payload_json) ?? null,
    remotePayload: parseJson(row.remote_payload_json) ?? null,
    createdAt: cellText(row.created_at),
  }
}

const OPEN = "SELECT * FROM cloud_sync_conflicts WHERE status = 'open'"

/** Oldest first. */
export const readOpenCloudWorkspaceConflicts = (db: SqliteDatabase, localProjectId: string): CloudWorkspaceConflict[] =>
  statement(db, `${OPEN} AND project_id = ? ORDER BY created_at, rowid`).all(localProjectId).map(toConflict)

export function readOpenCloudWorkspaceConflict(db: SqliteDatabase, id: string): CloudWorkspaceConflict | undefined {
  const row = statement(db, `${OPEN} AND id = ?`).get(id)
  return row && toConflict(row)
}

/** Those that are still open. */
export function markCloudWorkspaceConflictsResolved(
  db: SqliteDatabase,
  conflictIds: readonly string[],
  resolution: string,
): void {
  const sql = `UPDATE cloud_sync_conflicts SET status = 'resolved', resolution = ?, resolved_at = ?
    WHERE id = ? AND status = 'open'`
  inTransaction(db, () => {
    for (const id of conflictIds) statement(db, sql).run(resolution, nowIso(), id)
  })
}

/** What was published from here has decided them. */
export function closePublishedConflicts(
  db: SqliteDatabase,
  projectId: string,
  published: readonly WorkspaceCloudEntity[],
): void {
  if (published.length === 0) return
  const keys = new Set(published.map(entityKey))
  const decided = readOpenCloudWorkspaceConflicts(db, projectId).filter((open) => keys.has(entityKey(open)))
  markCloudWorkspaceConflictsResolved(
    db,
    decided.map(({ id }) => id),
    'local',
  )
}

/** The cloud's side of a conflict, as a record to write. `current` is what the cloud has by now, if it said so. */
export function remoteSideOf(conflict: CloudWorkspaceConflict, current?: WorkspaceCloudEntity): WorkspaceCloudEntity {
  const { projectId, entityType, entityId } = conflict
  const deleted = current?.deleted ?? conflict.remoteDeleted
  const payload = deleted ? null : (current?.payload ?? conflict.remotePayload)
  const payloadHash = current?.payloadHash || hashPayload(payload)
  return { projectId, entityType, entityId, payload, payloadHash, deleted, updatedAt: current?.updatedAt || nowIso() }
}

function needsNoDecision(conflict: CloudWorkspaceConflict, local: WorkspaceCloudEntity | undefined): boolean {
  if (!local) return conflict.remoteDeleted
  const remote = remoteSideOf(conflict)
  if (remote.deleted) return false
  return (
    entitiesSemanticallyMatch(local, remote) ||
    workspaceImageConflictPayloadsMatchWithoutImages(conflict.entityType, local.payload, remote.payload)
  )
}

const buildLocalSides = (db: SqliteDatabase, localProjectId: string, conflicts: readonly CloudWorkspaceConflict[]) =>
  new Map(
    buildWorkspaceCloudEntities(db, localProjectId, { records: conflicts }).map((entity) => [
      entityKey(entity),
      entity,
    ]),
  )

/** Closes the open conflicts in which both sides agree by now, or differ in pictures only. */
export function resolveNonActionableWorkspaceCloudConflicts(db: SqliteDatabase, localProjectId: string): void {
  const conflicts = readOpenCloudWorkspaceConflicts(db, localProjectId)
  if (conflicts.length === 0) return
  const local = buildLocalSides(db, localProjectId, conflicts)
  const settled = conflicts.filter((conflict) => needsNoDecision(conflict, local.get(entityKey(conflict))))
  markCloudWorkspaceConflictsResolved(
    db,
    settled.map(({ id }) => id),
    'auto-cloud-latest',
  )
}

/** The open conflicts as the user decides about them: with what was written here since they arose. */
export function readConflictsToDecide(db: SqliteDatabase, localProjectId: string): CloudWorkspaceConflict[] {
  const conflicts = readOpenCloudWorkspaceConflicts(db, localProjectId)
  if (conflicts.length === 0) return []
  const local = buildLocalSides(db, localProjectId, conflicts)
  return conflicts.map((conflict) => {
    const payload = local.get(entityKey(conflict))?.payload ?? null
    return { ...conflict, localPayload: payload, localDeleted: payload === null }
  })
}
