// A card fills only what is blank in the project. Its text stands beside the author's, who may take it instead.
import { isUndescribed } from '@shared/decomposition/cards'
import type { AssetCard, AssetTopic, DecompositionJob } from '@shared/decomposition/types'
import { unitsOf } from '@shared/decomposition/units'
import type { ProjectWorkspace } from '@shared/workspace/types'

const LISTS = { characters: 'characters', scenes: 'sceneLocations', props: 'propItems' } as const

export interface CardOffer {
  card: AssetCard
  /** The asset that the card was written into, if it is still there. */
  asset?: { id: string; description: string }
  /** The card's description, where another one stands. */
  isOffered: boolean
  /** What the author has replaced with it, newest first. */
  replaced: string[]
}

export function offersOf(cards: readonly AssetCard[], job: DecompositionJob, workspace: ProjectWorkspace): CardOffer[] {
  const refs = unitsOf(job).flatMap(({ outputRefs }) => outputRefs)
  const targets = new Map(refs.map(({ cardId, entityId }) => [cardId, entityId]))
  const assetsOf = (topic: AssetTopic): CardOffer['asset'][] => workspace[LISTS[topic]]
  return cards.map((card) => {
    const id = targets.get(card.id) ?? card.id
    const asset = assetsOf(card.topic).find((one) => one?.id === id)
    const isOther = (text: string) => asset !== undefined && text !== asset.description
    return {
      card,
      asset,
      isOffered: isOther(card.description) && !isUndescribed(card),
      replaced: (job.replacedTexts?.[card.id] ?? []).filter(isOther),
    }
  })
}
