import { toSimplified } from '@shared/text/script'
import { parseUnitNumberToken, UNIT_NUMBER_TOKEN_PATTERN } from '@shared/text/unit-numbers'
import { asRecord, isOneOf, trimmedText } from '@shared/values'
import { mergeProfileGrounds, rankProfiles, readProfileGrounds } from './profile-grounds'
import {
  type CharacterAgeProfile,
  type CharacterAppearanceVariant,
  type CharacterLifeStage,
  LIFE_STAGES,
} from './types'

export const MAX_AGE_DESCRIPTION_LENGTH = 160

// The first match wins: 未成年少年 is a teen, not an adult.
const LIFE_STAGE_WORDS: readonly [RegExp, CharacterLifeStage][] = [
  [/幼[儿年时]|儿童|孩童|小孩|童年|小时候/, 'child'],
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
  return {
    lifeStage,
    ageDescription,
    ...readProfileGrounds(stored),
    ...(stored.isAuthors === true && { isAuthors: true as const }),
    ...(stored.hasGrownUp === true && { hasGrownUp: true as const }),
  }
}

export function hasMeaningfulCharacterAgeProfile(value: unknown): boolean {
  return normalizeCharacterAgeProfile(value).basis !== 'unspecified'
}

const YEARS = new RegExp(`(${UNIT_NUMBER_TOKEN_PATTERN})\\s*[多来來余餘]?[岁歲]`)
const yearsIn = ({ ageDescription }: CharacterAgeProfile) =>
  parseUnitNumberToken(YEARS.exec(ageDescription)?.[1] ?? '') ?? Number.NaN

/** Below 0 when `left` is the younger one, and 0 when nothing tells. */
function compareAges(left: CharacterAgeProfile, right: CharacterAgeProfile): number {
  const years = yearsIn(left) - yearsIn(right)
  if (!Number.isNaN(years)) return years
  const isTold = [left, right].every(({ lifeStage }) => lifeStage !== 'unknown')
  return isTold ? LIFE_STAGES.indexOf(left.lifeStage) - LIFE_STAGES.indexOf(right.lifeStage) : 0
}

/**
 * The age of somebody of whom a later chapter tells again. Nobody grows younger: 那年九岁 is a memory. A guess takes the
 * place of a stated age only when a child has grown up.
 */
export function laterCharacterAge(earlier: CharacterAgeProfile, later: CharacterAgeProfile): CharacterAgeProfile {
  if (later.basis === 'unspecified' || earlier.isAuthors) return earlier
  if (earlier.basis === 'unspecified') return later
  const hasAged = compareAges(later, earlier)
  const isGuess = later.basis === 'inferred' && earlier.basis === 'explicit'
  const wasChild = isOneOf(earlier.lifeStage, ['child', 'teen']) || yearsIn(earlier) < 18
  if (hasAged < 0 || (isGuess && !(hasAged > 0 && wasChild))) return earlier
  return earlier.hasGrownUp || (wasChild && hasAged > 0) ? { ...later, hasGrownUp: true } : later
}

const LAST_YEAR_OF_CHILDS_VOICE = 12
const AGE_ALONE = new RegExp(`^(?:[幼童]年|小时候|${YEARS.source})(?:时期?)?$`)

/**
 * Such as 八岁 or 童年. 三年后 and 老年 don't tell of another voice. A look that its author has added is a costume until he
 * says otherwise, and 儿童节礼服 is one.
 */
export function isChildsLook({ kind, name }: Pick<CharacterAppearanceVariant, 'kind' | 'name'>): boolean {
  if (kind !== 'age' && !(kind === 'costume' && AGE_ALONE.test(toSimplified(name.trim())))) return false
  const age = normalizeCharacterAgeProfile({ lifeStage: name, ageDescription: name })
  return Number.isNaN(yearsIn(age)) ? age.lifeStage === 'child' : yearsIn(age) <= LAST_YEAR_OF_CHILDS_VOICE
}

/** What is found of somebody, the earlier first. Of one age, the better grounded profile wins; the other fills its gaps. */
export function mergeCharacterAgeProfiles(left: unknown, right: unknown): CharacterAgeProfile {
  const [earlier, later] = [left, right].map(normalizeCharacterAgeProfile) as [CharacterAgeProfile, CharacterAgeProfile]
  if (compareAges(earlier, later) !== 0) return laterCharacterAge(earlier, later)
  const [preferred, other] = rankProfiles(earlier, later)
  return normalizeCharacterAgeProfile({
    lifeStage: preferred.lifeStage === 'unknown' ? other.lifeStage : preferred.lifeStage,
    ageDescription: preferred.ageDescription || other.ageDescription,
    ...mergeProfileGrounds(preferred, other),
    hasGrownUp: earlier.hasGrownUp ?? later.hasGrownUp,
  })
}
