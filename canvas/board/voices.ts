import type { CanvasAssetReference, CanvasCharacterAppearance } from '@shared/canvas/asset-reference'
import { uniqueBy } from '@shared/values'
import type { CanvasCard, CardReference } from './card'
import { type CardChoices, modesOf } from './choices'
import { presentReferences } from './new-card'
import { asSent } from './sent-references'

interface CharacterVoice {
  characterId: string
  characterName: string
  imageUrl: string
  audioUrl: string
}

/** A sample that names looks fits no other one of its character. */
function speaksWith(
  { graphEntityIds = [], characterAppearances = [] }: CanvasAssetReference,
  { characterId, appearanceId }: CanvasCharacterAppearance,
): boolean {
  const looks = characterAppearances.filter((look) => look.characterId === characterId)
  const fits = !appearanceId || looks.length === 0 || looks.some((look) => look.appearanceId === appearanceId)
  return fits && graphEntityIds.includes(characterId)
}

/**
 * The voices of the characters whose pictures a video is made from, as many as the mode takes beside the sounds that
 * the author chose. Of several pictures of somebody, the first brings it that shows him at the age of his voice. Where
 * the model takes no sound beside a video, the author's video counts.
 */
export function voicesOf(
  { kind, prompt, references }: CanvasCard,
  { model, mode }: CardChoices,
  assets: readonly CanvasAssetReference[],
): CharacterVoice[] {
  const inputs = modesOf(kind, model).find(({ value }) => value === mode)?.allowedInputs
  const room = (inputs?.audio ?? 0) - references.filter((reference) => reference.kind === 'audio').length
  const isMute = model?.audioVisual === false && references.some((reference) => reference.kind === 'video')
  if (kind !== 'video' || room <= 0 || isMute) return []
  const samples = assets.filter((asset) => asset.kind === 'audio' && asset.category === 'character')
  const voices = presentReferences({ prompt, references }, assets).flatMap(({ url, label }) => {
    const asset = assets.find(({ referenceUrl }) => referenceUrl === url)
    const shown = asset?.characterAppearances ?? []
    const looks = shown.filter(({ role }) => role !== 'avatar')
    for (const look of looks.length > 0 ? looks : shown) {
      const { characterId, characterName: name } = look
      const audioUrl = samples.find((sample) => speaksWith(sample, look))?.referenceUrl
      // A prompt may speak of somebody by a former name, as the label does.
      const characterName = (asset?.label.split(' · ')[1] === name && label.split(' · ')[1]) || name
      if (audioUrl) return [{ characterId, characterName, imageUrl: url, audioUrl }]
    }
    return []
  })
  return uniqueBy(voices, ({ audioUrl }) => audioUrl).slice(0, room)
}

/** All media that go along with a card's order: those that it names, and the voices of its people. */
export function mediaOf(card: CanvasCard, choices: CardChoices, assets: readonly CanvasAssetReference[]) {
  const sent = asSent(card, choices, assets)
  const voices = voicesOf(sent, choices, assets).map(
    ({ characterName, audioUrl: url }): CardReference => ({ kind: 'audio', url, label: `角色声音 · ${characterName}` }),
  )
  return [...sent.references, ...voices]
}
