import { toSimplified } from '@shared/text/script'
import { asRecord, isOneOf, trimmedText } from '@shared/values'
import { mergeProfileGrounds, rankProfiles, readProfileGrounds } from './profile-grounds'
import { type CharacterAgeProfile, type CharacterLifeStage, LIFE_STAGES } from './types'

export const MAX_AGE_DESCRIPTION_LENGTH = 160

// The first match wins: 未成年少年 is a teen, not an adult.
const LIFE_STAGE_WORDS: readonly [RegExp, CharacterLifeStage][] = [
  [/幼儿|儿童|孩童|小孩/, 'child'],
  [/少年|中学生|未成年/, 'teen'],
  [/青年|年轻人|大学生/, 'young-adult'],
  [/中年/, 'middle-aged'],
  [/老年|老人|高龄/, 'elderly'],
  [/成年|成人/, 'adult'],
]

export function normalizeLifeStage(value: unknown): CharacterLifeStage {
  const text = trimmedText(value, 40)
  if (isOneOf(text, LIFE_STAGES)) return text
  return LIFE_STAGE_WORDS.find(([words]) => words.test(toSimplified(text)))?.[1] ?? 'unknown'
}

export function createEmptyCharacterAgeProfile(): CharacterAgeProfile {
  return { lifeStage: 'unknown', ageDescription: '', basis: 'unspecified', evidence: [], confidence: 0 }
}

export function normalizeCharacterAgeProfile(value: unknown): CharacterAgeProfile {
  const stored = asRecord(value)
  const lifeStage = normalizeLifeStage(stored.lifeStage)
  const ageDescription = trimmedText(stored.ageDescription, MAX_AGE_DESCRIPTION_LENGTH)
  if (lifeStage === 'unknown' && !ageDescription) return createEmptyCharacterAgeProfile()
  return { lifeStage, ageDescription, ...readProfileGrounds(stored) }
}

export function hasMeaningfulCharacterAgeProfile(value: unknown): boolean {
  return normalizeCharacterAgeProfile(value).basis !== 'unspecified'
}

/** The better grounded profile wins; the other only fills its gaps. */
export function mergeCharacterAgeProfiles(left: unknown, right: unknown): CharacterAgeProfile {
  const [preferred, other] = rankProfiles(normalizeCharacterAgeProfile(left), normalizeCharacterAgeProfile(right))
  return normalizeCharacterAgeProfile({
    lifeStage: preferred.lifeStage === 'unknown' ? other.lifeStage : preferred.lifeStage,
    ageDescription: preferred.ageDescription || other.ageDescription,
    ...mergeProfileGrounds(preferred, other),
  })
}
