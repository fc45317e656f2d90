import { trimmedText } from '@shared/values'
import type { CloudSyncContext } from '../context'
import { readWorkspaceCloudProjectBinding } from './binding'
import { readConflictsToDecide, resolveNonActionableWorkspaceCloudConflicts } from './conflicts'
import { readWaitingDocuments } from './documents'
import { readWorkspaceCloudSyncLogs } from './logs'
import { readWorkspaceCloudSyncOverview } from './overview'
import { readUnsharedWork } from './unshared-work'

const NO_PROJECT = { success: false, error: '缺少本地项目 ID' } as const

/** How projects stand against the cloud, for the pages. */
export function registerSyncStateChannels({ channels, workspace }: CloudSyncContext): void {
  channels.handle('getWorkspaceCloudSyncOverview', async () => {
    return { success: true, result: readWorkspaceCloudSyncOverview(await workspace.ensureWorkspaceDb()) }
  })

  channels.handle('getWorkspaceCloudSyncLogs', async (request) => {
    const projectId = trimmedText(request.projectId)
    if (!projectId) return NO_PROJECT
    const limit = Number(request.limit)
    return { success: true, result: readWorkspaceCloudSyncLogs(await workspace.ensureWorkspaceDb(), projectId, limit) }
  })

  channels.handle('listWaitingDocuments', async (request) => {
    const projectId = trimmedText(request.projectId)
    if (!projectId) return NO_PROJECT
    return { success: true, result: readWaitingDocuments(await workspace.ensureWorkspaceDb(), projectId) }
  })

  channels.handle('readUnsharedWork', async (request) => {
    const projectId = trimmedText(request.projectId)
    if (!projectId) return NO_PROJECT
    return { success: true, result: await workspace.inTurn((db) => readUnsharedWork(db, projectId)) }
  })

  channels.handle('getWorkspaceCloudConflicts', async (request) => {
    const projectId = trimmedText(request.projectId)
    if (!projectId) return NO_PROJECT
    const result = await workspace.inTurn((db) => {
      if (readWorkspaceCloudProjectBinding(db, projectId)) resolveNonActionableWorkspaceCloudConflicts(db, projectId)
      return readConflictsToDecide(db, projectId)
    })
    return { success: true, result }
  })
}
