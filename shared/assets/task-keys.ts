// The keys under which work on characters, scenes and props stands in the task list. An image task's is its request id.
import type { AssetKind } from './kinds'

export const characterMediaValidationKey = (projectId: string) => `character-media-validation:${projectId}`
export const CHARACTER_MEDIA_VALIDATION = '正在上传并校验角色图片'

const stamp = () => `${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8)}`

/** Opens the key of every image task of one entity, whether a page or the host began it, or of one kind of `work`. */
export function imageTaskKeyPrefix({ kind }: AssetKind, entityId = '', work = ''): string {
  return `${kind}-image-generate:${entityId || 'draft'}:${work && `${work}:`}`
}

/** New at every call. `work` tells a retouch or the like from a generation. */
export function createImageTaskKey(kind: AssetKind, entityId: string, work = ''): string {
  return imageTaskKeyPrefix(kind, entityId, work) + stamp()
}

export function batchTaskKeyPrefix({ kind }: AssetKind): string {
  return `${kind}-batch-generate:`
}

export function createBatchTaskKey(kind: AssetKind): string {
  return batchTaskKeyPrefix(kind) + stamp()
}
