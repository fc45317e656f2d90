// The cast of an adaptation, put together from what a model says of it and from the retained plot cards.
import { withoutNote } from '../characters/found-names'
import { recordList, uniqueBy } from '../values'
import { freeId, knownCharacters, recognizeCharacters } from './character-identity'
import { relationshipsOf, relationshipsOnCards } from './character-relations'
import { characterFinder, characterKey, normalizeCharacter, withGapsFilled } from './characters'
import { distinctEvidenceRefs } from './draft-values'
import { type CharacterPart, suggestMerge } from './merge-suggestions'
import { isMainlineProtagonistCard, isRetainedPlotCard } from './run'
import { adaptationCardFunctionLabel } from './run-labels'
import type {
  AdaptationCardFunction,
  AdaptationCharacter,
  AdaptationPlotCard,
  AdaptationRelationship,
  AdaptationRun,
} from './run-types'

const MAX_KEY_CARDS = 6
const TURNING_FUNCTIONS: readonly AdaptationCardFunction[] = ['trigger', 'reversal', 'reveal', 'payoff']
const OWN_SUMMARY = /^参与 \d+ 张剧情卡/

interface CharacterAssets {
  characters: AdaptationCharacter[]
  relationships: AdaptationRelationship[]
}

/** Those whom the cards name and the answer does not: the record they had before, or a new one. */
function withParticipants(
  answered: AdaptationCharacter[],
  known: AdaptationCharacter[],
  cards: readonly AdaptationPlotCard[],
): AdaptationCharacter[] {
  const find = characterFinder(answered)
  const findKnown = characterFinder(known)
  const taken = new Set([...known, ...answered].map(({ id }) => id))
  const names = cards
    .flatMap(({ participatingCharacterIds }) => participatingCharacterIds)
    .filter((name) => characterKey(name) && !find(name))
  const others = uniqueBy(names.map(withoutNote), (name) => findKnown(name) ?? characterKey(name)).map((name, at) => {
    const place = answered.length + at
    return findKnown(name) ?? normalizeCharacter({ id: freeId('character-local', place + 1, taken), name }, place)
  })
  return [...answered, ...others]
}

function withLeadFirst(cast: AdaptationCharacter[], { leadSelection }: AdaptationRun): AdaptationCharacter[] {
  const lead = characterFinder(cast)(leadSelection?.name ?? '')
  return lead ? [lead, ...cast.filter((character) => character !== lead)] : cast
}

function keyCards(cards: readonly AdaptationPlotCard[]): AdaptationPlotCard[] {
  const mainline = cards.filter(isMainlineProtagonistCard)
  const turning = mainline.filter((card) => TURNING_FUNCTIONS.includes(card.function))
  const byWeight = [...new Set([...turning, ...mainline, ...cards])]
  const chosen = new Set(byWeight.slice(0, MAX_KEY_CARDS))
  return cards.filter((card) => chosen.has(card))
}

/** What the cards say of the part that somebody plays. */
function participation({ character, cards }: CharacterPart): Partial<AdaptationCharacter> {
  const mainlineCardCount = cards.filter(isMainlineProtagonistCard).length
  const isOwnSummary = !character.participationSummary || OWN_SUMMARY.test(character.participationSummary)
  const counts = {
    totalCardCount: cards.length,
    mainlineCardCount,
    keyPlotCardIds: keyCards(cards).map(({ id }) => id),
    functionLabels: [...new Set(cards.map((card) => adaptationCardFunctionLabel(card.function)))],
  }
  if (cards.length === 0) return isOwnSummary ? { ...counts, participationSummary: '' } : counts
  const firstAppearanceChapter = Math.min(...cards.map(({ sourceChapterStart }) => sourceChapterStart))
  const lastAppearanceChapter = Math.max(...cards.map(({ sourceChapterEnd }) => sourceChapterEnd))
  const summary = `参与 ${cards.length} 张剧情卡，其中主线 ${mainlineCardCount} 张，见于第 ${firstAppearanceChapter}～${lastAppearanceChapter} 章。`
  return {
    ...counts,
    stageIds: [...new Set(cards.map(({ stageId }) => stageId))],
    firstAppearanceChapter,
    lastAppearanceChapter,
    evidenceRefs: distinctEvidenceRefs([...character.evidenceRefs, ...cards.flatMap(({ sourceRefs }) => sourceRefs)]),
    participationSummary: isOwnSummary ? summary : character.participationSummary,
  }
}

function partsOf(
  cast: readonly AdaptationCharacter[],
  cards: readonly AdaptationPlotCard[],
  leadName = '',
): CharacterPart[] {
  const find = characterFinder(cast)
  const lead = find(leadName)
  const parts = new Map(cast.map((character) => [character, [] as AdaptationPlotCard[]]))
  for (const card of cards)
    for (const character of new Set(card.participatingCharacterIds.map(find)))
      if (character) parts.get(character)?.push(card)
  return [...parts].map(([character, own]) => ({ character, cards: own, isLead: character === lead }))
}

/** Everyone's relationships, suggested merges and share of the retained cards. */
export function describeCast(
  cast: readonly AdaptationCharacter[],
  relationships: readonly AdaptationRelationship[],
  { plotCards, leadSelection }: AdaptationRun,
): AdaptationCharacter[] {
  const find = characterFinder(cast)
  const parts = partsOf(cast, plotCards.filter(isRetainedPlotCard), leadSelection?.name)
  const partById = new Map(parts.map((part) => [part.character.id, part]))
  return parts.map((part) => {
    const { character } = part
    const relationshipIds = relationships
      .filter(({ fromCharacterId, toCharacterId }) => [fromCharacterId, toCharacterId].includes(character.id))
      .map(({ id }) => id)
    const othersOf = (references: readonly string[]) =>
      [...new Set(references.flatMap((reference) => find(reference)?.id ?? []))].filter((id) => id !== character.id)
    const targets = othersOf([character.mergeTargetId, ...character.mergeCandidates])
    return {
      ...character,
      ...participation(part),
      relationshipIds,
      mergeCandidates: othersOf(character.mergeCandidates),
      mergeTargetId: othersOf([character.mergeTargetId])[0] ?? '',
      mergeSuggestions: targets
        .flatMap((id) => partById.get(id) ?? [])
        .map((target) => suggestMerge(part, target, relationshipIds)),
    }
  })
}

/**
 * `result` is the answer of a model, or the run's own lists: in its own output this changes nothing.
 * Without people in the answer, the cards alone give the cast.
 */
export function normalizeCharacterAssetsResult(
  result: { characters?: unknown; relationships?: unknown; participants?: unknown },
  run: AdaptationRun,
): CharacterAssets {
  const cards = run.plotCards.filter(isRetainedPlotCard)
  const known = knownCharacters(run)
  const findRead = characterFinder(recordList(result.participants).map(normalizeCharacter))
  const answered = recordList(result.characters).map((value, at) => {
    const character = normalizeCharacter(value, at)
    // An analysis seldom tells how anybody looks.
    const looks = findRead(character.name)?.background
    return character.background && looks ? { ...character, background: `${character.background}；${looks}` } : character
  })
  const recognized = recognizeCharacters(answered, known)
  // An answer refers to its people by the ids that it gave them itself.
  const ids = new Map(answered.map(({ id }, at) => [id, recognized[at]?.id ?? id]))
  const knownId = (reference: string) => ids.get(reference) ?? reference

  const people = recognized.map((character) => ({
    ...character,
    mergeCandidates: character.mergeCandidates.map(knownId),
  }))
  const cast = withLeadFirst(withParticipants(people, known, cards), run).map((character) =>
    withGapsFilled(character, findRead(character.name)),
  )
  const find = characterFinder(cast)
  const given = relationshipsOf(result.relationships, run.relationships, (reference) => find(knownId(reference))?.id)
  const parts = partsOf(cast, cards, run.leadSelection?.name)
  const relationships = [...given, ...relationshipsOnCards(parts, given)]
  return { characters: describeCast(cast, relationships, run), relationships }
}
