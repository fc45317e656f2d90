export const ENHANCE_TASK_KEY = 'character-enhance'

export const resolveCharacterAppearanceTaskKey = (characterId?: string) =>
  `character-appearance:${characterId || 'draft'}`

export const characterVoiceTaskKey = (characterId: string) => `character-voice:${characterId}`
