import type { CharacterRecord } from '@shared/characters/types'
import { pickFields } from '@shared/values'

/** The characters as a task is told of them. Without the voice, its prompt would say that the author has given none. */
export const castFor = (characters: readonly CharacterRecord[]) =>
  pickFields(characters, 'id', 'name', 'role', 'description', 'tags', 'defaultVoiceProfile')
