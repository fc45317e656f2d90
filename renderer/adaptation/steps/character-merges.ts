// Carrying out the merges that the author has decided on, and taking those who are left out from the plot cards.
import { characterFinder } from '@shared/adaptation/characters'
import type {
  AdaptationCharacter,
  AdaptationCharacterMerge,
  AdaptationPlotCard,
  AdaptationRelationship,
  AdaptationRun,
} from '@shared/adaptation/run-types'
import { nowIso, uniqueBy } from '@shared/values'

type Find = (reference: string) => AdaptationCharacter | undefined
/** Who is merged into whom, by id. */
type Merges = Map<string, string>

function finalTarget(id: string, merges: Merges): string {
  let target = id
  for (let next = merges.get(target); next !== undefined; next = merges.get(target)) target = next
  return target
}

/** Whom somebody is to be merged into. Whoever is left out himself takes over nobody's part. */
export const mergeTargetOf = ({ id, mergeTargetId, mergeCandidates }: AdaptationCharacter, find: Find) =>
  [mergeTargetId, ...mergeCandidates]
    .map(find)
    .find((other) => other && other.id !== id && other.userDecision !== 'omit')

/** A merge that would lead back to its own source is not made, or all people of the circle would be gone. */
function mergesOf(characters: readonly AdaptationCharacter[], find: Find): Merges {
  const merges: Merges = new Map()
  for (const character of characters) {
    const { id, userDecision } = character
    const target = userDecision === 'merge' ? mergeTargetOf(character, find) : undefined
    if (target && finalTarget(target.id, merges) !== id) merges.set(id, target.id)
  }
  return merges
}

const joined = (...texts: string[]) => [...new Set(texts.filter((text) => text.trim()))].join('；')
const united = (...lists: string[][]) => [...new Set(lists.flat())]

function absorb(target: AdaptationCharacter, source: AdaptationCharacter): AdaptationCharacter {
  return {
    ...target,
    aliases: united(target.aliases, [source.name, ...source.aliases]).filter((alias) => alias !== target.name),
    evidenceRefs: [...target.evidenceRefs, ...source.evidenceRefs],
    stageIds: united(target.stageIds, source.stageIds),
    relationshipIds: united(target.relationshipIds, source.relationshipIds),
    // Of two pasts in one, each tells another age and another home.
    background: target.background || source.background,
    goal: target.goal || source.goal,
    personality: target.personality || source.personality,
    userNote: joined(target.userNote, source.userNote),
    // Whoever carries another's part is not merged away for want of a target.
    userDecision: target.userDecision === 'merge' ? 'keep' : target.userDecision,
    mergeTargetId: '',
  }
}

function episodesOf(cards: readonly AdaptationPlotCard[], count: number): number[] {
  const numbers = cards.flatMap(({ targetEpisodeStart, targetEpisodeEnd }) => {
    const [first, last] = [Math.max(1, targetEpisodeStart), Math.min(count, targetEpisodeEnd)]
    return Array.from({ length: Math.max(0, last - first + 1) }, (_, at) => first + at)
  })
  return [...new Set(numbers)]
}

/** Earlier merges stay on record: the studio that writes the scripts has to know these people. */
function ledgerOf(run: AdaptationRun, merges: Merges, find: Find): AdaptationCharacterMerge[] {
  const appliedAt = nowIso()
  const targetOf = (id: string) => {
    const targetCharacterId = finalTarget(id, merges)
    return { targetCharacterId, targetCharacterName: find(targetCharacterId)?.name ?? targetCharacterId }
  }
  const listed = new Set(run.characters.map(({ id }) => id))
  const earlier = run.characterMergeLedger
    .filter(({ sourceCharacterId }) => !listed.has(sourceCharacterId))
    .map((merge) => (merges.has(merge.targetCharacterId) ? { ...merge, ...targetOf(merge.targetCharacterId) } : merge))
  const added = run.characters
    .filter(({ id }) => merges.has(id))
    .map((source) => {
      const cards = run.plotCards.filter((card) => card.participatingCharacterIds.some((each) => find(each) === source))
      const { dramaticFunction, protagonistImpact, participationSummary } = source
      return {
        sourceCharacterId: source.id,
        sourceCharacterName: source.name,
        ...targetOf(source.id),
        transferredFunctions: [dramaticFunction, protagonistImpact, participationSummary].filter((text) => text.trim()),
        affectedCardIds: cards.map(({ id }) => id),
        affectedEpisodeNumbers: episodesOf(cards, run.targetEpisodeCount),
        appliedAt,
      }
    })
  return [...earlier, ...added]
}

function mergedRelationships(relationships: readonly AdaptationRelationship[], merges: Merges) {
  const moved = relationships
    .map(
      (relationship): AdaptationRelationship => ({
        ...relationship,
        fromCharacterId: finalTarget(relationship.fromCharacterId, merges),
        toCharacterId: finalTarget(relationship.toCharacterId, merges),
        status: 'stale',
      }),
    )
    .filter(({ fromCharacterId, toCharacterId }) => fromCharacterId !== toCharacterId)
  return uniqueBy(moved, ({ fromCharacterId, toCharacterId, type }) => `${fromCharacterId}|${toCharacterId}|${type}`)
}

/** Somebody who was to be merged and has nobody to be merged into stays, or would be in no cast at all. */
const keptWithoutTarget = (character: AdaptationCharacter, merges: Merges): AdaptationCharacter =>
  character.userDecision === 'merge' && !merges.has(character.id) ? { ...character, userDecision: 'keep' } : character

function mergedCast(characters: readonly AdaptationCharacter[], merges: Merges): AdaptationCharacter[] {
  const cast = new Map(characters.map((character) => [character.id, keptWithoutTarget(character, merges)]))
  for (const source of characters) {
    if (!merges.has(source.id)) continue
    const target = cast.get(finalTarget(source.id, merges))
    if (target) cast.set(target.id, absorb(target, source))
    cast.delete(source.id)
  }
  return [...cast.values()]
}

export function mergeCharacters(run: AdaptationRun): AdaptationRun {
  const find = characterFinder(run.characters)
  const merges = mergesOf(run.characters, find)

  const plotCards = run.plotCards.map((card): AdaptationPlotCard => {
    const people = card.participatingCharacterIds.map((reference) => ({ reference, person: find(reference) }))
    const isMerged = people.some(({ person }) => person && merges.has(person.id))
    const isReduced = people.some(({ person }) => person?.userDecision === 'omit')
    if (!isMerged && !isReduced) return card
    const participatingCharacterIds = people
      .filter(({ person }) => person?.userDecision !== 'omit')
      .map(({ reference, person }) => (person ? finalTarget(person.id, merges) : reference))
    return {
      ...card,
      participatingCharacterIds: [...new Set(participatingCharacterIds)],
      status: isMerged ? 'stale' : card.status,
    }
  })
  return {
    ...run,
    plotCards,
    characters: mergedCast(run.characters, merges),
    relationships: merges.size > 0 ? mergedRelationships(run.relationships, merges) : run.relationships,
    characterMergeLedger: ledgerOf(run, merges, find),
  }
}
