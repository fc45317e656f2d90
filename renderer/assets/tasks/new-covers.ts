// Drawn anew, a picture stands behind the one that cards, canvas and videos use. The author says when it takes its place.

import { createKeptMarks, type Marks, readUnrenewed } from '@renderer/ai/unrenewed'
import { inItsWork } from '@renderer/store/other-work'
import { assetImagesOf } from '@shared/assets/kinds'
import type { ImageOwner } from '@shared/images/types'
import { errorMessage } from '@shared/values'
import type { MessageReactive } from 'naive-ui'
import { h } from 'vue'
import { makeCover } from '../images/storing'
import type { AssetKit } from '../kit'

/** The question stands until it is answered, and the author may have closed the studio over it. */
const offers = createKeptMarks('plotvane:new-covers')
const panelOf = ({ panel }: AssetKit, projectId: string) => `${projectId}:${panel}`
const idOf = (kit: AssetKit, projectId: string, id: string) => `${panelOf(kit, projectId)}:${id}`

/** Of some entities, the pictures from before a batch. */
export const earlierImagesOf = (kit: AssetKit, projectId: string, ids: readonly string[]): Marks =>
  kit
    .records(projectId)
    .filter(({ id }) => ids.includes(id))
    .map((record) => [idOf(kit, projectId, record.id), assetImagesOf(record).join('\n')])

/** What each has got since, if anything, and whether it still has its old cover. */
function drawnSince(kit: AssetKit, projectId: string, earlier: ReadonlyMap<string, string>) {
  return kit.records(projectId).flatMap((record) => {
    const id = idOf(kit, projectId, record.id)
    const before = earlier.get(id)?.split('\n')
    const images = assetImagesOf(record)
    const drawn = images.findLast((image) => !before?.includes(image))
    return before ? { id, entityId: record.id, drawn, hasOldCover: images[0] === before[0] } : []
  })
}

/** Of those that a batch was to draw anew, the ones that have got no picture since, also none that came late. */
export const findUndrawn = (kit: AssetKit): string[] =>
  drawnSince(kit, kit.store.selectedProjectId, readUnrenewed())
    .filter(({ drawn }) => !drawn)
    .map(({ entityId }) => entityId)

/** A cover that the author has chosen himself since stays. */
const openOffers = (kit: AssetKit, projectId: string, earlier = offers.read()) =>
  drawnSince(kit, projectId, earlier).flatMap((one) =>
    one.drawn && one.hasOldCover ? { ...one, cover: one.drawn } : [],
  )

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
  const open = openOffers(kit, projectId)
  for (const { entityId, cover } of open) {
    const owner = kit.ownerOf(entityId, projectId)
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
  offers.forget(...open.map(({ id }) => id))
  kit.message.success('新图片已全部设为封面，旧图保留在后面')
}

/** The last of each panel. */
const shownOffers = new Map<string, { id: string; message: MessageReactive }>()

/** It stays in reach, and nobody is kept from his work. */
function showOffer(kit: AssetKit, projectId: string): void {
  const open = openOffers(kit, projectId)
  if (open.length === 0) return
  const id = panelOf(kit, projectId)
  shownOffers.get(kit.panel)?.message.destroy()
  const told = `${open.length} 个${kit.label}有新图片，封面仍是旧图。`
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
    offers.forget(...open.map((offer) => offer.id))
  }
}

/** When a panel opens, also after a reload. */
export function resumeCoverOffer(kit: AssetKit, projectId: string): void {
  if (shownOffers.get(kit.panel)?.id !== panelOf(kit, projectId)) showOffer(kit, projectId)
}

/** After a batch that has drawn again what had pictures. What an earlier one has left open is asked along. */
export function offerNewCovers(kit: AssetKit, projectId: string, earlier: Marks): void {
  const open = openOffers(kit, projectId, new Map(earlier))
  if (open.length === 0) return
  offers.keep(
    projectId,
    earlier.filter(([id]) => open.some((one) => one.id === id)),
  )
  showOffer(kit, projectId)
}
