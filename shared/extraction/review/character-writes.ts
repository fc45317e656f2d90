// What the chosen candidates of a review make of the cast. Writing the same review again changes nothing more.
import { normalizeAssetCandidateName as canonical } from '@shared/assets/candidate-name'
import { lookLabel, withoutRemoved } from '@shared/assets/removed-labels'
import { hasMeaningfulCharacterAgeProfile, laterCharacterAge } from '@shared/characters/age-profile'
import { ALIAS_TAG_PREFIX, aliasesInTags } from '@shared/characters/aliases'
import { buildLegacyBaseAppearance, normalizeCharacterAppearanceState } from '@shared/characters/appearance'
import { completedDossier, hasCompleteCharacterDossier, withoutDossierHeadings } from '@shared/characters/dossier'
import { type CharacterFields, newCharacter, prependCharacters, updatedCharacter } from '@shared/characters/editing'
import { isFormTag } from '@shared/characters/form'
import { buildCharacterAppearanceLookup } from '@shared/characters/name-index'
import { isReplacedBy } from '@shared/characters/read-tags'
import { IMPORTANCE_TAGS } from '@shared/characters/tags'
import type { CharacterAppearanceEvidence, CharacterAppearanceVariant, CharacterRecord } from '@shared/characters/types'
import { uniqueEvidence } from '@shared/scenes/lists'
import type { EvidenceSnippet } from '@shared/scenes/types'
import { UNCONFIRMED_ROLE, UNSET_ROLE } from '@shared/stand-ins/texts'
import { withoutWhitespace } from '@shared/text/plain-text'
import { groupBy, nowIso, uniqueBy, uniqueTrimmedList } from '@shared/values'
import {
  type AppearanceReviewCandidate,
  asAppearanceOwners,
  type CharacterReviewCandidate,
  foundDescription,
  isReassigned,
  uniqueNames,
} from './character-candidates'
import { type CharacterExtractionReview, extractionAssetId } from './draft'
import {
  firstSeenIn,
  foundNameOf,
  hasSupplement,
  isChosen,
  isPlaceholderDescription,
  vanishedTargetError,
  withFoundDescription,
} from './rows'

/** Of one that the author has already: each reading finds further ones. */
export const MAX_MERGED_TAGS = 8

/** A card gets one supplement. Whether it gets a second, or a dossier any, the author says. */
export function hasEnoughSaid({ description }: { description: string }, candidate: { description: string }): boolean {
  return hasSupplement(description) || [description, candidate.description].every(hasCompleteCharacterDossier)
}

export function mergeCharacterDescription(
  held: { description: string },
  candidate: { description: string; isSupplement?: boolean },
) {
  const found = foundDescription(candidate)
  const supplement = withoutDossierHeadings(found)
  if ([found, supplement].some((text) => held.description.includes(text))) return held.description
  if (isPlaceholderDescription(held.description)) return found
  const completed = completedDossier(held.description, found)
  if (completed.includes(found) || (hasEnoughSaid(held, candidate) && !candidate.isSupplement)) return completed
  return withFoundDescription(completed, supplement)
}

/**
 * Only traits found for a known character give way to the limit, unless the author has seen to them. Every name stays, or
 * the next extraction takes its bearer for somebody new.
 */
function buildMergedTags(
  card: Pick<CharacterRecord, 'name' | 'tags' | 'removedLabels'>,
  { tags, tagsEdited, importance, aliases, mergeTargetId, initialMergeTargetId }: CharacterReviewCandidate,
  replaced: readonly string[],
) {
  const { name, tags: held } = card
  const taken = new Set(held.map(({ label }) => canonical(label)))
  // Whoever merges two by hand wants both names on the card.
  const given = new Set(mergeTargetId === initialMergeTargetId ? [] : replaced.map((other) => ALIAS_TAG_PREFIX + other))
  const allowed = { removedLabels: card.removedLabels?.filter((label) => !given.has(label)) }
  const freshOf = (labels: readonly string[]) =>
    withoutRemoved(allowed, labels).filter((label) => !taken.has(canonical(label)))
  const room =
    tagsEdited || !mergeTargetId ? Infinity : Math.max(0, MAX_MERGED_TAGS - (held.length - aliasesInTags(held).length))
  const labels = held.map(({ label }) => label)
  const fresh = freshOf([...tags, IMPORTANCE_TAGS[importance]]).filter((label) => !isReplacedBy(label, labels))
  const found = [...fresh.filter(isFormTag), ...uniqueNames(fresh, room).filter((label) => !isFormTag(label))]
  const others = uniqueNames([...replaced, ...aliases], Infinity).filter(
    (other) => canonical(other) !== canonical(name),
  )
  const names = freshOf(others.map((other) => ALIAS_TAG_PREFIX + other))
  return [...held, ...[...found, ...names].map((label) => ({ label }))]
}

/**
 * What the text calls a character whom the author has renamed, or merged into another: by these names the next
 * extraction and the episodes find it. A name that somebody else bears too would lead astray.
 */
function replacedNames(
  row: CharacterReviewCandidate,
  target: CharacterRecord | undefined,
  candidates: readonly CharacterReviewCandidate[],
  cast: readonly CharacterRecord[],
): string[] {
  const namesOf = ({ foundName = '', name }: CharacterReviewCandidate) => [foundName, name]
  const own = canonical(target?.name ?? row.name)
  const replaced = uniqueNames(namesOf(row), 2).filter((name) => canonical(name) !== own)
  if (!replaced.length) return []
  const isAnother = (other: CharacterReviewCandidate) =>
    other !== row && !(row.mergeTargetId && other.mergeTargetId === row.mergeTargetId)
  const others = new Set([
    ...candidates.filter(isAnother).flatMap(namesOf).map(canonical),
    ...cast.filter((character) => character !== target).map(({ name }) => canonical(name)),
  ])
  return replaced.filter((name) => !others.has(canonical(name)))
}

/**
 * Leads from a candidate to the one with which it becomes one card: whoever gives it the name of another says that they are
 * one. Two that were found under one name are told apart.
 */
export function joinedCandidates(candidates: readonly CharacterReviewCandidate[]) {
  const isTyped = (row: CharacterReviewCandidate) => canonical(row.name) !== canonical(foundNameOf(row))
  const namesakes = [...groupBy(candidates.filter(isChosen), ({ name }) => canonical(name)).values()]
  return new Map(
    namesakes
      .filter((rows) => rows.some(isTyped))
      .flatMap((rows) => {
        const lead = rows.find((row) => !isTyped(row)) ?? rows[0]!
        return rows.filter((row) => row !== lead && !row.mergeTargetId).map((row) => [row, lead] as const)
      }),
  )
}

const foundRole = ({ role }: CharacterReviewCandidate) => (role === UNCONFIRMED_ROLE ? '' : role.trim())

function newFields(candidate: CharacterReviewCandidate, replaced: readonly string[]): CharacterFields {
  const { extractionAssetId: id, name, assetKind, description, importance, firstSeenTitle, chapterTitles } = candidate
  return {
    ...{ id, name, assetKind, description, importance, firstSeenTitle, chapterTitles },
    role: foundRole(candidate),
    tags: buildMergedTags({ name, tags: [] }, candidate, replaced),
    sourceEvidence: candidate.evidence,
    ageProfile: candidate.ageProfile,
    defaultVoiceProfile: candidate.voiceProfile,
  }
}

/** A line to speak that the author has chosen is kept, but describes no voice. */
function foundVoice({ defaultVoiceProfile }: CharacterRecord, { voiceProfile }: CharacterReviewCandidate) {
  return { ...voiceProfile, sampleText: defaultVoiceProfile.sampleText || voiceProfile.sampleText }
}

/** As the latest chapter tells it. Without a chapter nobody knows when that was, and what stands there stays. */
function currentAge(held: CharacterRecord, { ageProfile }: CharacterReviewCandidate, titles: readonly string[]) {
  if (!hasMeaningfulCharacterAgeProfile(held.ageProfile)) return ageProfile
  const told = [held.ageProfile, ageProfile]
  if (told.some(({ evidence }) => evidence.length === 0)) return held.ageProfile
  const [heldAt = -1, foundAt = -1] = told.map(({ evidence }) =>
    Math.max(-1, ...evidence.map(({ chapterTitle }) => titles.lastIndexOf(chapterTitle))),
  )
  // A chapter that has been renamed since is not found: what was read last counts as the later.
  return foundAt >= 0 && foundAt < heldAt
    ? laterCharacterAge(ageProfile, held.ageProfile)
    : laterCharacterAge(held.ageProfile, ageProfile)
}

/** Beside description, tags and age, a candidate only fills what the author left empty. */
function mergedFields(
  held: CharacterRecord,
  candidate: CharacterReviewCandidate,
  replaced: readonly string[],
  titles: readonly string[],
): CharacterFields {
  return {
    description: mergeCharacterDescription(held, candidate),
    tags: buildMergedTags(held, candidate, replaced),
    role: held.role && held.role !== UNSET_ROLE ? held.role : foundRole(candidate) || held.role,
    importance: held.importance ?? candidate.importance,
    firstSeenTitle: firstSeenIn(held, candidate, titles),
    chapterTitles: [...held.chapterTitles, ...candidate.chapterTitles],
    sourceEvidence: [...held.sourceEvidence, ...candidate.evidence],
    ageProfile: currentAge(held, candidate, titles),
    ...(!held.defaultVoiceProfile.description && { defaultVoiceProfile: foundVoice(held, candidate) }),
  }
}

type Reviewed = Pick<
  CharacterExtractionReview,
  'projectId' | 'runId' | 'candidates' | 'appearances' | 'processedChapters'
> & { requestId?: number }

type Look = Omit<AppearanceReviewCandidate, 'evidence'> & { id: string; evidence: CharacterAppearanceEvidence[] }

/** The first variant becomes the base. So before any other look, the character's own description and pictures do. */
function variantsBefore(look: Look, character: CharacterRecord) {
  const { id: characterId, appearanceVariants, appearanceDescription, characterImages } = character
  if (appearanceVariants.length) return appearanceVariants
  if (look.kind === 'base' && !appearanceDescription && !characterImages.length) return []
  return [buildLegacyBaseAppearance({ characterId, appearanceDescription, characterImages })]
}

/** What stands in it stays: a found look of the same kind and name only fills its blanks. */
export function heldLookOf(
  variants: readonly CharacterAppearanceVariant[],
  { kind, name }: Pick<AppearanceReviewCandidate, 'kind' | 'name'>,
): CharacterAppearanceVariant | undefined {
  return variants.find((held) => held.kind === kind && canonical(held.name) === canonical(name))
}

function withLook(character: CharacterRecord, look: Look): CharacterRecord {
  const variants = variantsBefore(look, character)
  const held = variants.find(({ id }) => id === look.id) ?? heldLookOf(variants, look)
  const evidence = uniqueEvidence([...(held?.evidence ?? []), ...look.evidence], 100)
  const variant = {
    ...(held ?? { id: look.id, name: look.name, kind: look.kind, confidence: look.confidence, createdAt: nowIso() }),
    stableTraits: held?.stableTraits || look.stableTraits,
    deltaDescription: held?.deltaDescription || look.deltaDescription,
    generationPrompt: held?.generationPrompt || look.generationPrompt,
    evidence,
    sourceChapterIds: uniqueTrimmedList([...(held?.sourceChapterIds ?? []), ...evidence.map((one) => one.chapterId)]),
    updatedAt: nowIso(),
  }
  const state = normalizeCharacterAppearanceState({
    baseAppearanceId: character.baseAppearanceId,
    appearanceVariants: held ? variants.map((other) => (other === held ? variant : other)) : [...variants, variant],
  })
  const baseText = state.baseAppearanceId === variant.id ? variant.generationPrompt || variant.stableTraits : ''
  return { ...character, ...state, appearanceDescription: character.appearanceDescription || baseText }
}

export interface QuotedChapter {
  id: string
  title: string
  /** Needed where several chapters bear the title. */
  text?: string
}

/** Of several chapters with one title, the one that holds the passage. Without any, the source stays open. */
function chapterFinder({ processedChapters }: Reviewed, chapters: readonly QuotedChapter[]) {
  const processed = processedChapters.map(({ chapterId, chapterTitle }) => ({ id: chapterId, title: chapterTitle }))
  const known = uniqueBy<QuotedChapter>([...chapters, ...processed], ({ id, title }) => `${id}\0${title.trim()}`)
  const byTitle = groupBy(known, ({ title }) => title.trim())
  return ({ chapterTitle, snippet }: EvidenceSnippet): string => {
    const [only, ...others] = byTitle.get(chapterTitle) ?? []
    if (!only || !others.length) return only?.id ?? ''
    const passage = withoutWhitespace(snippet)
    return [only, ...others].find(({ text = '' }) => withoutWhitespace(text).includes(passage))?.id ?? ''
  }
}

function chosenLooks(draft: Reviewed, chapters: readonly QuotedChapter[]): Look[] {
  const chapterIdOf = chapterFinder(draft, chapters)
  return draft.appearances
    .filter(isChosen)
    .sort((a, b) => Number(b.kind === 'base') - Number(a.kind === 'base'))
    .map((look) => ({
      ...look,
      id: extractionAssetId(draft, 'appearance', look.key),
      evidence: look.evidence.map((one) => ({
        ...one,
        chapterId: chapterIdOf(one),
        sceneRef: '',
      })),
    }))
}

/**
 * Leads from a look to the id of its character, or to ''. `idOf` answers what a chosen candidate becomes. Who was not
 * chosen but is known keeps the looks that were.
 */
export function lookOwners(
  candidates: readonly CharacterReviewCandidate[],
  characters: readonly CharacterRecord[],
  idOf: (candidate: CharacterReviewCandidate) => string,
) {
  const identified = candidates.map(({ mergeTargetId: id, longTextIdentityId }) => ({
    id,
    name: '',
    longTextIdentityId,
  }))
  const amongExisting = buildCharacterAppearanceLookup([...asAppearanceOwners(characters), ...identified], [])
  // The key is the name as it was found, by which the looks still call a candidate that the user has renamed.
  const written = candidates.filter(isChosen).flatMap((candidate) => {
    const id = idOf(candidate)
    return [
      { ...candidate, id },
      { id, name: candidate.key },
    ]
  })
  // Who goes by the name of somebody else, as in a disguise, does not get that one's looks.
  const knownNames = characters.filter(({ name }) => amongExisting({ characterName: name }))
  const others = [...candidates.filter((row) => !isChosen(row)), ...knownNames].map(({ name }) => canonical(name))
  const amongWritten = buildCharacterAppearanceLookup(written, others)
  return (look: AppearanceReviewCandidate) => amongWritten(look) || amongExisting(look)
}

/** The author is asked about a look that he has taken from its character, or given another name. */
export function withRemovedLooksUnselected(
  looks: readonly AppearanceReviewCandidate[],
  candidates: readonly CharacterReviewCandidate[],
  characters: readonly CharacterRecord[],
): AppearanceReviewCandidate[] {
  const ownerOf = lookOwners(candidates, characters, ({ mergeTargetId, key }) => mergeTargetId || key)
  const cards = new Map(characters.map((character) => [character.id, character]))
  return looks.map((look) => {
    const owner = cards.get(ownerOf(look))
    if (!owner || heldLookOf(owner.appearanceVariants, look)) return look
    const wasDeleted = withoutRemoved(owner, [lookLabel(look.name)]).length === 0
    return wasDeleted ? { ...look, selected: false, wasDeleted } : look
  })
}

const strayLookError = ({ name, characterName }: Look) =>
  new Error(`“${name}”的所属角色“${characterName}”找不到或不止一个，请改正名称，或取消选择这个形象`)

/** Throws a sentence for the user when a chosen target is gone, or when nobody has the name that he gave a look. */
export function writeReviewedCharacters(
  draft: Reviewed,
  { characters, chapters }: { characters: readonly CharacterRecord[]; chapters: readonly QuotedChapter[] },
) {
  const cast = new Map(characters.map((character) => [character.id, character]))
  const chosen = draft.candidates.filter(isChosen)
  const titles = chapters.map(({ title }) => title.trim())
  const written = new Map<CharacterReviewCandidate, string>()
  const joined = joinedCandidates(chosen)
  for (const candidate of chosen.toSorted((a, b) => Number(joined.has(a)) - Number(joined.has(b)))) {
    const lead = joined.get(candidate)
    const held =
      cast.get(candidate.extractionAssetId ?? '') ?? cast.get((lead && written.get(lead)) || candidate.mergeTargetId)
    if (!held && candidate.mergeTargetId) throw vanishedTargetError(candidate.name)
    const known = [...cast.values()]
    const replaced = replacedNames(candidate, held, draft.candidates, known)
    const character = held
      ? updatedCharacter(held, mergedFields(held, candidate, replaced, titles))
      : newCharacter(newFields(candidate, replaced), known)
    cast.set(character.id, character)
    written.set(candidate, character.id)
  }

  const ownerOf = lookOwners(draft.candidates, characters, (candidate) => written.get(candidate) ?? '')
  const looks = chosenLooks(draft, chapters)
  let ownerless = 0
  for (const look of looks) {
    const owner = cast.get(ownerOf(look))
    if (owner) cast.set(owner.id, withLook(owner, look))
    else if (isReassigned(look)) throw strayLookError(look)
    else ownerless++
  }

  const all = [...cast.values()]
  return {
    characters: prependCharacters(all.slice(0, characters.length), all.slice(characters.length)),
    candidateCount: chosen.length,
    appearanceCount: looks.length - ownerless,
    ownerless,
  }
}
