/** Of chapters in a task, and of candidates in an approval. */
export const MAX_CO_READING_ITEMS = 500
export const MAX_TARGET_ALIASES = 32
export const MAX_ALIAS_LENGTH = 120
