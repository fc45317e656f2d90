/**
 * Names character tasks; voice tasks get one key per character.
 */
export const ENHANCE_TASK_KEY = 'character-enhance'

export const characterVoiceTaskKey = (characterId: string) => `character-voice:${characterId}`
