import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import type { WaitingDocument } from '@shared/cloud-sync/document-status'
import { trimmedText } from '@shared/values'
import type { CloudSyncContext } from '../context'
import { readWorkspaceCloudProjectBinding } from './binding'
import { readConflictsToDecide, resolveNonActionableWorkspaceCloudConflicts } from './conflicts'
import { readWorkspaceCloudSyncLogs } from './logs'
import { readWorkspaceCloudSyncOverview, readWorkspaceCloudSyncProject } from './overview'
import { readUnsharedWork } from './unshared-work'

/** The split documents that the sync still has to send. Those of a team do not travel by themselves, so none waits. */
function readWaitingDocuments(db: SqliteDatabase, projectId: string): WaitingDocument[] {
  const sql = `SELECT entity_id FROM cloud_sync_entities
    WHERE project_id = ? AND entity_type = 'chapter_parallel_document' AND dirty = 1 AND deleted = 0`
  const rows = statement(db, sql).all(projectId)
  if (rows.length === 0) return []
  const { status } = readWorkspaceCloudSyncProject(db, { id: projectId, title: '' })
  if (status === 'local' || status === 'archived') return []
  const state = status === 'error' ? 'publish-failed' : 'publishing'
  return rows.map((row) => ({ documentId: cellText(row.entity_id), state }))
}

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
