// Who has to do with whom: what a model says of it, and what the plot cards show.
import { recordList, uniqueBy, withDistinctIds } from '../values'
import { freeId } from './character-identity'
import { normalizeRelationship } from './characters'
import { distinctEvidenceRefs } from './draft-values'
import type { CharacterPart } from './merge-suggestions'
import { isMainlineProtagonistCard } from './run'
import type { AdaptationPlotCard, AdaptationRelationship } from './run-types'

/** Two people beside the lead have something to do with each other when they meet on this many cards. */
const LEAST_SHARED_CARDS = 3
const MAX_EVIDENCE = 6
const MAX_TITLES = 3

const relationKey = ({ fromCharacterId, toCharacterId, type }: AdaptationRelationship) =>
  `${fromCharacterId}|${toCharacterId}|${type}`

/** Those between two people of the cast. The author's decisions on the last ones stay. */
export function relationshipsOf(
  answered: unknown,
  last: readonly AdaptationRelationship[],
  idOf: (reference: string) => string | undefined,
): AdaptationRelationship[] {
  const decided = new Map(last.map((relationship) => [relationKey(relationship), relationship]))
  const relationships = recordList(answered)
    .map(normalizeRelationship)
    .flatMap((relationship) => {
      const fromCharacterId = idOf(relationship.fromCharacterId)
      const toCharacterId = idOf(relationship.toCharacterId)
      if (!fromCharacterId || !toCharacterId || fromCharacterId === toCharacterId) return []
      return { ...relationship, fromCharacterId, toCharacterId }
    })
  return withDistinctIds(uniqueBy(relationships, relationKey)).map((relationship) => {
    const known = decided.get(relationKey(relationship))
    if (!known || relationship.userDecision !== 'pending') return relationship
    return { ...relationship, userDecision: known.userDecision, userNote: relationship.userNote || known.userNote }
  })
}

/** People who meet on the cards and of whose relationship nobody has said anything. */
export function relationshipsOnCards(
  parts: readonly CharacterPart[],
  given: readonly AdaptationRelationship[],
): AdaptationRelationship[] {
  const related = new Set(
    given.flatMap(({ fromCharacterId, toCharacterId }) => [
      `${fromCharacterId}|${toCharacterId}`,
      `${toCharacterId}|${fromCharacterId}`,
    ]),
  )
  const taken = new Set(given.map(({ id }) => id))
  const byPresence = parts.toSorted((a, b) => Number(b.isLead) - Number(a.isLead) || b.cards.length - a.cards.length)
  return byPresence.flatMap((from, at) => {
    const cards = new Set(from.cards.filter(isMainlineProtagonistCard))
    return byPresence.slice(at + 1).flatMap((to) => {
      const shared = to.cards.filter((card) => cards.has(card))
      const isKnown = related.has(`${from.character.id}|${to.character.id}`)
      if (isKnown || shared.length < (at === 0 ? 1 : LEAST_SHARED_CARDS)) return []
      return relationshipBetween(from, to, shared, freeId('relationship-local', given.length + 1, taken))
    })
  })
}

function relationshipBetween(
  { character: from }: CharacterPart,
  { character: to }: CharacterPart,
  cards: readonly AdaptationPlotCard[],
  id: string,
): AdaptationRelationship {
  const titles = cards.slice(0, MAX_TITLES).map(({ title }) => `“${title}”`)
  return normalizeRelationship(
    {
      id,
      fromCharacterId: from.id,
      toCharacterId: to.id,
      type: '同场',
      description: `两人在${titles.join('、')}中同场，具体关系待补充。`,
      stageIds: [...new Set(cards.map(({ stageId }) => stageId))],
      evidenceRefs: distinctEvidenceRefs(cards.flatMap(({ sourceRefs }) => sourceRefs)).slice(0, MAX_EVIDENCE),
    },
    0,
  )
}
