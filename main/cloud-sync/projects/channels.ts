import { requiredText } from '@main/support/required-text'
import type { SqliteDatabase } from '@main/support/sqlite'
import { assertSyncActive, type WorkspaceCloudProjectBinding } from '@shared/cloud-sync/binding'
import { WORKSPACE_CLOUD_SYNC_SCHEMA_VERSION } from '@shared/cloud-sync/contract'
import type { CloudPullOutcome } from '@shared/cloud-sync/outcomes'
import { trimmedText } from '@shared/values'
import type { CloudSyncContext } from '../context'
import { findBoundProject, type PullOptions, pullCloudChangesForBoundProject } from '../pull/pull'
import type { ProjectPush } from '../run/push'
import { readWorkspaceCloudProjectBinding } from '../state/binding'
import { readWorkspaceCloudSyncOverview } from '../state/overview'
import { isOutOfCloud, markProjectCloudArchived, markProjectCloudRestored } from '../state/project-marks'
import { createConflictResolution } from './conflicts'
import { createProjectImport, type ImportSteps } from './import'
import { openCloudProject } from './open'
import { readCloudProjectPreviews } from './previews'

const localProjectOf = ({ projectId }: { projectId?: string }) => requiredText(projectId, '缺少本地项目 ID')
const cloudProjectOf = ({ cloudProjectId }: { cloudProjectId?: string }) =>
  requiredText(cloudProjectId, '缺少云端作品 ID')

interface CloudProjectSteps extends ImportSteps {
  stopRealtime(localProjectId: string): void
}

/** What the pages do with cloud projects as a whole. */
export function registerCloudProjectChannels(
  context: CloudSyncContext,
  push: ProjectPush,
  steps: CloudProjectSteps,
): void {
  const { channels, client, guards, workspace, schedule } = context
  const lock = context.withWorkspaceCloudProjectOperationLock

  const withOverview = <T extends object>(db: SqliteDatabase, result: T) => ({
    success: true as const,
    result: { ...result, overview: readWorkspaceCloudSyncOverview(db) },
  })

  async function pull(cloudProjectId: string, options?: PullOptions): Promise<CloudPullOutcome> {
    const { appliedEntityKeys, ...outcome } = await pullCloudChangesForBoundProject(context, cloudProjectId, options)
    return { ...outcome, hasMore: false }
  }

  /** The binding of the named project, if any, and the cloud project that is meant. */
  async function readTarget(
    request: { projectId?: string; cloudProjectId?: string },
    action: string,
  ): Promise<{ projectId: string; binding: WorkspaceCloudProjectBinding | null; cloudProjectId: string }> {
    const db = await workspace.ensureWorkspaceDb()
    const projectId = trimmedText(request.projectId)
    const binding = projectId ? readWorkspaceCloudProjectBinding(db, projectId) : null
    const cloudProjectId = cloudProjectOf({
      cloudProjectId: trimmedText(request.cloudProjectId) || binding?.cloudProjectId,
    })
    await guards.assertCanUseBoundWorkspaceCloudProject(db, projectId, action)
    return { projectId, binding, cloudProjectId }
  }

  /** The copies here go on from where they were when the work went into the recycle bin. */
  function continueRestored(db: SqliteDatabase, cloudProjectId: string): void {
    for (const projectId of markProjectCloudRestored(db, cloudProjectId)) {
      schedule({ reason: 'cloud-project-restored', projectId, immediate: true })
    }
  }

  channels.handle('getWorkspaceCloudProjectPreviews', async ({ ownerType, includeArchived }) => {
    const request = { ownerType, includeArchived: includeArchived === true }
    const projects = await readCloudProjectPreviews(context, request)
    const db = await workspace.ensureWorkspaceDb()
    for (const { cloudProjectId, boundLocalProjectId, deletedAt } of projects) {
      // A teammate has brought it back, or the author is at its cloud again.
      if (boundLocalProjectId && !deletedAt && isOutOfCloud(db, boundLocalProjectId))
        continueRestored(db, cloudProjectId)
    }
    return { success: true, result: { schemaVersion: WORKSPACE_CLOUD_SYNC_SCHEMA_VERSION, projects } }
  })

  channels.handle('importLocalCloudProject', createProjectImport(context, steps))

  channels.handle('pullWorkspaceCloudProject', async (request) => {
    const opened = await openCloudProject(context, request)
    return withOverview(await workspace.ensureWorkspaceDb(), opened)
  })

  channels.handle('pullWorkspaceCloudChanges', async ({ sinceRevision, cursor, ...request }) => {
    const cloudProjectId = cloudProjectOf(request)
    const db = await workspace.ensureWorkspaceDb()
    const { localProjectId } = findBoundProject(db, cloudProjectId)
    return lock(localProjectId, async () => withOverview(db, await pull(cloudProjectId, { sinceRevision, cursor })))
  })

  channels.handle('pushWorkspaceCloudPatches', async (request) => {
    const projectId = localProjectOf(request)
    const db = await workspace.ensureWorkspaceDb()
    const binding = readWorkspaceCloudProjectBinding(db, projectId)
    if (!binding) throw new Error('该作品尚未绑定云端，请先上传到云端')
    await guards.assertCanUseBoundWorkspaceCloudProject(db, projectId, '推送团队云端变更')
    return lock(projectId, async () => {
      const { cloudProjectId, cloudRevision: revision } = binding
      const outcome = await push.tryPush(projectId)
      if (outcome.conflicts.length > 0) {
        const error = '云端作品已有另一台机器的修改，请先确认同步版本后再推送。'
        return { ...withOverview(db, { push: outcome }), success: false, error }
      }
      if (outcome.error) throw new Error(outcome.error)
      return withOverview(db, { push: outcome.push ?? { cloudProjectId, revision } })
    })
  })

  const resolution = createConflictResolution(context, push)
  channels.handle('resolveWorkspaceCloudConflict', resolution.resolveConflict)
  channels.handle('resolveWorkspaceCloudProjectConflicts', resolution.resolveProjectConflicts)

  channels.handle('getWorkspaceCloudProjectHistories', async (request) => {
    const { cloudProjectId, binding } = await readTarget(request, '查看团队云历史版本')
    const answer = await client.fetchCloudWorkspaceProjectHistories({ cloudProjectId, ownerType: binding?.ownerType })
    return { success: true, result: Array.isArray(answer.histories) ? answer.histories : [] }
  })

  channels.handle('restoreWorkspaceCloudProjectHistory', async (request) => {
    const historyId = requiredText(request.historyId, '缺少历史版本 ID')
    const { projectId, cloudProjectId, binding } = await readTarget(request, '恢复团队云历史版本')
    assertSyncActive(binding)
    const db = await workspace.ensureWorkspaceDb()
    async function restore() {
      const ownerType = binding?.ownerType
      const restored = await client.restoreCloudWorkspaceProjectHistory({ cloudProjectId, historyId, ownerType })
      return withOverview(db, { restore: restored, pull: binding && (await pull(cloudProjectId)) })
    }
    return projectId ? lock(projectId, restore) : restore()
  })

  channels.handle('archiveWorkspaceCloudProject', async (request) => {
    const projectId = localProjectOf(request)
    const db = await workspace.ensureWorkspaceDb()
    return lock(projectId, async () => {
      const binding = readWorkspaceCloudProjectBinding(db, projectId)
      if (binding?.ownerType !== 'team') throw new Error('该作品尚未绑定团队云')
      await guards.assertCanUseBoundWorkspaceCloudProject(db, projectId, '移到团队回收站')
      const { cloudProjectId, ownerType } = binding
      const result = await client.archiveCloudWorkspaceProject({ cloudProjectId, ownerType })
      markProjectCloudArchived(db, projectId)
      steps.stopRealtime(projectId)
      return { success: true, result }
    })
  })

  channels.handle('unarchiveWorkspaceCloudProject', async (request) => {
    const cloudProjectId = cloudProjectOf(request)
    const result = await client.unarchiveCloudWorkspaceProject({ cloudProjectId, ownerType: 'team' })
    continueRestored(await workspace.ensureWorkspaceDb(), cloudProjectId)
    return { success: true, result }
  })
}
