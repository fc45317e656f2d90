import { ASSET_KINDS } from '@shared/assets/kinds'
import { isCloudAssetMediaReference } from '@shared/images/references'
import type { AssetEntityType, ImageEntityType } from '@shared/images/types'
import { trimmedList } from '@shared/values'
import { shallowRef } from 'vue'
import type { StoreCore } from '../core'
import { type ImageOwner, mainImagesOf } from './image-lists'

/** An entity has one only while its images have not reached the team. */
export interface ImagePublicationStatus extends ImageOwner {
  issueCode: string
  message: string
  requiresAttention: boolean
}

export interface CloudAssetEntityStatus {
  nodeId: string
  mediaCount: number
  refCount: number
  state: 'unbound' | 'empty' | 'synced'
}

const isOf = (projectId: string, entityType: ImageEntityType, entityId: string) => (owner: ImageOwner) =>
  owner.entityId === entityId && owner.entityType === entityType && owner.projectId === projectId

/** How far the entities' images have come on their way to the team. Only the team cloud fills the two lists. */
export function createImagePublication({ workspaces }: StoreCore) {
  const statuses = shallowRef<readonly ImagePublicationStatus[]>([])
  const retrying = shallowRef<readonly ImageOwner[]>([])

  async function retryWorkspaceImagePublication(
    _owner: ImageOwner,
  ): Promise<{ success: boolean; error?: string; skipped?: boolean }> {
    return { success: false, skipped: true, error: '当前项目未绑定团队云，无法发布图片候选' }
  }

  async function retryAllWorkspaceImagePublications(projectId: string, entityType?: ImageEntityType) {
    const targets = statuses.value.filter(
      (status) => status.projectId === projectId && (!entityType || status.entityType === entityType),
    )
    const errors: string[] = []
    for (const target of targets) {
      const { success, error } = await retryWorkspaceImagePublication(target)
      if (!success) errors.push(error || `${target.entityId} 发布失败`)
    }
    return { attempted: targets.length, succeeded: targets.length - errors.length, failed: errors.length, errors }
  }

  function getCloudAssetEntityStatus(
    projectId: string,
    type: AssetEntityType,
    entityId: string,
    variantId = '',
  ): CloudAssetEntityStatus {
    const workspace = workspaces.getProjectWorkspace(projectId)
    const own = mainImagesOf(workspace, { projectId, entityType: ASSET_KINDS[type].entityType, entityId })
    if (!own) return { nodeId: '', mediaCount: 0, refCount: 0, state: 'unbound' }
    const variantsOf = () => workspace.characters.find(({ id }) => id === entityId)?.appearanceVariants
    const images = trimmedList(
      type === 'character' && variantId ? variantsOf()?.find(({ id }) => id === variantId)?.images : own,
    )
    const state = images.length > 0 && images.every(isCloudAssetMediaReference) ? 'synced' : 'empty'
    return { nodeId: '', mediaCount: images.length, refCount: images.length, state }
  }

  return {
    workspaceImagePublicationStatuses: statuses,
    getWorkspaceImagePublicationStatus: (...owner: Parameters<typeof isOf>) => statuses.value.find(isOf(...owner)),
    isWorkspaceImagePublicationRetrying: (...owner: Parameters<typeof isOf>) => retrying.value.some(isOf(...owner)),
    retryWorkspaceImagePublication,
    retryAllWorkspaceImagePublications,
    getCloudAssetEntityStatus,
  }
}
