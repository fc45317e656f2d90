// How a picture gets into an entity's list: the host stores and lists it, and the page mirrors the answer.
import { platformApi } from '@renderer/platform/api'
import type { SavedImages, SaveEntityImageRequest, TeamPublication } from '@shared/assets/requests'
import { mainListOf } from '@shared/images/file-fields'
import type { ImageOwner } from '@shared/images/types'
import type { AssetKit } from '../kit'

export interface StoredImages extends SavedImages {
  /** Set while the team has not got them yet. */
  warning?: string
}

export const unpublishedWarning = ({ teamPublished, warning }: TeamPublication, what: string) =>
  teamPublished === false ? warning || `${what}，但团队云端发布未完成` : undefined

/** Lays the host's list under the page's newest one. What the author deleted meanwhile stays deleted. */
export function mergeStoredImages(
  { store, label }: AssetKit,
  owner: ImageOwner,
  answer: SavedImages,
  { markUnread = true } = {},
): SavedImages {
  const merged = store.applyGeneratedWorkspaceImageCandidates(owner, answer.images, { markUnread })
  if (!merged) throw new Error(`${label}已不存在，图片未保存`)
  // Until the page has saved its list, it would hold it against every newer snapshot of the host.
  store.schedulePersist('fast', { isWork: false })
  return { images: merged.images, addedImages: answer.addedImages.filter((image) => merged.images.includes(image)) }
}

export async function storeImage(
  kit: AssetKit,
  owner: ImageOwner,
  picture: Pick<SaveEntityImageRequest, 'dataUrl' | 'splitFourView'>,
  { failure = '', markUnread = true } = {},
): Promise<StoredImages> {
  const { store, kind } = kit
  const { projectId, entityId } = owner
  const existingImages = store.getWorkspaceImages(owner)
  if (!existingImages) throw new Error(`${kit.label}已不存在，图片未保存`)
  await kit.ensureSaved()
  const answer = await platformApi[kind.saveMember]({ ...picture, projectId, [kind.idField]: entityId, existingImages })
  if (!answer.success || answer.images.length === 0) throw new Error((!answer.success && answer.error) || failure)
  return takeStored(kit, owner, answer, { markUnread })
}

/** Mirrors what the host has just stored. */
export function takeStored(
  kit: AssetKit,
  owner: ImageOwner,
  answer: SavedImages & TeamPublication,
  options?: { markUnread?: boolean },
): StoredImages {
  // A picture that the author deleted and now adds again may get its old name back.
  kit.store.forgetGeneratedImageRemovals(owner.projectId, answer.addedImages)
  const warning = unpublishedWarning(answer, `${kit.label}图片已保存到本机候选`)
  return { ...mergeStoredImages(kit, owner, answer, options), warning }
}

/** Puts the image in front of the entity's list. Answers a warning while the team has not got the new order. */
export async function makeCover({ store, label }: AssetKit, owner: ImageOwner, image: string) {
  const before = store.getWorkspaceImages(owner) ?? []
  if (!before.includes(image)) return undefined
  /** What was added or removed meanwhile stays so. */
  const lead = (first: string[]) =>
    store.updateWorkspaceImageLists(owner, (held, list) =>
      list === mainListOf(owner.entityType)
        ? [...new Set([...first.filter((entry) => held.includes(entry)), ...held])]
        : held,
    )
  lead([image])
  try {
    const answer = await store.syncWorkspaceImageEntityOperation({
      ...owner,
      imagePatchOperation: 'reorder',
      images: store.getWorkspaceImages(owner),
    })
    if (!answer.success) throw new Error(answer.error)
    // The answer never says "published"; only a team project has anything left to wait for.
    return answer.resolutionPending ? unpublishedWarning(answer, `${label}图片顺序已保留在本机`) : undefined
  } catch (error) {
    lead(before)
    throw error
  } finally {
    store.schedulePersist('fast', { isWork: false })
  }
}
