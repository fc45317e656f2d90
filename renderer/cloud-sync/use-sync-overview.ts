import { platformApi } from '@renderer/platform/api'
import {
  loadWorkspaceCloudProjectPreviews,
  readCloudSyncOverview,
  sharedCloudProjectPreviews,
  sharedCloudSyncOverview,
  sharedCloudSyncOverviewLoadedAt,
  sharedLoadingCloudProjectPreview,
} from '@renderer/store/cloud-projects'
import { loadSharedCloudSession } from '@renderer/store/cloud-session'
import type { WorkspaceCloudSyncProject } from '@shared/cloud/project-sync'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { onMounted, onScopeDispose } from 'vue'
import { resultOf } from './answers'

const CLOUD_OVERVIEW_CACHE_TTL_MS = 60_000
const IDLE_LIMIT_MS = 1000
const WITHOUT_IDLE_MS = 160

/** By cloud project id; the page may be left and come back meanwhile. */
const autoPullingCloudProjectIds = new Set<string>()

async function pullBoundUpdate({ cloudProjectId, cloudRevision, lastPulledCursor }: WorkspaceCloudSyncProject) {
  autoPullingCloudProjectIds.add(cloudProjectId)
  try {
    const since = { sinceRevision: cloudRevision, cursor: lastPulledCursor }
    resultOf(await platformApi.pullWorkspaceCloudChanges({ cloudProjectId, ...since }), '')
  } catch {
    // The automatic sync tries again, and its failures are shown.
  } finally {
    autoPullingCloudProjectIds.delete(cloudProjectId)
  }
}

/** Takes in what teammates have changed in works with nothing unsent, one after another. */
export async function autoPullSafeBoundUpdates(): Promise<void> {
  // They also tell what teammates have shared since the page was last seen, which may be the first work here.
  if (!sharedLoadingCloudProjectPreview.value) await loadWorkspaceCloudProjectPreviews({ silent: true })
  const projects = sharedCloudSyncOverview.value?.projects ?? []
  const revisions = new Map(sharedCloudProjectPreviews.value.map((work) => [work.cloudProjectId, work.revision]))
  const isBehind = ({ cloudProjectId, backgroundSyncState, cloudRevision }: WorkspaceCloudSyncProject) =>
    backgroundSyncState === 'synced' && (revisions.get(cloudProjectId) ?? 0) > cloudRevision
  for (const project of projects.filter(isBehind)) {
    if (!autoPullingCloudProjectIds.has(project.cloudProjectId)) await pullBoundUpdate(project)
  }
}

/** Keeps what the home page shows of the team cloud fresh. */
export function useSyncOverview() {
  const message = useMessage()
  let cloudOverviewLoadTimer: ReturnType<typeof setTimeout> | undefined
  let cloudOverviewIdleId: number | undefined

  async function pullCloudProjects({ silent = false } = {}): Promise<void> {
    try {
      await loadWorkspaceCloudProjectPreviews({ force: true })
    } catch (error) {
      if (!silent) message.error(errorMessage(error, '拉取云端作品失败'))
    }
  }

  async function loadCloudSyncOverview({ silent = false, pullRemote = true } = {}): Promise<void> {
    await loadSharedCloudSession({ silent: true })
    if (pullRemote) await pullCloudProjects({ silent })
    try {
      await readCloudSyncOverview()
      void autoPullSafeBoundUpdates()
      if (!silent) message.success('同步状态已刷新')
    } catch (error) {
      if (!silent) message.error(errorMessage(error, '读取同步状态失败'))
    }
  }

  function cancelScheduledCloudOverviewLoad(): void {
    clearTimeout(cloudOverviewLoadTimer)
    if (cloudOverviewIdleId !== undefined) cancelIdleCallback(cloudOverviewIdleId)
    cloudOverviewLoadTimer = undefined
    cloudOverviewIdleId = undefined
  }

  /** The page must stand before anything is asked for. */
  function scheduleCloudOverviewLoad(): void {
    const age = Date.now() - sharedCloudSyncOverviewLoadedAt.value
    if (sharedCloudSyncOverview.value && age < CLOUD_OVERVIEW_CACHE_TTL_MS) return
    cancelScheduledCloudOverviewLoad()
    const load = () => {
      cancelScheduledCloudOverviewLoad()
      void loadCloudSyncOverview({ silent: true, pullRemote: false })
    }
    if ('requestIdleCallback' in globalThis) cloudOverviewIdleId = requestIdleCallback(load, { timeout: IDLE_LIMIT_MS })
    else cloudOverviewLoadTimer = setTimeout(load, WITHOUT_IDLE_MS)
  }

  onMounted(scheduleCloudOverviewLoad)
  // Whoever comes back to the window may have been told of a work elsewhere.
  window.addEventListener('focus', scheduleCloudOverviewLoad)
  onScopeDispose(() => {
    window.removeEventListener('focus', scheduleCloudOverviewLoad)
    cancelScheduledCloudOverviewLoad()
  })

  return { loadCloudSyncOverview }
}
