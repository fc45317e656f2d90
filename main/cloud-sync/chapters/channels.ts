import { trimmedText } from '@shared/values'
import type { CloudSyncContext } from '../context'
import { holdsTeamText } from '../state/binding'
import { resolveNonActionableWorkspaceCloudConflicts } from '../state/conflicts'
import { repairCompatibleCanonicalChapterSyncState } from './baselines'
import { createCanonicalPublication } from './publication'
import { readCanonicalChapterSyncStatus, readCanonicalChapterSyncStatuses } from './status'

const NO_PROJECT = { success: false, error: '缺少本地项目 ID' } as const
const NO_CHAPTER = { success: false, error: '缺少项目或章节 ID' } as const

/** The formal text of a team, for the pages. */
export function registerCanonicalChapterChannels(context: CloudSyncContext): void {
  const { channels, workspace } = context
  const publication = createCanonicalPublication(context)

  const idsOf = (request: { projectId: string; chapterId: string }) => ({
    projectId: trimmedText(request.projectId),
    chapterId: trimmedText(request.chapterId),
  })

  channels.handle('getCanonicalChapterSyncStatus', async (request) => {
    const { projectId, chapterId } = idsOf(request)
    if (!projectId || !chapterId) return NO_CHAPTER
    const result = await workspace.inTurn((db) => {
      if (holdsTeamText(db, projectId)) {
        repairCompatibleCanonicalChapterSyncState(db, projectId, chapterId)
        resolveNonActionableWorkspaceCloudConflicts(db, projectId)
      }
      const syncing = publication.isSyncing(projectId, chapterId)
      return readCanonicalChapterSyncStatus(db, projectId, chapterId, { syncing })
    })
    return { success: true, result }
  })

  channels.handle('listCanonicalChapterSyncStatuses', async (request) => {
    const projectId = trimmedText(request.projectId)
    if (!projectId) return NO_PROJECT
    const result = await workspace.inTurn((db) => readCanonicalChapterSyncStatuses(db, projectId))
    return { success: true, result }
  })

  channels.handle('syncCanonicalChapterNow', async (request) => {
    const { projectId, chapterId } = idsOf(request)
    if (!projectId || !chapterId) return NO_CHAPTER
    const result = await publication.syncCanonicalChapterNow(projectId, chapterId)
    return result.state === 'error' ? { success: false, error: result.error, result } : { success: true, result }
  })

  channels.handle('previewCanonicalChapterPublication', async (request) => {
    const projectId = trimmedText(request.projectId)
    if (!projectId) return NO_PROJECT
    const { plan } = await publication.prepareCanonicalChapterPublication(projectId)
    return { success: true, result: plan.summary }
  })

  channels.handle('publishCanonicalChapters', async (request) => {
    const projectId = trimmedText(request.projectId)
    if (!projectId) return NO_PROJECT
    const result = await publication.publishCanonicalChapters(projectId, trimmedText(request.expectedPlanHash))
    return { success: true, result }
  })
}
