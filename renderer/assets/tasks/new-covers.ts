// Drawn anew, a picture stands behind the one that cards, canvas and videos use. The author says when it takes its place.

import { useAppStore } from '@renderer/store'
import { createKeptList } from '@renderer/store/kept-list'
import { inItsWork } from '@renderer/store/other-work'
import { assetImagesOf } from '@shared/assets/kinds'
import type { ImageOwner } from '@shared/images/types'
import { asText, errorMessage, recordList } from '@shared/values'
import type { MessageReactive } from 'naive-ui'
import { h } from 'vue'
import { makeCover } from '../images/storing'
import type { AssetKit } from '../kit'

/** Of each entity, the pictures that it had before. */
export type EarlierImages = ReadonlyMap<string, readonly string[]>

/** A picture drawn anew, and the one that is still in use. */
interface Renewed {
  id: string
  held: string
  cover: string
}

interface Offer {
  /** One for each panel of a work. */
  id: string
  projectId: string
  renewed: Renewed[]
}

/** The question stands until it is answered, and the author may have closed the studio over it. */
const keptOffers = createKeptList('plotvane:new-covers', ({ id, projectId, renewed }): Offer | undefined => {
  if (!useAppStore().projects.some((project) => project.id === projectId)) return undefined
  const pictures = recordList(renewed).map((one) => ({
    id: asText(one.id),
    held: asText(one.held),
    cover: asText(one.cover),
  }))
  return { id: asText(id), projectId: asText(projectId), renewed: pictures }
})

const offerId = ({ panel }: AssetKit, projectId: string) => `${projectId}:${panel}`

function imagesOf(kit: AssetKit, projectId: string, id: string): readonly string[] {
  const record = kit.recordOf(kit.ownerOf(id, projectId))
  return record ? assetImagesOf(record) : []
}

export const earlierImagesOf = (kit: AssetKit, projectId: string, ids: readonly string[]): EarlierImages =>
  new Map(ids.map((id) => [id, [...imagesOf(kit, projectId, id)]]))

function renewedSince(kit: AssetKit, projectId: string, earlier: EarlierImages): Renewed[] {
  return [...earlier].flatMap(([id, before]) => {
    const now = imagesOf(kit, projectId, id)
    const [held] = now
    const cover = now.findLast((image) => !before.includes(image))
    return cover && held && before.includes(held) ? [{ id, held, cover }] : []
  })
}

/** What is still open of an offer: a cover that the author has chosen himself since stays. */
function openOffer(kit: AssetKit, projectId: string): Renewed[] {
  const kept = keptOffers.list().find(({ id }) => id === offerId(kit, projectId))
  return (kept?.renewed ?? []).filter(({ id, held, cover }) => {
    const images = imagesOf(kit, projectId, id)
    return images[0] === held && images.includes(cover)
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

async function makeAllCovers(kit: AssetKit, projectId: string): Promise<void> {
  const problems = new Set<string>()
  for (const { id, cover } of openOffer(kit, projectId)) {
    const owner = kit.ownerOf(id, projectId)
    try {
      const warning = await makeCover(kit, owner, cover)
      if (warning) problems.add(warning)
      if (owner.entityType === 'character') leadBaseLook(kit, owner, cover)
    } catch (error) {
      problems.add(errorMessage(error, `${kit.label}图片排序失败`))
    }
  }
  kit.store.flushWorkspaceSync()
  if (problems.size > 0) return void kit.message.warning([...problems].join('；'))
  keptOffers.forget(offerId(kit, projectId))
  kit.message.success('新图片已全部设为封面，旧图保留在后面')
}

/** The last of each panel. */
const shownOffers = new Map<string, { id: string; message: MessageReactive }>()

/** It stays in reach, and nobody is kept from his work. */
function showOffer(kit: AssetKit, projectId: string): void {
  const { length } = openOffer(kit, projectId)
  if (length === 0) return
  const id = offerId(kit, projectId)
  shownOffers.get(kit.panel)?.message.destroy()
  const told = `${length} 个${kit.label}有新图片，封面仍是旧图。`
  const message = kit.message.info(
    () => [
      inItsWork(kit.store, projectId, told),
      h('button', { type: 'button', class: 'message-answer', onClick: accept }, '全部设为封面'),
    ],
    { duration: 0, closable: true, onClose: decline },
  )
  shownOffers.set(kit.panel, { id, message })
  function accept(): void {
    shownOffers.delete(kit.panel)
    message.destroy()
    void makeAllCovers(kit, projectId)
  }
  function decline(): void {
    shownOffers.delete(kit.panel)
    keptOffers.forget(id)
  }
}

/** When a panel opens, also after a reload. */
export function resumeCoverOffer(kit: AssetKit, projectId: string): void {
  if (shownOffers.get(kit.panel)?.id !== offerId(kit, projectId)) showOffer(kit, projectId)
}

/** After a batch that has drawn again what had pictures. What an earlier one has left open is asked along. */
export function offerNewCovers(kit: AssetKit, projectId: string, earlier: EarlierImages): void {
  const renewed = renewedSince(kit, projectId, earlier)
  if (renewed.length === 0) return
  const others = openOffer(kit, projectId).filter(({ id }) => !renewed.some((one) => one.id === id))
  keptOffers.keep({ id: offerId(kit, projectId), projectId, renewed: [...renewed, ...others] })
  showOffer(kit, projectId)
}
