import type { LifecycleSteps } from '@main/app/lifecycle'
import { readAppSettingsRow } from '@main/workspace/snapshot/write'
import { registerCanonicalChapterChannels } from './chapters/channels'
import { letPublishedChaptersReturn } from './chapters/returning'
import { askAboutUnseenTeamText } from './chapters/unseen-text'
import { type CloudSyncDeps, createCloudSyncContext } from './context'
import { startImageReconciliation } from './deleted-images/start'
import { startCloudFiles } from './files/start'
import { startImagePublication } from './images/start'
import { createTeamImages } from './images/team-images'
import { startAssetLibrary } from './library/start'
import { startTeamProduction } from './production/start'
import { registerCloudProjectChannels } from './projects/channels'
import { settleCrossedNumbers } from './pull/crossed-numbers'
import { pullCloudChangesForBoundProject } from './pull/pull'
import { logOverwrittenTexts } from './pull/replaced-record'
import { registerRealtimeChannels } from './realtime/channels'
import { createWorkspaceRealtime } from './realtime/realtime'
import { createRequestsAfterMarks } from './run/after-marks'
import { createAutoSync } from './run/auto-sync'
import { createWorkspaceCloudSyncCoordinator } from './run/coordinator'
import { createProjectPush } from './run/push'
import { createRetryTimers } from './run/retry-timers'
import { createProjectUpload } from './run/uploads'
import { registerSyncStateChannels } from './state/channels'
import { readWorkspaceCloudSyncOverview } from './state/overview'

/** Keeps every project that is bound to a cloud project in step with it. */
export function startCloudSync(deps: CloudSyncDeps) {
  const { channels, workspace } = deps
  const coordinator = createWorkspaceCloudSyncCoordinator({
    run: (request) => autoSync.runWorkspaceCloudAutoSyncSerialized(request),
  })
  const context = createCloudSyncContext(deps, coordinator)
  const { guards, schedule } = context
  const retries = createRetryTimers(schedule)
  const realtime = createWorkspaceRealtime({
    ...context,
    pull: (cloudProjectId, options) => pullCloudChangesForBoundProject(context, cloudProjectId, options),
    onConnected: retries.retryNow,
  })
  const files = startCloudFiles(context)
  startImageReconciliation(workspace)
  const steps = { uploadFilesOfProject: createProjectUpload(context, files), stopRealtime: realtime.stop }
  const push = createProjectPush(context, retries, steps)
  const autoSync = createAutoSync(context, { push, retries, stopRealtime: steps.stopRealtime })

  const requestAfterMarks = createRequestsAfterMarks()

  workspace.steps.add('cloud-sync', {
    afterSyncMarks(projectIds) {
      const db = workspace.getWorkspaceDbIfInitialized()
      const requests = db ? projectIds.map((projectId) => requestAfterMarks(db, projectId)) : []
      for (const request of requests) if (request) schedule(request)
    },
    keepOverwrittenTexts: logOverwrittenTexts,
    afterSave: (saved) => settleCrossedNumbers(workspace, saved),
    afterUnseenText: (db, projectId, version) => askAboutUnseenTeamText(channels, db, projectId, version),
    async afterOverwrite(projectId, removedChapterIds) {
      const isAwaited = await workspace.inTurn((db) => letPublishedChaptersReturn(db, projectId, removedChapterIds))
      if (isAwaited) schedule({ reason: 'archive-import', projectId, immediate: true })
    },
    lockForDeletion: context.withWorkspaceCloudProjectOperationLock,
    refuseDeletion({ projectId }) {
      if (realtime.isHeldBack(projectId)) throw new Error('该项目正在同步，请稍后重试删除')
    },
    closeForDeletion: ({ projectId }) => realtime.stop(projectId),
    afterDeletion: ({ projectId }) => retries.clearWorkspaceCloudOutboxRetry(projectId),
  })
  workspace.steps.add('asset-catalog', {
    afterSave: ({ previous, payload }) => context.emitAssetCatalogChanges(previous, payload),
  })

  registerRealtimeChannels(context, realtime)
  const { releaseLeases } = startTeamProduction(context)
  startAssetLibrary(context)
  startImagePublication({ ...context, runAutoSync: autoSync.runWorkspaceCloudAutoSyncSerialized })
  channels.handle('scheduleWorkspaceCloudSync', (request) => {
    schedule(request)
    return { success: true }
  })
  channels.handle('runWorkspaceCloudAutoSync', async (request) => {
    const summary = await autoSync.runWorkspaceCloudAutoSyncSerialized(request)
    const overview = readWorkspaceCloudSyncOverview(await workspace.ensureWorkspaceDb())
    return { success: true, result: { ...summary, overview } }
  })
  registerSyncStateChannels(context)
  registerCanonicalChapterChannels(context)
  registerCloudProjectChannels(context, push, steps)

  /** Before the work ends: what the open project has to send. */
  async function flushOpenProject(): Promise<void> {
    const db = workspace.getWorkspaceDbIfInitialized()
    if (db) await coordinator.flush(readAppSettingsRow(db).selectedProjectId)
  }

  return {
    context,
    lifecycle: {
      // A quit that is canceled leaves the coordinator at work.
      finish: flushOpenProject,
      save: releaseLeases,
      stop() {
        coordinator.stop()
        autoSync.stop()
        realtime.stop()
        retries.stop()
      },
    } satisfies LifecycleSteps,
    teamImages: createTeamImages(workspace),
    readSignedUrl: files.readWorkspaceCloudAssetSignedUrlByLocalPath,
    readSignedUrlWithRecovery: files.readWorkspaceCloudAssetSignedUrlWithRecoveryByLocalPath,
    scheduleCloudSync: (projectId: string) => schedule({ reason: 'workspace-change', projectId, immediate: true }),
    assertProjectInScope: async (projectId: string, scope: { teamId?: string | null }) =>
      guards.assertProjectInScope(await workspace.ensureWorkspaceDb(), projectId, scope),
    assertTeamTextWritable: async (projectId: string) =>
      guards.assertTeamTextWritable(await workspace.ensureWorkspaceDb(), projectId),
  }
}
