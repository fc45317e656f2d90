import { normalizeWorkspaceImagePaths } from './references'
import type { ImageOwner } from './types'

export const IMAGE_LIST_OPERATIONS = ['add', 'remove', 'reorder', 'replace'] as const
export type ImageListOperation = (typeof IMAGE_LIST_OPERATIONS)[number]

/** One change of an entity's main list: its pictures, or the palettes of a scene family. */
export interface WorkspaceImageOperationRequest extends ImageOwner {
  imagePatchOperation: ImageListOperation
  /** Those to add, those that lead after a reorder, or the whole new list. */
  images?: string[]
  /** They also leave a character's variants and a scene's palettes. */
  removedImages?: string[]
  operationId?: string
}

/** The change as it waits for the cloud. */
export interface WorkspaceImageOperation extends Required<WorkspaceImageOperationRequest> {
  updatedAt: string
}

export function applyWorkspaceImageListOperation(change: {
  currentImages: unknown
  operation: ImageListOperation
  images?: unknown
  removedImages?: unknown
}): string[] {
  const current = normalizeWorkspaceImagePaths(change.currentImages)
  const images = normalizeWorkspaceImagePaths(change.images)
  switch (change.operation) {
    case 'remove': {
      const removed = normalizeWorkspaceImagePaths(change.removedImages)
      const gone = new Set(removed.length ? removed : images)
      return current.filter((image) => !gone.has(image))
    }
    case 'add':
      return [...new Set([...current, ...images])]
    case 'reorder':
      return [...new Set([...images, ...current])]
    case 'replace':
      return images
  }
}
