import { characterAgeProfileLabel } from '@shared/characters/labels'
import type { CharacterRecord } from '@shared/characters/types'
import { pickFields } from '@shared/values'

/** The characters as every task is told of them. Without the voice, its prompt would say that the author has given none. */
export const castFor = (characters: readonly CharacterRecord[]) =>
  pickFields(
    characters,
    'id',
    'name',
    'role',
    'description',
    'tags',
    'ageProfile',
    'appearanceDescription',
    'defaultVoiceProfile',
  )

/** For a prompt that holds the records as they are, of a whole book. */
export const castBriefFor = (characters: readonly CharacterRecord[]) =>
  characters.map((character) => {
    const { name, role, description } = character
    return { name, role, description, age: characterAgeProfileLabel(character) || undefined }
  })
