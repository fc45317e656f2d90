import { imageEntityKey } from '@main/workspace/image-protection'
import { requiresExplicitCanonicalChapterSync } from '@shared/cloud-sync/binding'
import type { WorkspaceCloudAutoSyncSummary } from '@shared/cloud-sync/outcomes'
import { IMAGE_ENTITY_TYPES } from '@shared/images/types'
import { isOneOf, trimmedText } from '@shared/values'
import type { CloudSyncContext } from '../context'
import type { AutoSyncRequest } from '../run/auto-sync'
import { readWorkspaceCloudProjectBinding } from '../state/binding'
import { readSyncRow } from '../state/dirty'
import { readDurableWorkspaceImageOperations } from './operations'
import { readWorkspaceImagePublicationStatuses, renewImagePublication } from './publications'
import { noteSavedImageLists } from './saved-lists'

const CANDIDATE_TYPES = IMAGE_ENTITY_TYPES.filter((type) => type !== 'scene_family')
const NOT_PUBLISHED = '图片候选未能切换为团队正式版；本机候选已保留'

type Context = CloudSyncContext & { runAutoSync(request: AutoSyncRequest): Promise<WorkspaceCloudAutoSyncSummary> }

/** Follows the pictures of characters, scenes and props on their way to the team. */
export function startImagePublication({ channels, guards, workspace, runAutoSync }: Context): void {
  channels.handle('listWorkspaceImagePublicationStatuses', async (request) => {
    const projectId = trimmedText(request.projectId)
    if (!projectId) throw new Error('缺少本地项目 ID')
    return {
      success: true,
      result: readWorkspaceImagePublicationStatuses(await workspace.ensureWorkspaceDb(), projectId),
    }
  })

  channels.handle('publishWorkspaceImageCandidate', async (request) => {
    const [projectId, entityId] = [trimmedText(request.projectId), trimmedText(request.entityId)]
    const { entityType } = request
    if (!projectId || !entityId || !isOneOf(entityType, CANDIDATE_TYPES)) {
      throw new Error('缺少项目、资产类型或资产 ID')
    }
    const db = await workspace.ensureWorkspaceDb()
    if (!requiresExplicitCanonicalChapterSync(readWorkspaceCloudProjectBinding(db, projectId))) {
      return { success: true, skipped: true }
    }
    await guards.assertCanUseBoundWorkspaceCloudProject(db, projectId, '发布图片候选')
    const entity = { projectId, entityType, entityId }
    renewImagePublication(db, entity)
    // What waits for its next attempt goes out now, too.
    const { errors, conflicts, skipped } = await runAutoSync({ reason: 'user-retry', projectId })
    const status = readWorkspaceImagePublicationStatuses(db, projectId).find(
      (waiting) => waiting.entityType === entityType && waiting.entityId === entityId,
    )
    if (status?.state === 'error') return { success: false, error: status.message || NOT_PUBLISHED }
    if (!status && !readSyncRow(db, projectId, entity)?.dirty) return { success: true }
    // After a run without a hitch, what still waits was written meanwhile.
    const hasGoneThrough = errors.length + conflicts + skipped === 0
    return hasGoneThrough ? { success: true } : { success: false, error: NOT_PUBLISHED }
  })

  workspace.steps.add('image-publication', {
    readRemovedImages: (db, projectIds) =>
      new Map(
        projectIds
          .flatMap((projectId) => [...readDurableWorkspaceImageOperations(db, projectId).values()])
          .map(({ projectId, entityType, entityId, removedImages }) => [
            imageEntityKey(projectId, entityType, entityId),
            removedImages,
          ]),
      ),
    beforeSaveAnswer: async (saved) => noteSavedImageLists(saved),
  })
}
