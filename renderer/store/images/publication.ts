import { platformApi } from '@renderer/platform/api'
import { ASSET_KINDS } from '@shared/assets/kinds'
import type { WorkspaceImagePublicationStatus } from '@shared/cloud-sync/image-publication'
import { mainImagesOf } from '@shared/images/file-fields'
import { isCloudAssetMediaReference } from '@shared/images/references'
import type { AssetEntityType, ImageEntityType, ImageOwner } from '@shared/images/types'
import { errorMessage, trimmedList } from '@shared/values'
import { shallowRef } from 'vue'
import type { StoreCore } from '../core'
import { followProjectSync } from '../project-sync'

export type ImagePublication = ReturnType<typeof createImagePublication>

interface CloudAssetEntityStatus {
  nodeId: string
  mediaCount: number
  refCount: number
  state: 'unbound' | 'empty' | 'synced'
}

const isOf = (projectId: string, entityType: ImageEntityType, entityId: string) => (owner: ImageOwner) =>
  owner.entityId === entityId && owner.entityType === entityType && owner.projectId === projectId

/** How far the entities' images have come on their way to the team. */
export function createImagePublication({ state, workspaces, resets }: StoreCore) {
  const statuses = shallowRef<readonly WorkspaceImagePublicationStatus[]>([])
  const retrying = shallowRef<readonly ImageOwner[]>([])
  /** An answer that set out before a reset is about another account. */
  let epoch = 0
  resets.add(() => {
    epoch++
    statuses.value = []
    retrying.value = []
  })

  async function refreshWorkspaceImagePublicationStatuses(projectId = state.selectedProjectId.value): Promise<void> {
    const asked = epoch
    if (!projectId.trim()) return
    const answer = await platformApi.listWorkspaceImagePublicationStatuses({ projectId })
    if (asked !== epoch) return
    if (!answer.success) throw new Error(answer.error || '读取图片发布状态失败')
    statuses.value = [...statuses.value.filter((status) => status.projectId !== projectId), ...answer.result]
  }

  /** A status that cannot be read is as good as the last one. */
  const tryRefresh = (projectId?: string) => refreshWorkspaceImagePublicationStatuses(projectId).catch(() => {})

  followProjectSync({ state }, tryRefresh)

  async function publish({ projectId, entityType, entityId }: ImageOwner) {
    try {
      const answer = await platformApi.publishWorkspaceImageCandidate({ projectId, entityType, entityId })
      if (!answer.success || !answer.skipped) return answer
      return { success: false, skipped: true, error: '当前项目未绑定团队云，无法发布图片候选' }
    } catch (error) {
      return { success: false, error: errorMessage(error, '图片候选发布失败') }
    }
  }

  async function retryWorkspaceImagePublication(
    owner: ImageOwner,
  ): Promise<{ success: boolean; error?: string; skipped?: boolean }> {
    const { projectId, entityType, entityId } = owner
    if (!projectId || !entityId) return { success: false, error: '缺少项目或资产 ID' }
    const isThis = isOf(projectId, entityType, entityId)
    if (retrying.value.some(isThis)) return { success: false, error: '该图片正在发布' }
    retrying.value = [...retrying.value, owner]
    const outcome = await publish(owner)
    retrying.value = retrying.value.filter((entry) => !isThis(entry))
    await tryRefresh(projectId)
    return outcome
  }

  async function retryAllWorkspaceImagePublications(projectId: string, entityType?: ImageEntityType) {
    await tryRefresh(projectId)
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
    const own = mainImagesOf(workspace, { entityType: ASSET_KINDS[type].entityType, entityId })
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
    refreshWorkspaceImagePublicationStatuses,
    getWorkspaceImagePublicationStatus: (...owner: Parameters<typeof isOf>) => statuses.value.find(isOf(...owner)),
    isWorkspaceImagePublicationRetrying: (...owner: Parameters<typeof isOf>) => retrying.value.some(isOf(...owner)),
    retryWorkspaceImagePublication,
    retryAllWorkspaceImagePublications,
    getCloudAssetEntityStatus,
  }
}
