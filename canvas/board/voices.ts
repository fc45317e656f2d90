import type { CanvasAssetReference } from '@shared/canvas/asset-reference'
import type { CardReference } from './card'

export interface CharacterVoice {
  characterId: string
  characterName: string
  imageUrl: string
  audioUrl: string
}

/** The voices of the characters whose pictures a card works from. Each picture brings one. */
export function voicesOf(
  references: readonly CardReference[],
  assets: readonly CanvasAssetReference[],
): CharacterVoice[] {
  const samples = assets.filter(({ kind, category }) => kind === 'audio' && category === 'character')
  return references.flatMap(({ url }) => {
    const { characterAppearances = [] } = assets.find(({ referenceUrl }) => referenceUrl === url) ?? {}
    for (const { characterId, characterName } of characterAppearances) {
      const audioUrl = samples.find(({ graphEntityIds = [] }) => graphEntityIds.includes(characterId))?.referenceUrl
      if (audioUrl) return [{ characterId, characterName, imageUrl: url, audioUrl }]
    }
    return []
  })
}
