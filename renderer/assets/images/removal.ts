import { platformApi } from '@renderer/platform/api'
import type { AppStore } from '@renderer/store'
import { findSyncOverview } from '@renderer/store/cloud-projects'
import { retry } from '@shared/async/retry'
import { commitWorkspaceImageDeletionOptimistically } from '@shared/images/image-deletion'
import type { ImageOwner } from '@shared/images/types'
import { errorMessage } from '@shared/values'
import type { AssetKit } from '../kit'

const RETRY_PAUSES_MS = [400, 1200, 3600]

const isPersonal = (projectId: string) => !findSyncOverview(projectId)?.cloudProjectId

const TEAM_CONSEQUENCE =
  '删除后将从团队项目移除，30天内可恢复。恢复要由项目经理或组长在团队云详情的“云端历史版本”里退回整部作品。'

/** Only the team cloud keeps what was deleted. */
export const consequenceFor = (projectId: string) =>
  isPersonal(projectId) ? '这部作品没有加入团队云，删除后不能恢复。' : TEAM_CONSEQUENCE

/** The images whose removal is under way, whichever panel began it. */
const pending = new Set<string>()
const keyOf = ({ projectId, entityType, entityId }: ImageOwner, image: string) =>
  `${projectId}:${entityType}:${entityId}:${image}`

interface ImageRemoval {
  /** What the texts call the image: 道具图片, 场景色卡. */
  noun: string
  /** In place of "删除<noun>". */
  title?: string
  /** Stands in front of the question. */
  preface?: string
}

/** Takes the images out of all the entity's lists in memory. Answers the function that puts them back in their places. */
export function takeImagesOut(store: AppStore, owner: ImageOwner, images: readonly string[]): () => void {
  const before = new Map<string, string[]>()
  store.updateWorkspaceImageLists(owner, (held, list) => {
    before.set(list, held)
    return held.filter((image) => !images.includes(image))
  })
  const putBack = (held: string[], image: string, index: number) =>
    images.includes(image) && !held.includes(image) ? held.toSpliced(index, 0, image) : held
  return () => store.updateWorkspaceImageLists(owner, (held, list) => (before.get(list) ?? []).reduce(putBack, held))
}

/** A removal that is sent twice does no harm, so a refused one is simply sent again. */
async function commitRemoval(
  store: AppStore,
  { projectId, entityType, entityId }: ImageOwner,
  removedImages: readonly string[],
) {
  const ports = {
    noteGeneratedImageRemovals: store.noteGeneratedImageRemovals,
    queueWorkspaceImageEntityOperation: platformApi.queueWorkspaceImageEntityOperation,
  }
  const send = () =>
    commitWorkspaceImageDeletionOptimistically(
      { projectId, targetType: entityType, targetId: entityId, removedImages },
      ports,
    )
  return retry(send, { pauses: RETRY_PAUSES_MS })
}

/** The images leave the page at once, and come back when the host refuses for good. */
async function removeImages({ store, message }: AssetKit, owner: ImageOwner, images: readonly string[], done: string) {
  for (const image of images) pending.add(keyOf(owner, image))
  const putBack = takeImagesOut(store, owner, images)
  try {
    await commitRemoval(store, owner, images)
    // A snapshot of the host may have brought them in again meanwhile.
    takeImagesOut(store, owner, images)
    message.success(isPersonal(owner.projectId) ? `已删除${done}` : `已删除${done}，团队云正在后台同步`)
    return true
  } catch (error) {
    store.forgetGeneratedImageRemovals(owner.projectId, images)
    putBack()
    message.error(errorMessage(error, '图片删除失败'))
    return false
  } finally {
    for (const image of images) pending.delete(keyOf(owner, image))
    store.schedulePersist('fast', { isWork: false })
  }
}

/** For any image of any owner: a picture, a variant's picture, a palette. Answers whether it is gone. */
export async function confirmImageRemoval(
  kit: AssetKit,
  owner: ImageOwner,
  image: string,
  { noun, title, preface = '' }: ImageRemoval,
) {
  if (pending.has(keyOf(owner, image))) {
    kit.message.info(`这张${noun}仍在后台处理`)
    return false
  }
  const question = {
    title: title ?? `删除${noun}`,
    content: preface + consequenceFor(owner.projectId),
    positiveText: '删除',
  }
  return (await kit.confirm(question)) && removeImages(kit, owner, [image], noun)
}

/** `onConfirmed` is called when the work begins. */
export async function confirmImagesRemoval(
  kit: AssetKit,
  owner: ImageOwner,
  images: readonly string[],
  { noun, preface = '' }: ImageRemoval,
  onConfirmed: () => void,
) {
  const count = ` ${images.length} 张${noun}`
  const content = preface + consequenceFor(owner.projectId)
  const question = { title: `批量删除${count}`, content, positiveText: '确认批量删除' }
  if (images.length === 0 || !(await kit.confirm(question))) return false
  onConfirmed()
  return removeImages(kit, owner, images, count)
}
