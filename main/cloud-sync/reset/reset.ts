/*
 * Brings a team's project on this machine back to what the cloud holds. The checks, the backup and
 * the full download come first, while the project's sync state is still untouched. One turn of the
 * workspace then makes sure that no image record would lose by it, and wipes the sync state back
 * to revision 0. The pull that follows applies the changes already downloaded, with deletions
 * added for graph records that the cloud does not list. A flag shared with the error handling
 * tells whether a failure came before or after the wipe.
 */
import { failureText } from '@main/channels/envelope'
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { statement } from '@main/workspace/rows/statements'
import { assertSyncActive } from '@shared/cloud-sync/binding'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { AUTOMATIC_TEAM_GRAPH_TYPES, entityKey } from '@shared/cloud-sync/entity-types'
import type { CloudAuthoritativePullPreparation, CloudResetOutcome } from '@shared/cloud-sync/outcomes'
import { IMAGE_ENTITY_TYPES } from '@shared/images/types'
import { nowIso } from '@shared/values'
import { fetchAllCloudWorkspaceProjectChanges } from '../all-changes'
import { backUpBeforeCloudSync } from '../backup'
import type { CloudSyncContext } from '../context'
import { buildWorkspaceCloudEntities } from '../entities/build'
import { localizeCloudEntityForProject } from '../entities/localize'
import { toDeletedEntity } from '../entities/model'
import { localizeCloudProject, pullCloudChangesForBoundProject } from '../pull/pull'
import type { WorkspaceRealtime } from '../realtime/realtime'
import { readWorkspaceCloudProjectBinding } from '../state/binding'
import { recordWorkspaceSyncRunLog } from '../state/logs'
import { markProjectSyncError } from '../state/project-marks'
import { assertCloudAuthoritativeGraphSnapshotWillNotDowngradeAssets } from './downgrade'

/**
 * Puts the names between quotes without escaping them, so it suits only constants: ['a', 'b']
 * becomes 'a', 'b', ready to stand inside IN (...).
 */
const inList = (types: readonly string[]) => types.map((type) => `'${type}'`).join(', ')
const GRAPH_TYPES = inList(AUTOMATIC_TEAM_GRAPH_TYPES)
/**
 * These are only counted below, for the outcome; the DELETE on cloud_sync_entities goes by
 * GRAPH_TYPES.
 */
const DRAFT_TYPES = inList(['chapter', 'chapter_version', 'chapter_parallel_document'])

/** Forgets what the project knows of the cloud, so that the pull that follows takes the cloud's word for everything. */
function prepareWorkspaceCloudAuthoritativePull(
  db: SqliteDatabase,
  localProjectId: string,
): CloudAuthoritativePullPreparation {
  const binding = readWorkspaceCloudProjectBinding(db, localProjectId)
  if (!binding) throw new Error('该作品尚未绑定团队云')
  const { cloudProjectId, ownerType } = binding
  const now = nowIso()
  // The project's id is added as the last value, so the project's placeholder has to be the last
  // one in each statement passed here. Answers the number of rows changed.
  const change = (sql: string, ...values: unknown[]) => statement(db, sql).run(...values, localProjectId).changes
  // All or nothing: a cursor set back without the cleared tables, or the reverse, would leave the
  // pull with half a memory.
  return inTransaction(db, () => {
    change('DELETE FROM cloud_sync_orphans WHERE project_id = ?')
    change('DELETE FROM cloud_sync_agreed WHERE project_id = ?')
    // Building this object runs the statements in the order of its properties, and keeps their row
    // counts for the outcome.
    const preparation = {
      cloudProjectId,
      ownerType,
      retiredOutboxOperations: change(
        `UPDATE cloud_sync_outbox SET status = 'done', next_attempt_at = '', updated_at = ?,
          last_error = 'superseded-by-cloud-authoritative-pull'
          WHERE status IN ('pending', 'in_flight', 'retry', 'blocked') AND project_id = ?`,
        now,
      ),
      clearedAutomaticEntities: change(
        `DELETE FROM cloud_sync_entities WHERE entity_type IN (${GRAPH_TYPES}) AND project_id = ?`,
      ),
      resolvedConflicts: change(
        `UPDATE cloud_sync_conflicts SET status = 'resolved', resolution = 'cloud-authoritative-reset', resolved_at = ?
          WHERE status = 'open' AND project_id = ?`,
        now,
      ),
      clearedImagePublications: change('DELETE FROM cloud_sync_image_publications WHERE project_id = ?'),
      preservedDraftEntities: Number(
        statement(
          db,
          `SELECT count(*) AS count FROM cloud_sync_entities
            WHERE dirty = 1 AND entity_type IN (${DRAFT_TYPES}) AND project_id = ?`,
        ).get(localProjectId)?.count,
      ),
    }
    // With revision 0 and no cursor, no earlier pull counts as done any more, and the next one
    // starts from the beginning.
    change(
      `UPDATE cloud_sync_projects SET sync_status = 'syncing', cloud_revision = 0, last_pulled_cursor = '',
        last_error = '', updated_at = ? WHERE local_project_id = ?`,
      now,
    )
    return preparation
  })
}

const PHASE = 'cloud-authoritative-reset'

/**
 * Throws when taking over the remote records would downgrade images held here. It runs twice:
 * before the sync state is wiped, and again inside the pull, on the records that are about to be
 * applied.
 */
function assertNothingIsLost(
  db: SqliteDatabase,
  localProjectId: string,
  remote: readonly WorkspaceCloudEntity[],
): void {
  // The local records already carry the local project's id, so both sides of the mapping name it.
  // The remote ones were localized before they came here.
  const localization = { localProjectId, remoteProjectId: localProjectId }
  const local = buildWorkspaceCloudEntities(db, localProjectId, { types: IMAGE_ENTITY_TYPES })
  assertCloudAuthoritativeGraphSnapshotWillNotDowngradeAssets(
    local.map((entity) => localizeCloudEntityForProject(entity, localization)),
    remote,
  )
}

/** Deletions for the records that the cloud has no trace of. */
function completeCloudAuthoritativeGraphSnapshot(
  db: SqliteDatabase,
  localProjectId: string,
  remote: readonly WorkspaceCloudEntity[],
): WorkspaceCloudEntity[] {
  assertNothingIsLost(db, localProjectId, remote)
  const known = new Set(remote.map(entityKey))
  // If a, b and c are here and the cloud lists a and c, only b gets a deletion. Records of types
  // outside this list get none, even when the cloud lacks them.
  return buildWorkspaceCloudEntities(db, localProjectId, { types: AUTOMATIC_TEAM_GRAPH_TYPES })
    .filter((entity) => !known.has(entityKey(entity)))
    .map(({ projectId, entityType, entityId }) => toDeletedEntity({ projectId, entityType, entityId }))
}

/** Replaces what this machine holds of a team's project by what the cloud holds. Drafts of chapters stay. */
export async function resetProjectFromCloud(
  context: CloudSyncContext,
  realtime: Pick<WorkspaceRealtime, 'holdBackDuring'>,
  projectId: string,
): Promise<CloudResetOutcome> {
  const { workspace, guards, client } = context
  const db = await workspace.ensureWorkspaceDb()
  // The checks up to the definition of the inner function stand outside the try below, so a
  // refusal here leaves no error mark and no entry in the run log.
  if (!statement(db, 'SELECT 1 FROM projects WHERE id = ?').get(projectId)) throw new Error('未找到本地项目工作区')
  const binding = readWorkspaceCloudProjectBinding(db, projectId)
  if (binding?.ownerType !== 'team') throw new Error('该作品尚未绑定团队云')
  assertSyncActive(binding)
  const { cloudProjectId, ownerType } = binding

  // Takes an object rather than answering a flag, because the caller must know how far it came
  // even when it throws.
  async function reset(progress: { isPrepared: boolean }): Promise<CloudResetOutcome> {
    await guards.assertCanUseBoundWorkspaceCloudProject(db, projectId, '从团队云重新校准')
    await client.assertCloudWorkspaceSyncContractCompatible()
    const backup = await backUpBeforeCloudSync(context)
    // Fetched in full before anything is forgotten, so that a lost connection costs nothing. The
    // pull below works on this same set.
    const changes = await fetchAllCloudWorkspaceProjectChanges(client, { cloudProjectId, ownerType })
    // A project that is absent or deleted in the cloud must end the reset here, before its local
    // sync state is wiped.
    const project = changes.projects.find((entry) => entry.cloudProjectId === cloudProjectId)
    if (!project || project.deletedAt) throw new Error('未找到可同步的云端作品')
    // Check and wipe share one turn, so both see the same records. When the check throws, the wipe
    // is not reached.
    const preparation = await workspace.inTurn((current) => {
      assertNothingIsLost(
        current,
        projectId,
        localizeCloudProject(current, workspace.dataDirectory, projectId, cloudProjectId, changes),
      )
      return prepareWorkspaceCloudAuthoritativePull(current, projectId)
    })
    // From here on the old cursor is gone, and a failure leaves the project without a finished
    // pull.
    progress.isPrepared = true
    const pulled = await pullCloudChangesForBoundProject(context, cloudProjectId, {
      prefetchedProjects: changes,
      completeSnapshot: (current, remote) => completeCloudAuthoritativeGraphSnapshot(current, projectId, remote),
    })
    const { applied, removedLocalEntities, nextRevision: revision } = pulled
    recordWorkspaceSyncRunLog(db, { projectId, phase: PHASE, status: 'succeeded', changeCount: applied, revision })
    // Comes after the pull, so that whoever reads the workspace anew finds the cloud's records in
    // it.
    await workspace.announceReplacedWorkspace()
    return {
      backupPath: backup.path,
      backupSkipped: backup.skipped,
      applied,
      removedLocalEntities,
      ...preparation,
    }
  }

  // The error handling lies inside the callback too, so realtime is held back until the failure
  // has been marked and logged.
  return realtime.holdBackDuring(projectId, async () => {
    const progress = { isPrepared: false }
    try {
      return await reset(progress)
    } catch (failure) {
      const error = failureText(failure, '从团队云重新校准失败')
      // Before the wipe the project's sync state is as it was, and an error mark would blame a
      // project that can go on as before.
      if (progress.isPrepared) markProjectSyncError(db, projectId, error)
      recordWorkspaceSyncRunLog(db, { projectId, phase: PHASE, error })
      throw failure
    }
  })
}
