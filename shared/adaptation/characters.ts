// The people of an adaptation: one form for what models and older studios wrote, and how they are found again.
import { withoutNote } from '../characters/found-names'
import {
  asRecord,
  choice,
  clampedNumber,
  finiteNumber,
  idTextList,
  pickFields,
  recordList,
  scalarText,
  scalarTextList,
  textFields,
} from '../values'
import { completeEvidenceRefs } from './draft-values'
import type { AdaptationCharacter, AdaptationMergeSuggestion, AdaptationRelationship } from './run-types'

/** Once written for people who were known from plot cards alone. */
const PLACEHOLDER_IDENTITIES = ['由剧情卡脚本识别', '由剧情卡识别的角色']

/**
 * A negative number becomes 0 and not the fallback, which stands in only where finiteNumber yields
 * nothing. Fractions pass unrounded.
 */
const count = (value: unknown, fallback = 0) => Math.max(0, finiteNumber(value) ?? fallback)

/**
 * Whitespace and case don't part two people: "Lin Wan" and "linwan" share one key. Whatever is
 * stored under a key has to be looked up through this same function.
 */
export const characterKey = (name: string): string => name.replace(/\s/g, '').toLowerCase()

/**
 * Models name people, the author's decisions hold their ids: whoever compares the two asks here.
 * An id comes before a name, a name before an alias, and the first of two people before the second. What stands in
 * brackets behind a name counts only between two people who bear it.
 */
export function characterFinder<T extends Pick<AdaptationCharacter, 'id' | 'name' | 'aliases'>>(
  characters: readonly T[],
): (reference: string) => T | undefined {
  // A later entry overwrites an earlier one under the same key, so the passes below run from the
  // weakest claim to the strongest, with the ids last. Another order would change who is found.
  // The map is built once: people added to the list afterwards are not found.
  const people = new Map<string, T>()
  const add = (namesOf: (character: T) => readonly string[]) => {
    // Walked backwards, the first person is written last and so keeps a key that two of them claim
    // in the same pass.
    for (const character of characters.toReversed())
      for (const name of namesOf(character)) people.set(characterKey(name), character)
  }
  add(({ name }) => [withoutNote(name)])
  add(({ aliases }) => aliases)
  add(({ name }) => [name])
  add(({ id }) => [id])
  // A blank alias or an empty id leaves an entry under the empty key. Were it kept, an empty
  // reference would find that person.
  people.delete('')
  // The reference is tried as written before its note is dropped: with 甲（账房） and 甲（船夫） in the
  // list, each full name finds its own bearer, while a bare 甲 finds the first of the two.
  return (reference) => people.get(characterKey(reference)) ?? people.get(characterKey(withoutNote(reference)))
}

/**
 * A risk outside the three words counts as medium, and a confidence that can't be read as 0, so a
 * vague suggestion never looks certain.
 */
function normalizeMergeSuggestion(value: unknown): AdaptationMergeSuggestion {
  const suggestion = asRecord(value)
  return {
    ...textFields(suggestion, 'targetCharacterId', 'sharedFunction', 'reason', 'mergePlan'),
    risk: choice(suggestion.risk, ['low', 'medium', 'high'], 'medium'),
    confidence: clampedNumber(suggestion.confidence, 0, 1, 0),
    affectedCardIds: idTextList(suggestion.affectedCardIds),
    affectedRelationshipIds: idTextList(suggestion.affectedRelationshipIds),
    affectedStageIds: idTextList(suggestion.affectedStageIds),
  }
}

/**
 * Position counts from 0, so the first person without an id becomes character-1. Such an id hangs
 * on the place in the list: normalize before sorting or filtering, or it names somebody else. The
 * result is built anew, and a field not named here is lost.
 */
export function normalizeCharacter(value: unknown, position: number): AdaptationCharacter {
  const character = asRecord(value)
  // Read ahead of the record because a placeholder has to become an empty text: only then does
  // withGapsFilled see a gap that another source may fill.
  const identity = scalarText(character.identity)
  // Also the fallback for the last appearance: somebody first seen in chapter 12, with no last
  // chapter given, gets 12 for both.
  const firstAppearanceChapter = count(character.firstAppearanceChapter)
  return {
    id: scalarText(character.id) || `character-${position + 1}`,
    name: scalarText(character.name ?? character.title) || `角色 ${position + 1}`,
    aliases: scalarTextList(character.aliases),
    ...textFields(character, 'gender', 'age'),
    identity: PLACEHOLDER_IDENTITIES.includes(identity) ? '' : identity,
    socialStatus: scalarText(character.socialStatus ?? character.statusPosition),
    ...textFields(character, 'background', 'personality', 'goal', 'fearOrWeakness'),
    relationshipIds: scalarTextList(character.relationshipIds),
    stageIds: scalarTextList(character.stageIds),
    firstAppearanceChapter,
    lastAppearanceChapter: count(character.lastAppearanceChapter, firstAppearanceChapter),
    evidenceRefs: completeEvidenceRefs(character.evidenceRefs),
    mergeCandidates: scalarTextList(character.mergeCandidates),
    mergeReason: scalarText(character.mergeReason),
    mergeConfidence: clampedNumber(character.mergeConfidence, 0, 1, 0),
    ...textFields(character, 'mergePlan', 'mergeRisk', 'dramaticFunction', 'protagonistImpact', 'participationSummary'),
    totalCardCount: count(character.totalCardCount),
    mainlineCardCount: count(character.mainlineCardCount),
    keyPlotCardIds: scalarTextList(character.keyPlotCardIds),
    functionLabels: scalarTextList(character.functionLabels),
    mergeSuggestions: recordList(character.mergeSuggestions).map(normalizeMergeSuggestion),
    mergeTargetId: scalarText(character.mergeTargetId),
    userDecision: choice(character.userDecision, ['keep', 'merge', 'split', 'omit', 'pending'], 'pending'),
    userNote: scalarText(character.userNote),
  }
}

/** What is told of somebody, each in one text. */
export const PERSONAL_TEXTS = [
  ...(['gender', 'age', 'identity', 'socialStatus'] as const),
  ...(['background', 'personality', 'goal', 'fearOrWeakness'] as const),
]

/** What one source leaves out, another may tell. */
export function withGapsFilled(character: AdaptationCharacter, other?: AdaptationCharacter): AdaptationCharacter {
  // Only empty texts count as gaps, so what the character already tells is not replaced. Ids,
  // aliases and the author's decisions are not among these fields and stay the character's own.
  const gaps = PERSONAL_TEXTS.filter((field) => !character[field])
  return other ? { ...character, ...pickFields([other], ...gaps)[0] } : character
}

/**
 * Intensity runs from 0 to 100 with 50 as its default, unlike the confidences above, which run
 * from 0 to 1. An unknown decision or status falls back to pending and candidate, so nothing
 * counts as confirmed by mistake.
 */
export function normalizeRelationship(value: unknown, position: number): AdaptationRelationship {
  const relationship = asRecord(value)
  return {
    id: scalarText(relationship.id) || `relationship-${position + 1}`,
    ...textFields(relationship, 'fromCharacterId', 'toCharacterId', 'type', 'description'),
    intensity: clampedNumber(relationship.intensity, 0, 100, 50),
    stageIds: scalarTextList(relationship.stageIds),
    evidenceRefs: completeEvidenceRefs(relationship.evidenceRefs),
    userDecision: choice(relationship.userDecision, ['keep', 'omit', 'transform', 'pending'], 'pending'),
    userNote: scalarText(relationship.userNote),
    status: choice(relationship.status, ['candidate', 'confirmed', 'stale'], 'candidate'),
  }
}
