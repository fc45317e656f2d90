import { requiresExplicitCanonicalChapterSync } from '@shared/cloud-sync/binding'
import { trimmedText } from '@shared/values'
import type { CloudSyncContext } from '../context'
import { resetProjectFromCloud } from '../reset/reset'
import { readWorkspaceCloudProjectBinding } from '../state/binding'
import { readWorkspaceCloudSyncOverview } from '../state/overview'
import { pauseWorkspaceCloudSync, resumeWorkspaceCloudSync } from '../state/project-marks'
import type { WorkspaceRealtime } from './realtime'

const refusal = (error: string) => ({ success: false, error }) as const

function requireProjectId(request: { projectId: string }): string {
  const projectId = trimmedText(request?.projectId)
  if (!projectId) throw new Error('缺少本地项目 ID')
  return projectId
}

/** How a project follows its cloud project: live, not at all, or by its word alone. */
export function registerRealtimeChannels(context: CloudSyncContext, realtime: WorkspaceRealtime): void {
  const { channels, workspace, guards, schedule, withWorkspaceCloudProjectOperationLock } = context

  channels.handle('startWorkspaceCloudRealtime', async (request) => {
    const projectId = requireProjectId(request)
    const db = await workspace.ensureWorkspaceDb()
    const binding = readWorkspaceCloudProjectBinding(db, projectId)
    if (!binding || !requiresExplicitCanonicalChapterSync(binding)) {
      return { success: true, skipped: true, reason: 'not-team-bound' }
    }
    await guards.assertCanUseBoundWorkspaceCloudProject(db, projectId, '开启团队云实时同步')
    if (!realtime.start(binding)) return { success: true, skipped: true, reason: 'already-running' }
    schedule({ reason: 'project-open', projectId, immediate: true })
    return { success: true, preparation: 'background' }
  })

  channels.handle('stopWorkspaceCloudRealtime', (request) => {
    realtime.stop(trimmedText(request?.projectId))
    return { success: true }
  })

  channels.handle('pauseWorkspaceCloudSync', async (request) => {
    const projectId = requireProjectId(request)
    if (!pauseWorkspaceCloudSync(await workspace.ensureWorkspaceDb(), projectId)) {
      return refusal('该项目尚未绑定可暂停的团队云')
    }
    realtime.stop(projectId)
    return { success: true }
  })

  channels.handle('resumeWorkspaceCloudSync', async (request) => {
    const projectId = requireProjectId(request)
    if (!resumeWorkspaceCloudSync(await workspace.ensureWorkspaceDb(), projectId)) {
      return refusal('该项目没有已暂停的团队云绑定')
    }
    schedule({ reason: 'workspace-sync-resumed', projectId, immediate: true })
    return { success: true }
  })

  channels.handle('resetWorkspaceCloudProject', async (request) => {
    const projectId = requireProjectId(request)
    const outcome = await withWorkspaceCloudProjectOperationLock(projectId, () =>
      resetProjectFromCloud(context, realtime, projectId),
    )
    const overview = readWorkspaceCloudSyncOverview(await workspace.ensureWorkspaceDb())
    return { success: true, result: { ...outcome, overview } }
  })
}
