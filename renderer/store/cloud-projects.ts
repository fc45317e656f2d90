// What the interface knows of the active team's cloud projects. All of it is dropped when account or team change.
import { platformApi } from '@renderer/platform/api'
import type {
  CloudImportProgress,
  CloudProjectPreview,
  CloudSyncStatusEvent,
  WorkspaceCloudSyncOverview,
  WorkspaceCloudSyncProject,
} from '@shared/cloud/project-sync'
import { errorMessage } from '@shared/values'
import { shallowRef, watch } from 'vue'
import { cloudSessionScopeKey, sharedCloudSession } from './cloud-session'

const CLOUD_PROJECT_PREVIEW_CACHE_TTL_MS = 60_000
const PREVIEWS_FAILED = '读取云端作品失败'

export const sharedCloudSyncOverview = shallowRef<WorkspaceCloudSyncOverview | null>(null)
export const sharedCloudSyncOverviewLoadedAt = shallowRef(0)
export const sharedSyncingProjectId = shallowRef('')
export const sharedSyncingProjectIds = shallowRef<string[]>([])
export const sharedCloudImportProgress = shallowRef<CloudImportProgress | null>(null)
export const sharedCloudProjectPreviews = shallowRef<CloudProjectPreview[]>([])
export const sharedCloudProjectPreviewLoadedAt = shallowRef(0)
export const sharedCloudProjectPreviewError = shallowRef('')
export const sharedLoadingCloudProjectPreview = shallowRef(false)

let latestPreviewRequest = 0
let runningPreviewLoad: Promise<void> | null = null

function clearWorkspaceCloudCaches(): void {
  latestPreviewRequest += 1
  runningPreviewLoad = null
  sharedCloudSyncOverview.value = null
  sharedCloudSyncOverviewLoadedAt.value = 0
  sharedSyncingProjectId.value = ''
  sharedSyncingProjectIds.value = []
  sharedCloudImportProgress.value = null
  sharedCloudProjectPreviews.value = []
  sharedCloudProjectPreviewLoadedAt.value = 0
  sharedCloudProjectPreviewError.value = ''
  sharedLoadingCloudProjectPreview.value = false
}

watch(() => cloudSessionScopeKey(sharedCloudSession.value), clearWorkspaceCloudCaches, { flush: 'sync' })

/** Answers of the host bring the overview along when they may have changed it. */
export function takeCloudSyncOverview(overview: WorkspaceCloudSyncOverview | undefined): void {
  if (!overview) return
  sharedCloudSyncOverview.value = overview
  sharedCloudSyncOverviewLoadedAt.value = Date.now()
}

/** Rejects with the host's text, and keeps the old overview then. */
export async function readCloudSyncOverview(): Promise<WorkspaceCloudSyncOverview> {
  const answer = await platformApi.getWorkspaceCloudSyncOverview()
  if (!answer.success) throw new Error(answer.error)
  takeCloudSyncOverview(answer.result)
  return answer.result
}

/** For what merely shows it; answers nothing when it could not be read. */
export const refreshCloudSyncOverview = () => readCloudSyncOverview().catch(() => undefined)

export function findSyncOverview(projectId: string): WorkspaceCloudSyncProject | undefined {
  return sharedCloudSyncOverview.value?.projects.find(({ localProjectId }) => localProjectId === projectId)
}

function isImportProgress(event: CloudSyncStatusEvent): event is CloudImportProgress {
  return event.phase === 'import-progress'
}

export function applyWorkspaceCloudSyncStatusEvent(event: CloudSyncStatusEvent): void {
  if (isImportProgress(event)) {
    sharedCloudImportProgress.value = event.importStage === 'completed' ? null : event
    return
  }
  const others = sharedSyncingProjectIds.value.filter((id) => id !== event.projectId)
  sharedSyncingProjectIds.value = event.phase === 'started' ? [...others, event.projectId] : others
  // What a first upload could not send has got there with this run.
  const { projectId, importStage } = sharedCloudImportProgress.value ?? {}
  if (event.phase === 'finished' && projectId === event.projectId && importStage === 'failed') {
    sharedCloudImportProgress.value = null
  }

  const overview = sharedCloudSyncOverview.value
  const row = event.project
  if (!overview || !row) return
  const index = overview.projects.findIndex((entry) => entry.localProjectId === row.localProjectId)
  const projects = index < 0 ? [...overview.projects, row] : overview.projects.with(index, row)
  takeCloudSyncOverview({ ...overview, projects })
}

async function requestPreviews(): Promise<void> {
  const request = ++latestPreviewRequest
  const isLatest = () => request === latestPreviewRequest
  sharedLoadingCloudProjectPreview.value = true
  try {
    const answer = await platformApi.getWorkspaceCloudProjectPreviews({ ownerType: 'team' })
    if (!answer.success) throw new Error(answer.error || PREVIEWS_FAILED)
    if (!isLatest()) return
    sharedCloudProjectPreviews.value = answer.result.projects.filter((project) => project.ownerType === 'team')
    sharedCloudProjectPreviewLoadedAt.value = Date.now()
    sharedCloudProjectPreviewError.value = ''
  } catch (error) {
    if (isLatest()) sharedCloudProjectPreviewError.value = errorMessage(error, PREVIEWS_FAILED)
    throw error
  } finally {
    if (isLatest()) {
      sharedLoadingCloudProjectPreview.value = false
      runningPreviewLoad = null
    }
  }
}

/** All callers share one running load. An empty list is never taken as fresh. */
export async function loadWorkspaceCloudProjectPreviews({ force = false, silent = false } = {}) {
  const age = Date.now() - sharedCloudProjectPreviewLoadedAt.value
  const fresh = sharedCloudProjectPreviews.value.length > 0 && age < CLOUD_PROJECT_PREVIEW_CACHE_TTL_MS
  if (force || !fresh) {
    runningPreviewLoad ??= requestPreviews()
    await runningPreviewLoad.catch((error) => {
      if (!silent) throw error
    })
  }
  return sharedCloudProjectPreviews.value
}
