import { type AssetRecord, assetImagesOf } from '@shared/assets/kinds'
import type { AssetKind, EffectiveAssetItem } from '@shared/episodes/types'
import type { EpisodeTemporaryImage } from '@shared/images/types'

export type CardKind = AssetKind | 'temporary'

export interface EpisodeAssetCard {
  /** `character:<id>`, `scene:<id>`, `prop:<id>` or `temporary:<id>`. */
  key: string
  kind: CardKind
  id: string
  name: string
  subtitle: string
  images: readonly string[]
  /** How the asset came into the episode; a temporary image has none. */
  source?: EffectiveAssetItem['source']
}

export const MAX_RETAINED_EPISODE_ASSET_CARDS = 60

export function bookCard(
  kind: AssetKind,
  record: AssetRecord,
  source?: EffectiveAssetItem['source'],
): EpisodeAssetCard {
  return {
    key: `${kind}:${record.id}`,
    kind,
    id: record.id,
    name: record.name,
    subtitle: 'role' in record ? record.role : record.type,
    images: [...new Set(assetImagesOf(record))],
    source,
  }
}

export const temporaryCard = ({ id, name, path }: EpisodeTemporaryImage): EpisodeAssetCard => ({
  key: `temporary:${id}`,
  kind: 'temporary',
  id,
  name,
  subtitle: '临时素材 · 仅当前集',
  images: [path],
})

export interface RetainedCard {
  card: EpisodeAssetCard
  isActive: boolean
  /** When it was last part of the episode on show. */
  touchedAt: number
}

/**
 * The cards to keep on the page: those of the episode, and hidden ones with their pictures, so that going back and
 * forth between episodes loads nothing again. `isValid` is false for an asset that is gone.
 */
export function retainCards(
  held: readonly RetainedCard[],
  current: readonly EpisodeAssetCard[],
  isValid: (key: string) => boolean,
  now: number,
): RetainedCard[] {
  const byKey = new Map(current.map((card) => [card.key, card]))
  const known = new Set(held.map(({ card }) => card.key))
  const kept = held.flatMap((entry) => {
    const card = byKey.get(entry.card.key)
    if (card) return { card, isActive: true, touchedAt: now }
    return isValid(entry.card.key) ? { ...entry, isActive: false } : []
  })
  const added = current.filter(({ key }) => !known.has(key))
  const cards = [...kept, ...added.map((card) => ({ card, isActive: true, touchedAt: now }))]
  const hidden = cards.filter(({ isActive }) => !isActive).sort((a, b) => a.touchedAt - b.touchedAt)
  const dropped = new Set(hidden.slice(0, Math.max(0, cards.length - MAX_RETAINED_EPISODE_ASSET_CARDS)))
  return cards.filter((entry) => !dropped.has(entry))
}
