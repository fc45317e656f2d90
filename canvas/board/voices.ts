import type { CanvasAssetReference } from '@shared/canvas/asset-reference'
import { uniqueBy } from '@shared/values'
import type { CanvasCard } from './card'
import { type CardChoices, modesOf } from './choices'

export interface CharacterVoice {
  characterId: string
  characterName: string
  imageUrl: string
  audioUrl: string
}

/**
 * The voices of the characters whose pictures a video is made from, as many as the mode takes beside the sounds that
 * the author chose. Of several pictures of somebody, the first brings it: another may be the child that he was. Where the
 * model takes no sound beside a video, the author's video counts.
 */
export function voicesOf(
  { kind, references }: CanvasCard,
  { model, mode }: CardChoices,
  assets: readonly CanvasAssetReference[],
): CharacterVoice[] {
  const inputs = modesOf(kind, model).find(({ value }) => value === mode)?.allowedInputs
  const room = (inputs?.audio ?? 0) - references.filter((reference) => reference.kind === 'audio').length
  const isMute = model?.audioVisual === false && references.some((reference) => reference.kind === 'video')
  if (kind !== 'video' || room <= 0 || isMute) return []
  const samples = assets.filter((asset) => asset.kind === 'audio' && asset.category === 'character')
  const voices = references.flatMap(({ url }) => {
    const { characterAppearances = [] } = assets.find(({ referenceUrl }) => referenceUrl === url) ?? {}
    for (const { characterId, characterName } of characterAppearances) {
      const audioUrl = samples.find(({ graphEntityIds = [] }) => graphEntityIds.includes(characterId))?.referenceUrl
      if (audioUrl) return [{ characterId, characterName, imageUrl: url, audioUrl }]
    }
    return []
  })
  return uniqueBy(voices, ({ audioUrl }) => audioUrl).slice(0, room)
}
