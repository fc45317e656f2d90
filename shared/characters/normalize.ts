import { normalizeAssetImageValues } from '@shared/images/references'
import {
  asRecord,
  asText,
  isOneOf,
  recordList,
  storedId,
  trimmedList,
  trimmedText,
  withDistinctIds,
} from '@shared/values'
import { normalizeCharacterAgeProfile } from './age-profile'
import { normalizeCharacterAppearanceState } from './appearance'
import { normalizeCharacterAssetKind } from './asset-kind'
import { normalizeCharacterAssetCompliance } from './compliance'
import { normalizeCharacterProfileEvidence } from './profile-grounds'
import { normalizeCharacterTags } from './tags'
import {
  CHARACTER_IMPORTANCES,
  type CharacterContinuityCostume,
  type CharacterIdentityAnchors,
  type CharacterRecord,
} from './types'
import { normalizeCharacterVoiceProfile } from './voice-profile'
import { normalizeCharacterVoiceHistory, normalizeCharacterVoiceReference } from './voice-reference'

interface CharacterOptions {
  /** With it, voice samples outside the character's own folder in this project are dropped. */
  projectId?: string
}

function requestedOrder(sortOrder: unknown, position: number): number {
  return typeof sortOrder === 'number' && Number.isSafeInteger(sortOrder) ? sortOrder : position
}

function readIdentityAnchors(value: unknown): CharacterIdentityAnchors {
  const stored = asRecord(value)
  return {
    ...stored,
    face: asText(stored.face),
    hair: asText(stored.hair),
    body: asText(stored.body),
    temperament: asText(stored.temperament),
  }
}

function readContinuityCostume(value: unknown): CharacterContinuityCostume {
  const stored = asRecord(value)
  return {
    ...stored,
    clothing: asText(stored.clothing),
    shoes: asText(stored.shoes),
    accessories: asText(stored.accessories),
  }
}

/** Also completes a new character from the few fields that its creator knows. Unknown fields pass through. */
export function normalizeCharacter(value: unknown, { projectId }: CharacterOptions = {}): CharacterRecord {
  const stored = asRecord(value)
  const id = storedId(stored.id, 'character')
  const voiceOwner = { projectId, characterId: id }
  const { baseAppearanceId, appearanceVariants } = normalizeCharacterAppearanceState(stored)
  const character: CharacterRecord = {
    ...stored,
    id,
    name: asText(stored.name),
    role: asText(stored.role),
    description: asText(stored.description),
    avatar: asText(stored.avatar),
    tags: normalizeCharacterTags(stored.tags),
    assetKind: normalizeCharacterAssetKind(stored.assetKind),
    assetCode: asText(stored.assetCode),
    englishName: asText(stored.englishName),
    assetEligible: stored.assetEligible !== false,
    identityAnchors: readIdentityAnchors(stored.identityAnchors),
    continuityCostume: readContinuityCostume(stored.continuityCostume),
    firstSeenScene: asText(stored.firstSeenScene),
    firstSeenTitle: asText(stored.firstSeenTitle),
    sourceEvidence: normalizeCharacterProfileEvidence(stored.sourceEvidence, 40),
    chapterTitles: trimmedList(stored.chapterTitles),
    currentAppearanceCode: asText(stored.currentAppearanceCode),
    sortOrder: requestedOrder(stored.sortOrder, 0),
    appearanceDescription: trimmedText(stored.appearanceDescription),
    characterImages: normalizeAssetImageValues(stored.characterImages),
    assetCompliance: normalizeCharacterAssetCompliance(stored.assetCompliance),
    baseAppearanceId,
    appearanceVariants,
    ageProfile: normalizeCharacterAgeProfile(stored.ageProfile),
    defaultVoiceProfile: normalizeCharacterVoiceProfile(stored.defaultVoiceProfile),
    voiceReference: normalizeCharacterVoiceReference(stored.voiceReference, voiceOwner),
    voiceReferenceHistory: normalizeCharacterVoiceHistory(stored.voiceReferenceHistory, voiceOwner),
  }
  if (stored.formerNames !== undefined) character.formerNames = trimmedList(stored.formerNames)
  if ('importance' in stored && !isOneOf(stored.importance, CHARACTER_IMPORTANCES)) delete character.importance
  return character
}

/** Sorts by the stored order and raises only the orders that collide, so that adding a character renumbers few others. */
export function normalizeCharacterOrder<T extends { sortOrder?: unknown }>(
  characters?: readonly T[] | null,
): (T & { sortOrder: number })[] {
  const ordered = (characters ?? [])
    .map((character, position) => ({ ...character, sortOrder: requestedOrder(character.sortOrder, position) }))
    .sort((left, right) => left.sortOrder - right.sortOrder)
  let previous = Number.NEGATIVE_INFINITY
  for (const character of ordered) {
    character.sortOrder = Math.max(character.sortOrder, previous + 1)
    previous = character.sortOrder
  }
  return ordered
}

export function cloneCharacters(value: unknown, options: CharacterOptions = {}): CharacterRecord[] {
  const normalize = (character: unknown) => normalizeCharacter(character, options)
  const characters = normalizeCharacterOrder(recordList(value)).map(normalize)
  const distinct = withDistinctIds(characters)
  // Which voices a character owns depends on its id.
  return distinct === characters ? characters : distinct.map(normalize)
}
