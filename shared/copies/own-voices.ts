// A voice must lie in the folder of its own character. Cards that come as JSON name those of the cards that they once were.
import type { CharacterRecord, CharacterVoiceReference } from '@shared/characters/types'
import { slashedPath } from '@shared/images/references'
import { assetPathMove, isFolderName, type RenamedAssets } from './remap'

const VOICE = /^assets\/projects\/([^/]+)\/characters\/([^/]+)\/voices\//

const voicesOf = ({ voiceReference, voiceReferenceHistory }: CharacterRecord) =>
  voiceReference ? [voiceReference, ...voiceReferenceHistory] : voiceReferenceHistory

/** From whom each character of the project has voices that lie with another one there. */
export function findStrayVoices(characters: readonly CharacterRecord[], projectId: string): [string, string][] {
  const pairs = characters.flatMap((character) =>
    voicesOf(character).flatMap(({ audioPath }): [string, string][] => {
      const [, ownerId, characterId = ''] = VOICE.exec(slashedPath(audioPath)) ?? []
      const isStray = ownerId === projectId && characterId !== character.id
      return isStray && isFolderName(characterId) && isFolderName(character.id) ? [[characterId, character.id]] : []
    }),
  )
  return [...new Map(pairs.map((pair) => [pair.join('/'), pair])).values()]
}

/** Once the host has copied the files between these characters. */
export function withOwnVoices(
  character: CharacterRecord,
  projectId: string,
  pairs: readonly [string, string][],
  renamed: RenamedAssets = [],
): CharacterRecord {
  const idMap = new Map(pairs.filter(([, id]) => id === character.id))
  if (idMap.size === 0) return character
  const ofCharacter = renamed.filter(([, path]) => VOICE.exec(path)?.[2] === character.id)
  const move = assetPathMove(projectId, projectId, { idMap, renamed: ofCharacter })
  const moveVoice = (voice: CharacterVoiceReference) => ({ ...voice, audioPath: move(voice.audioPath) })
  return {
    ...character,
    voiceReference: character.voiceReference && moveVoice(character.voiceReference),
    voiceReferenceHistory: character.voiceReferenceHistory.map(moveVoice),
  }
}
