import type { ImageEntityType, ImageOwner } from './types'

export interface WorkspaceImageDeletion {
  projectId: string
  targetType: ImageEntityType
  targetId: string
  removedImages: readonly string[]
}

interface ImageRemovalOperation extends ImageOwner {
  imagePatchOperation: 'remove'
  images: string[]
  removedImages: string[]
  operationId: string
}

interface ImageDeletionPorts {
  noteGeneratedImageRemovals(projectId: string, images: string[]): void
  queueWorkspaceImageEntityOperation(
    operation: ImageRemovalOperation,
  ): Promise<{ success: boolean; operationId?: string; error?: string }>
}

/** The caller has already taken the images out of the entity, and leaves them out when this fails. */
export async function commitWorkspaceImageDeletionOptimistically(
  { projectId, targetType, targetId, removedImages }: WorkspaceImageDeletion,
  ports: ImageDeletionPorts,
): Promise<{ operationId: string }> {
  // Noted first, so that image recovery cannot bring them back while the request is on its way.
  ports.noteGeneratedImageRemovals(projectId, [...removedImages])
  const operationId = crypto.randomUUID()
  const answer = await ports.queueWorkspaceImageEntityOperation({
    projectId,
    entityType: targetType,
    entityId: targetId,
    imagePatchOperation: 'remove',
    images: [],
    removedImages: [...removedImages],
    operationId,
  })
  if (!answer.success) throw new Error(answer.error || '图片删除本机增量保存失败')
  return { operationId: answer.operationId ?? operationId }
}
