import { asList, asRecord, isOneOf, type UnknownRecord, uniqueBy } from '@shared/values'
import { CHARACTER_TAG_TONES, type CharacterImportance, type CharacterTag } from './types'

/** What is read out of the text, as a tag that the pictures go by. */
export const IMPORTANCE_TAGS: Record<CharacterImportance, string> = {
  main: '正文主角',
  supporting: '正文重要角色',
  minor: '',
}

/** Old data holds tags whose text was spread into an object: `{ 0: '配', 1: '角' }`. */
function joinSpreadText(tag: UnknownRecord): string {
  const isSpread = Object.entries(tag).every(([key, part], index) => key === String(index) && typeof part === 'string')
  return isSpread ? Object.values(tag).join('') : ''
}

function readTag(entry: unknown): CharacterTag {
  if (typeof entry === 'string') return { label: entry.trim() }
  const tag = asRecord(entry)
  const label = (typeof tag.label === 'string' ? tag.label : joinSpreadText(tag)).trim()
  return isOneOf(tag.tone, CHARACTER_TAG_TONES) ? { label, tone: tag.tone } : { label }
}

export function normalizeCharacterTags(value: unknown): CharacterTag[] {
  const tags = asList(value)
    .map(readTag)
    .filter((tag) => tag.label)
  return uniqueBy(tags, (tag) => tag.label)
}

/** Tags as the classifying rules take them: a list of labels or tags, or one label. */
export type CharacterTagsInput = string | readonly (string | CharacterTag)[]

export function characterTagLabels(tags: CharacterTagsInput | undefined): string[] {
  return normalizeCharacterTags(typeof tags === 'string' ? [tags] : tags).map((tag) => tag.label)
}
