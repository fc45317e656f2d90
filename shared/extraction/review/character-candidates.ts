// Characters are found chunk by chunk. For the review, all findings of one person become one candidate.
import { normalizeAssetCandidateName as canonical } from '@shared/assets/candidate-name'
import { mergeCharacterAgeProfiles, normalizeCharacterAgeProfile } from '@shared/characters/age-profile'
import { tellingAliases } from '@shared/characters/aliases'
import { withOneForm } from '@shared/characters/asked-form'
import {
  inferCharacterAssetKind,
  normalizeCharacterAssetKind,
  resolveCharacterAssetKind,
} from '@shared/characters/asset-kind'
import { fullerCharacterDescription } from '@shared/characters/dossier'
import { aliasesOfCast } from '@shared/characters/former-names'
import {
  type AppearanceOwner,
  buildCharacterAliasIndex,
  buildCharacterAppearanceLookup,
} from '@shared/characters/name-index'
import { areSetApart } from '@shared/characters/set-apart'
import type { CharacterRecord } from '@shared/characters/types'
import { mergeCharacterVoiceProfiles, normalizeCharacterVoiceProfile } from '@shared/characters/voice-profile'
import { uniqueEvidence } from '@shared/scenes/lists'
import { DEFAULT_CHARACTER_DESCRIPTION, UNCONFIRMED_ROLE } from '@shared/stand-ins/texts'
import { toSimplified } from '@shared/text/script'
import { groupBy, trimmedList, uniqueBy, uniqueTrimmedList } from '@shared/values'
import type { ExtractedAppearance, ExtractedCharacter } from '../candidates'
import {
  compareByWeight,
  entityKey,
  higherImportance,
  type LongTextIdentity,
  type ReviewRow,
  shownConfidence,
  withKnownSelected,
  withoutSharedTargets,
} from './rows'

export const CANDIDATE_LIMITS = { aliases: 10, tags: 12, evidence: 40, appearanceEvidence: 10 }
const MIN_SELECTED_CONFIDENCE = 0.55

type FoundCharacter = ExtractedCharacter & LongTextIdentity
/** A job gives a look an identity of its own, and names its character as the parent. */
type FoundAppearance = ExtractedAppearance & LongTextIdentity & { longTextFamilyIdentityId?: string }

export interface CharacterReviewCandidate extends FoundCharacter, ReviewRow {
  /** The character that it is merged into; empty for a new one. */
  mergeTargetId: string
  initialMergeTargetId: string
  /** The author wants the description added to what his character has already. */
  isSupplement?: boolean
}

export interface AppearanceReviewCandidate extends FoundAppearance, ReviewRow {}

/** A name that the user types says anew whose look it is, whoever the job has found in it. */
export const reassignedTo = (characterName: string) => ({ characterName, longTextIdentityId: '' })
export const isReassigned = ({ longTextIdentityId }: AppearanceReviewCandidate) => longTextIdentityId === ''

export function uniqueNames(texts: readonly string[], limit: number): string[] {
  return uniqueBy(trimmedList(texts), canonical).slice(0, limit)
}

type Known = Pick<CharacterRecord, 'id' | 'name' | 'tags' | 'formerNames'>

/** The cards, by all names that the text may have for them. */
export function asAppearanceOwners(characters: readonly Known[]): AppearanceOwner[] {
  const called = aliasesOfCast(characters)
  return characters.map(({ id, name }, at) => ({ id, name, aliases: called[at] }))
}

/** A name that exactly one other lists as an alias is that one. In a ring of such names, the batch's first leads. */
function mergeKeyResolver(found: readonly FoundCharacter[]): (name: string) => string {
  const { primaryNames, aliasOwners } = buildCharacterAliasIndex(found)
  const findings = groupBy(found, ({ name }) => canonical(name))
  const listed = (name: string) => ({ name, chapters: new Set(findings.get(name)?.flatMap(titlesOf)) })
  function ownerOf(name: string): string {
    const [owner, rival] = aliasOwners.get(name) ?? []
    return owner && !rival && !areSetApart(listed(owner), listed(name)) ? owner : name
  }
  return function resolveCharacterMergeKey(name) {
    const path: string[] = []
    let key = canonical(name)
    for (; !path.includes(key); key = ownerOf(key)) path.push(key)
    const ring = path.slice(path.indexOf(key))
    return ring.length === 1 ? key : ([...primaryNames].find((primary) => ring.includes(primary)) ?? key)
  }
}

/** Somebody who is named once, in passing and without certainty, is left to the user. */
function shouldSelect({ importance, appearanceCount }: FoundCharacter, confidence: number): boolean {
  return importance !== 'minor' || appearanceCount > 1 || confidence >= MIN_SELECTED_CONFIDENCE
}

const titlesOf = ({ chapterTitles, evidence }: FoundCharacter) => [
  ...chapterTitles,
  ...evidence.map(({ chapterTitle }) => chapterTitle),
]

export const foundDescription = ({ description }: { description: string }) =>
  description.trim() === DEFAULT_CHARACTER_DESCRIPTION ? '' : description.trim()

function newCandidate(found: FoundCharacter, key: string, mergeTargetId: string): CharacterReviewCandidate {
  const counted = { ...found, importance: found.importance ?? 'minor', appearanceCount: found.appearanceCount || 1 }
  return {
    ...counted,
    key,
    name: found.name.trim(),
    foundName: found.name.trim(),
    assetKind: normalizeCharacterAssetKind(found.assetKind),
    aliases: uniqueNames(found.aliases, CANDIDATE_LIMITS.aliases),
    tags: uniqueNames(found.tags, CANDIDATE_LIMITS.tags),
    ageProfile: normalizeCharacterAgeProfile(found.ageProfile),
    voiceProfile: normalizeCharacterVoiceProfile(found.voiceProfile),
    evidence: uniqueEvidence(found.evidence, CANDIDATE_LIMITS.evidence),
    chapterTitles: uniqueTrimmedList(titlesOf(found)),
    confidence: shownConfidence(found.confidence),
    selected: shouldSelect(counted, found.confidence),
    selectedEdited: false,
    targetEdited: false,
    mergeTargetId,
    initialMergeTargetId: mergeTargetId,
  }
}

function withFinding(held: CharacterReviewCandidate, found: FoundCharacter): CharacterReviewCandidate {
  const aliases = uniqueNames([...held.aliases, ...found.aliases, found.name], CANDIDATE_LIMITS.aliases)
  const agreedKind = held.assetKind === 'crowd' && found.assetKind === 'crowd' ? 'crowd' : 'individual'
  const role = found.role === UNCONFIRMED_ROLE ? '' : found.role
  const merged = {
    ...held,
    aliases: aliases.filter((alias) => canonical(alias) !== canonical(held.name)),
    tags: uniqueNames(withOneForm([...held.tags, ...found.tags]), CANDIDATE_LIMITS.tags),
    evidence: uniqueEvidence([...held.evidence, ...found.evidence], CANDIDATE_LIMITS.evidence),
    chapterTitles: uniqueTrimmedList([...held.chapterTitles, ...titlesOf(found)]),
    ageProfile: mergeCharacterAgeProfiles(held.ageProfile, found.ageProfile),
    voiceProfile: mergeCharacterVoiceProfiles(held.voiceProfile, found.voiceProfile),
    appearanceCount: held.appearanceCount + (found.appearanceCount || 1),
    confidence: Math.max(held.confidence, found.confidence || 0),
    importance: higherImportance(held.importance, found.importance),
    description: fullerCharacterDescription(foundDescription(held), foundDescription(found)) || held.description,
    assetKind: resolveCharacterAssetKind(held.name, resolveCharacterAssetKind(found.name, agreedKind)),
    role: role && (held.role === UNCONFIRMED_ROLE || held.role.length < role.length) ? role : held.role,
  }
  return { ...merged, selected: shouldSelect(merged, merged.confidence) }
}

/** Who is still taken for new may be a card that the job has named, or be known by another name that the text has. */
function withTargetsByAlias(rows: readonly CharacterReviewCandidate[], idOfName: (name: string) => string) {
  const aimed = new Set(rows.map(({ mergeTargetId }) => mergeTargetId))
  const otherNames = ({ knownName, aliases }: CharacterReviewCandidate) =>
    knownName && idOfName(knownName) ? [knownName] : tellingAliases(aliases)
  const aims = rows.map((row) => {
    const [id = '', rival] = row.mergeTargetId ? [] : new Set(otherNames(row).map(idOfName).filter(Boolean))
    return rival || aimed.has(id) ? '' : id
  })
  const isShared = (id: string) => aims.indexOf(id) !== aims.lastIndexOf(id)
  return rows.map((row, at) => {
    const id = aims[at]
    return id && !isShared(id) ? { ...row, mergeTargetId: id, initialMergeTargetId: id } : row
  })
}

/** In one school only one is called so, whoever speaks. */
const RANK_IN_SCHOOL = /^[大二三四五六七八九十小]师[兄弟姐妹叔伯]$/

/** 大师兄 is likely the one card that has this name, but another school may have its own: the author decides. */
function withProposedBearers(
  rows: readonly CharacterReviewCandidate[],
  characters: readonly Known[],
): CharacterReviewCandidate[] {
  const bearerOf = buildCharacterAppearanceLookup(asAppearanceOwners(characters), [])
  const aimed = new Set(rows.map(({ mergeTargetId }) => mergeTargetId))
  return rows.map((row) => {
    const id =
      !row.mergeTargetId && RANK_IN_SCHOOL.test(canonical(row.name)) ? bearerOf({ characterName: row.name }) : ''
    return id && !aimed.has(id) ? { ...row, mergeTargetId: id, initialMergeTargetId: id, selected: false } : row
  })
}

export function mergeExtractedCharacters(
  found: readonly FoundCharacter[],
  characters: readonly Known[],
): CharacterReviewCandidate[] {
  const keyOf = mergeKeyResolver(found)
  const existingId = buildCharacterAppearanceLookup(
    asAppearanceOwners(characters).map((owner) => ({ ...owner, aliases: tellingAliases(owner.aliases) })),
    [],
  )
  const namesakeId = buildCharacterAppearanceLookup(
    characters.map(({ id, name }) => ({ id, name })),
    [],
  )
  const identified = found.filter(({ longTextIdentityId }) => longTextIdentityId)
  const foundByName = new Set(identified.map(({ name }) => namesakeId({ characterName: name })))

  /** A job that finds somebody under a name and under an alias has told the two apart. */
  function targetOfIdentified({ name: characterName }: FoundCharacter): string {
    const aliasedId = existingId({ characterName })
    return namesakeId({ characterName }) || (foundByName.has(aliasedId) ? '' : aliasedId)
  }

  const candidates = new Map<string, CharacterReviewCandidate>()
  for (const item of found) {
    const key = item.name.trim() && (entityKey(item.longTextIdentityId) || keyOf(item.name))
    if (!key) continue
    const held = candidates.get(key)
    // The first finding may go by a nickname, while the project knows the name that the key stands for.
    const targetId = item.longTextIdentityId
      ? targetOfIdentified(item)
      : existingId({ characterName: item.name }) || existingId({ characterName: key })
    candidates.set(key, held ? withFinding(held, item) : newCandidate(item, key, targetId))
  }
  const known = withTargetsByAlias([...candidates.values()], (characterName) => namesakeId({ characterName }))
  const aimed = withoutSharedTargets(known, { mergeTargetId: '', initialMergeTargetId: '' })
  return withProposedBearers(withKnownSelected(aimed), characters).sort(
    (a, b) => compareByWeight(a, b) || b.appearanceCount - a.appearanceCount,
  )
}

/** A draft of an earlier version may lack the kind and the profiles, and have a traditional name for its key. */
export function restoreCharacterCandidate(stored: CharacterReviewCandidate): CharacterReviewCandidate {
  return {
    ...stored,
    key: toSimplified(stored.key),
    assetKind: inferCharacterAssetKind(stored),
    ageProfile: normalizeCharacterAgeProfile(stored.ageProfile),
    voiceProfile: normalizeCharacterVoiceProfile(stored.voiceProfile),
  }
}

const longer = (held = '', found = '') => (found.trim().length > held.length ? found.trim() : held)

export function mergeExtractedAppearances(found: readonly FoundAppearance[]): AppearanceReviewCandidate[] {
  const candidates = new Map<string, AppearanceReviewCandidate>()
  for (const look of found) {
    const ownerId = look.longTextFamilyIdentityId
    const item = ownerId ? { ...look, longTextIdentityId: ownerId } : look
    const [characterName, name] = [item.characterName.trim(), item.name.trim()]
    if (!characterName || !name) continue
    const key = `${entityKey(item.longTextIdentityId) || canonical(characterName)}:${item.kind}:${canonical(name)}`
    const held = candidates.get(key)
    const selected = item.confidence >= MIN_SELECTED_CONFIDENCE
    candidates.set(key, {
      ...(held ?? { ...item, key, characterName, name, selected, selectedEdited: false }),
      stableTraits: longer(held?.stableTraits, item.stableTraits),
      deltaDescription: longer(held?.deltaDescription, item.deltaDescription),
      generationPrompt: longer(held?.generationPrompt, item.generationPrompt),
      evidence: uniqueEvidence([...(held?.evidence ?? []), ...item.evidence], CANDIDATE_LIMITS.appearanceEvidence),
      confidence: held ? Math.max(held.confidence, item.confidence || 0) : shownConfidence(item.confidence),
    })
  }
  const { compare } = new Intl.Collator('zh-CN')
  return [...candidates.values()].sort(
    (a, b) => compare(canonical(a.characterName), canonical(b.characterName)) || b.confidence - a.confidence,
  )
}
