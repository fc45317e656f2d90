// The pictures in the payload of a character, a scene, a family of scenes or a prop, as it travels to and from the cloud.
import { asRecord, isRecord, recordList, type UnknownRecord } from '@shared/values'
import { applyWorkspaceImageListOperation, type WorkspaceImageOperation } from './list-operations'
import { normalizeWorkspaceImagePaths } from './references'

const MAIN_LISTS: Record<string, string> = {
  character: 'characterImages',
  scene_location: 'sceneImages',
  scene_family: 'colorPaletteImages',
}
const mainListOf = (entityType: string) => MAIN_LISTS[entityType] ?? 'propImages'

type Change = Pick<WorkspaceImageOperation, 'imagePatchOperation' | 'images' | 'removedImages'>

/** The lists beside the main one, which only lose pictures. */
function withoutImages(entityType: string, payload: UnknownRecord, gone: ReadonlySet<string>): UnknownRecord {
  const keep = (images: unknown) => normalizeWorkspaceImagePaths(images).filter((image) => !gone.has(image))
  if (entityType === 'scene_location') return { colorPaletteImages: keep(payload.colorPaletteImages) }
  if (entityType !== 'character' || !Array.isArray(payload.appearanceVariants)) return {}
  const variants = payload.appearanceVariants.map((variant) =>
    isRecord(variant) ? { ...variant, images: keep(variant.images) } : variant,
  )
  return { appearanceVariants: variants }
}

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
  return { ...result, ...withoutImages(entityType, payload, new Set(removed.length > 0 ? removed : images)) }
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
  const payload = asRecord(value)
  const blueprint = asRecord(payload.spatialBlueprint)
  const lists: Record<string, () => unknown[]> = {
    character: () => [
      [payload.avatar],
      payload.characterImages,
      ...recordList(payload.appearanceVariants).map(({ images }) => images),
    ],
    scene_location: () => [payload.sceneImages, payload.colorPaletteImages],
    scene_family: () => [payload.colorPaletteImages, blueprint.blueprintImages, blueprint.cleanBlueprintImages],
  }
  const found = lists[entityType]?.() ?? [payload.propImages]
  return [...new Set(found.flatMap((images) => normalizeWorkspaceImagePaths(images)))]
}
