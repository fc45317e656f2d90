import { imageEntityKey } from '@main/workspace/image-protection'
import { requiresExplicitCanonicalChapterSync } from '@shared/cloud-sync/binding'
import { IMAGE_ENTITY_TYPES } from '@shared/images/types'
import { isOneOf, trimmedText } from '@shared/values'
import type { CloudSyncContext } from '../context'
import { readWorkspaceCloudProjectBinding } from '../state/binding'
import { readDurableWorkspaceImageOperations } from './operations'
import { readWorkspaceImagePublicationStatuses, renewImagePublication } from './publications'
import { noteSavedImageLists } from './saved-lists'

const CANDIDATE_TYPES = IMAGE_ENTITY_TYPES.filter((type) => type !== 'scene_family')

/** Follows the pictures of characters, scenes and props on their way to the team. */
export function startImagePublication({ channels, guards, workspace, schedule }: CloudSyncContext): void {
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
    renewImagePublication(db, { projectId, entityType, entityId })
    // What waits for its next attempt goes out now, too.
    schedule({ reason: 'user-retry', projectId, immediate: true })
    return { success: true }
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
