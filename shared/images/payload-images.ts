// The pictures in the payload of a character, a scene, a family of scenes or a prop, as it travels to and from the cloud.
import { isOneOf, isRecord } from '@shared/values'
import { fileFieldsOf, filesNamedBy, mainListOf, pictureFieldsOf, withChangedFiles } from './file-fields'
import { applyWorkspaceImageListOperation, type WorkspaceImageOperation } from './list-operations'
import { normalizeWorkspaceImagePaths, slashedPath } from './references'
import { IMAGE_ENTITY_TYPES } from './types'

type Change = Pick<WorkspaceImageOperation, 'imagePatchOperation' | 'images' | 'removedImages'>

/** Anything but a record is answered as it came. */
export function applyWorkspaceImageOperationToPayload(entityType: string, payload: unknown, change: Change): unknown {
  if (!isRecord(payload)) return payload
  const { imagePatchOperation: operation, images, removedImages } = change
  const list = mainListOf(entityType)
  const currentImages = payload[list]
  const result = {
    ...payload,
    [list]: applyWorkspaceImageListOperation({ currentImages, operation, images, removedImages }),
  }
  if (operation !== 'remove') return result
  const removed = normalizeWorkspaceImagePaths(removedImages)
  const gone = new Set(removed.length > 0 ? removed : images)
  const lists = fileFieldsOf(entityType).filter(({ collection }) => collection)
  return withChangedFiles(entityType, result, (path) => (gone.has(slashedPath(path)) ? undefined : path), lists)
}

/**
 * A newer payload of the cloud with the change that still waits for it: whatever kind that is, its `images` are in the
 * list then, and its `removedImages` are not.
 */
export function withWaitingImageOperation(
  entityType: string,
  payload: unknown,
  change: WorkspaceImageOperation,
): unknown {
  const { images, removedImages } = change
  const apply = (value: unknown, part: Partial<Change>) =>
    applyWorkspaceImageOperationToPayload(entityType, value, { ...change, ...part })
  const changed = apply(payload, {})
  const shortened = removedImages.length > 0 ? apply(changed, { imagePatchOperation: 'remove' }) : changed
  const added = images.filter((image) => !removedImages.includes(image))
  const isOnlyRemoval = change.imagePatchOperation === 'remove' && removedImages.length === 0
  return isOnlyRemoval ? shortened : apply(shortened, { imagePatchOperation: 'add', images: added })
}

/** Every picture that the payload names, each once. */
export function workspaceEntityImagePaths(entityType: string, value: unknown): string[] {
  if (!isOneOf(entityType, IMAGE_ENTITY_TYPES)) return []
  const pictures = filesNamedBy(entityType, value, pictureFieldsOf(entityType))
  return normalizeWorkspaceImagePaths(pictures.map(({ path }) => path))
}
