// Drawn anew, a picture stands behind the one that cards, canvas and videos use. The author says when it takes its place.
import type { ImageOwner } from '@renderer/store/images/image-lists'
import { inItsWork } from '@renderer/store/other-work'
import { assetImagesOf } from '@shared/assets/kinds'
import { errorMessage } from '@shared/values'
import { type MessageReactive, NButton } from 'naive-ui'
import { h } from 'vue'
import { makeCover } from '../images/storing'
import type { AssetKit } from '../kit'

/** Of each entity, the pictures that it had before. */
export type EarlierImages = ReadonlyMap<string, readonly string[]>

interface Renewed {
  owner: ImageOwner
  cover: string
}

function imagesOf(kit: AssetKit, owner: ImageOwner): readonly string[] {
  const record = kit.recordOf(owner)
  return record ? assetImagesOf(record) : []
}

export const earlierImagesOf = (kit: AssetKit, projectId: string, ids: readonly string[]): EarlierImages =>
  new Map(ids.map((id) => [id, [...imagesOf(kit, kit.ownerOf(id, projectId))]]))

function renewedSince(kit: AssetKit, projectId: string, earlier: EarlierImages): Renewed[] {
  return [...earlier].flatMap(([id, before]) => {
    const owner = kit.ownerOf(id, projectId)
    const now = imagesOf(kit, owner)
    const cover = now.findLast((image) => !before.includes(image))
    return cover && now[0] && before.includes(now[0]) ? [{ owner, cover }] : []
  })
}

/** The everyday look has pictures of its own, and all other looks are drawn from the first. */
function leadBaseLook({ store }: AssetKit, { projectId, entityId }: ImageOwner, cover: string): void {
  const character = store.getProjectWorkspace(projectId).characters.find(({ id }) => id === entityId)
  if (!character?.appearanceVariants.some(({ kind, images }) => kind === 'base' && images.length > 0)) return
  const appearanceVariants = character.appearanceVariants.map((look) =>
    look.kind === 'base' && look.images.length > 0 ? { ...look, images: [...new Set([cover, ...look.images])] } : look,
  )
  store.updateCharacterInProject(projectId, entityId, { appearanceVariants })
}

async function makeAllCovers(kit: AssetKit, renewed: readonly Renewed[]): Promise<void> {
  const problems = new Set<string>()
  for (const { owner, cover } of renewed) {
    try {
      const warning = await makeCover(kit, owner, cover)
      if (warning) problems.add(warning)
      if (owner.entityType === 'character') leadBaseLook(kit, owner, cover)
    } catch (error) {
      problems.add(errorMessage(error, `${kit.label}图片排序失败`))
    }
  }
  kit.store.flushWorkspaceSync()
  if (problems.size > 0) kit.message.warning([...problems].join('；'))
  else kit.message.success('新图片已全部设为封面，旧图保留在后面')
}

/** The last of each panel. Another batch takes the question over. */
const offers = new Map<string, MessageReactive>()

/** After a batch that has drawn again what had pictures. It stays in reach, and nobody is kept from his work. */
export function offerNewCovers(kit: AssetKit, projectId: string, earlier: EarlierImages): void {
  const { length } = renewedSince(kit, projectId, earlier)
  if (length === 0) return
  offers.get(kit.panel)?.destroy()
  const told = `${length} 个${kit.label}的新图片排在旧图后面，卡片、画布和视频仍在使用旧图。`
  const offer = kit.message.info(
    () => [
      inItsWork(kit.store, projectId, told),
      h(NButton, { text: true, type: 'primary', onClick: accept }, () => '全部设为封面'),
    ],
    { duration: 0, closable: true },
  )
  offers.set(kit.panel, offer)
  function accept(): void {
    offer.destroy()
    // What the author has chosen himself meanwhile stays.
    void makeAllCovers(kit, renewedSince(kit, projectId, earlier))
  }
}
