import { platformApi } from '@renderer/platform/api'
import { mainImagesOf, mainListOf } from '@shared/images/file-fields'
import type { WorkspaceImageOperationRequest } from '@shared/images/list-operations'
import { storedImageReferences } from '@shared/images/patch-image-list'
import { normalizeWorkspaceImagePaths } from '@shared/images/references'
import type { ImageOwner } from '@shared/images/types'
import type { StoreCore } from '../core'
import { type ImageListUpdate, withImageLists } from './image-lists'
import type { ImagePublication } from './publication'
import type { ImageUnread } from './unread'

export type EntityImages = ReturnType<typeof createEntityImages>

type ImageOperation = Omit<WorkspaceImageOperationRequest, 'projectId'> & { projectId?: string }

/** The page's mirror of the image lists. The rows are the truth: images enter and leave them only through the host. */
export function createEntityImages(
  { state, workspaces, resets }: StoreCore,
  unread: ImageUnread,
  publication: Pick<ImagePublication, 'refreshWorkspaceImagePublicationStatuses'>,
) {
  /** What the author deleted, by project. An answer that set out before the deletion still names it. */
  const removals = new Map<string, Set<string>>()
  resets.add(() => removals.clear())

  function noteGeneratedImageRemovals(projectId: string, images: readonly string[]): void {
    removals.set(projectId, new Set([...(removals.get(projectId) ?? []), ...normalizeWorkspaceImagePaths(images)]))
  }

  function forgetGeneratedImageRemovals(projectId: string, images: readonly string[]): void {
    for (const image of images) removals.get(projectId)?.delete(image)
  }

  function filterGeneratedImageAdditions(projectId: string, images: readonly string[]): string[] {
    return normalizeWorkspaceImagePaths(images).filter((image) => !removals.get(projectId)?.has(image))
  }

  const getWorkspaceImages = (owner: ImageOwner) => mainImagesOf(workspaces.getProjectWorkspace(owner.projectId), owner)

  /** In memory only. */
  function updateWorkspaceImageLists(owner: ImageOwner, update: ImageListUpdate): void {
    workspaces.updateProjectWorkspace(owner.projectId, (held) => withImageLists(held, owner, update))
  }

  /** Appends what the entity lacks and the author has not deleted. Null when the entity is gone. */
  function applyGeneratedWorkspaceImageCandidates(
    owner: ImageOwner,
    paths: readonly string[],
    { markUnread = true } = {},
  ) {
    const current = getWorkspaceImages(owner)
    if (!current) return null
    const candidates = filterGeneratedImageAdditions(owner.projectId, paths)
    const additions = candidates.filter((image) => !current.includes(image))
    if (additions.length === 0) return { images: current, candidates }
    const images = [...current, ...additions]
    updateWorkspaceImageLists(owner, (held, list) => (list === mainListOf(owner.entityType) ? images : held))
    if (markUnread) unread.markWorkspaceImageUnread(owner.projectId, owner.entityType, owner.entityId, additions)
    return { images, candidates }
  }

  /** Fails when the host refuses. */
  async function syncWorkspaceImageEntityOperation(operation: ImageOperation) {
    const projectId = (operation.projectId ?? state.selectedProjectId.value).trim()
    const entityId = operation.entityId.trim()
    if (!projectId || !entityId) return { success: false as const, error: '缺少项目或资产 ID' }
    const answer = await platformApi.queueWorkspaceImageEntityOperation({
      ...operation,
      projectId,
      entityId,
      images: storedImageReferences(operation.images),
      removedImages: storedImageReferences(operation.removedImages),
    })
    if (!answer.success) throw new Error(answer.error || '图片集合变更被拒绝')
    if (operation.imagePatchOperation === 'remove') noteGeneratedImageRemovals(projectId, operation.removedImages ?? [])
    await publication.refreshWorkspaceImagePublicationStatuses(projectId).catch(() => {})
    return answer
  }

  return {
    noteGeneratedImageRemovals,
    forgetGeneratedImageRemovals,
    filterGeneratedImageAdditions,
    getWorkspaceImages,
    updateWorkspaceImageLists,
    applyGeneratedWorkspaceImageCandidates,
    syncWorkspaceImageEntityOperation,
  }
}
