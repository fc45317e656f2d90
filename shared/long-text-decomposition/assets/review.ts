// Cards and registry as candidates for the review: one record for each entity, and one identity for each record.
import { type AssetExtractionPayload, emptyExtractionPayload } from '../../extraction/candidates'
import { groupBy } from '../../values'
import { distinct } from '../lists'
import type { ReadingCard } from '../reading/card'
import { legacyEvidence } from '../reading/quotes'
import { isKindWide } from '../registry/build'
import { mentionsOf, ownersByMention, sightingOf } from '../registry/lookup'
import { type EntityRegistry, type MentionKind, pairKey, type RegistryEntity } from '../registry/types'
import { stableId } from '../stable-id'
import {
  characterRecord,
  contextualDescription,
  joinTexts,
  propRecord,
  type SeenEntity,
  sceneFamilyRecord,
  sceneRecord,
} from './records'
import type { CandidateIdentity, PayloadGroup, UnresolvedCluster } from './types'

/**
 * Each identity's `path` points at a row of `payload` by group and position, so moving or removing
 * a payload row afterwards leaves the paths pointing at the wrong rows.
 */
export interface AssetExtractionReview {
  payload: AssetExtractionPayload
  candidateIdentities: CandidateIdentity[]
  unresolvedClusters: UnresolvedCluster[]
}

/** A kind-wide cluster is never one: nearly every book has one, and the import would hold back everything. */
export function unresolvedClustersOf(registry: EntityRegistry): UnresolvedCluster[] {
  // A mention that no entity in `registry.entities` owns gets the id ''. That happens when a
  // caller passes a reduced list of entities, and `filter(Boolean)` below drops those blanks.
  const owners = ownersByMention(registry.entities)
  const ownerId = (mentionId: string) => owners.get(mentionId)?.id ?? ''
  // Decisions are made between mentions but compared here between their owners, so one 'different'
  // verdict on a pair of mentions separates the two entities as a whole.
  const toldApart = new Set(
    registry.decisions
      .filter(({ relation }) => relation === 'different')
      .map(({ fromMentionId, toMentionId }) => pairKey(ownerId(fromMentionId), ownerId(toMentionId))),
  )
  // A cluster stays while at least one pair in it is undecided: with A, B and C, of which just A
  // and B are told apart, A and C still keep it. One left with fewer than two distinct entities
  // has no pair and drops out.
  return registry.ambiguityClusters
    .filter((cluster) => !isKindWide(cluster))
    .map(({ mentionIds, ...cluster }) => ({ ...cluster, entityIds: distinct(mentionIds.map(ownerId)).filter(Boolean) }))
    .filter(({ entityIds }) => entityIds.some((a) => entityIds.some((b) => a !== b && !toldApart.has(pairKey(a, b)))))
}

/** The entities of the families in which scenes were seen, by the entity of the scene. */
function familiesOfScenes(cards: readonly ReadingCard[], registry: EntityRegistry): Map<string, RegistryEntity> {
  const owners = ownersByMention(registry.entities)
  // Local ids are looked up together with their card, so the same local id in two cards does not
  // mix up their entities.
  const byPlace = new Map(registry.mentions.map((it) => [`${it.cardId}:${it.localId}`, owners.get(it.id)]))
  const families = new Map<string, RegistryEntity>()
  for (const card of cards) {
    for (const { id, familyId } of card.scenes) {
      const [scene, family] = [id, familyId].map((localId) => byPlace.get(`${card.chunkId}:${localId}`))
      // The first card that gives a scene a family decides; later cards that name another one
      // change nothing. A scene or family whose mention has no owner is passed over.
      if (scene && family && !families.has(scene.id)) families.set(scene.id, family)
    }
  }
  return families
}

function appearancesOf({ entity, sightings, cards }: SeenEntity<'character'>) {
  // A look with neither label nor description would make an empty record, so it is dropped before
  // grouping.
  const looks = sightings.flatMap(({ item }) => item.appearances).filter((look) => look.label || look.description)
  // Looks of one kind and label become one record however many sightings have them. The same key
  // goes into the record's stable id, so that id does not depend on the order of the looks.
  return [...groupBy(looks, ({ kind, label }) => `${kind}:${label}`)].map(([key, same]) => {
    const { kind, label } = same[0]!
    const evidenceIds = distinct(same.flatMap((look) => look.evidenceIds))
    const description = joinTexts(same.map(contextualDescription))
    const record = {
      characterName: entity.name,
      name: label || (kind === 'base' ? '基础形象' : '其他形象'),
      kind,
      stableTraits: kind === 'base' ? description : '',
      deltaDescription: kind === 'base' ? '' : description,
      generationPrompt: '',
      evidence: legacyEvidence(evidenceIds, cards),
      confidence: 0.5,
    }
    // An appearance is no entity of the registry, so it gets an id derived from its character and
    // key, and the character is passed to `add` as the parent.
    return { record, source: { id: stableId('appearance', entity.id, key), evidenceIds } }
  })
}

export function toAssetExtractionReview(
  cards: readonly ReadingCard[],
  registry: EntityRegistry,
): AssetExtractionReview {
  const payload = emptyExtractionPayload()
  const candidateIdentities: CandidateIdentity[] = []
  function add<Group extends PayloadGroup>(
    group: Group,
    record: AssetExtractionPayload[Group][number],
    { id: entityId, evidenceIds }: Pick<RegistryEntity, 'id' | 'evidenceIds'>,
    parent?: RegistryEntity,
  ): void {
    const rows: unknown[] = payload[group]
    // `push` returns the new length, so one less is the row's index: the first scene gets
    // "scenes.0". Adding the row and naming its path in one step keeps the two in agreement.
    const path = `${group}.${rows.push(record) - 1}`
    candidateIdentities.push({ path, entityId, evidenceIds, ...(parent && { parentEntityId: parent.id }) })
  }
  function seenOfKind<Kind extends MentionKind>(kind: Kind): SeenEntity<Kind>[] {
    return registry.entities
      .filter((entity) => entity.kind === kind)
      .map((entity) => {
        const sightings = mentionsOf(entity, registry.mentions).map((mention) => sightingOf(mention, kind, cards))
        // Puts sightings in reading order, by chapter and then by position, since mentions need
        // not come that way. The array is fresh from `map`, so sorting it in place leaves the
        // registry alone.
        sightings.sort((a, b) => a.card.chapterOrder - b.card.chapterOrder || a.card.start - b.card.start)
        return { entity, sightings, cards }
      })
  }

  for (const seen of seenOfKind('character')) {
    add('characters', characterRecord(seen), seen.entity)
    for (const { record, source } of appearancesOf(seen)) add('appearances', record, source, seen.entity)
  }
  for (const seen of seenOfKind('scene-family')) add('sceneFamilies', sceneFamilyRecord(seen), seen.entity)
  const families = familiesOfScenes(cards, registry)
  for (const seen of seenOfKind('scene')) {
    // A scene without a known family is still added, with no family name and no `parentEntityId`.
    const family = families.get(seen.entity.id)
    add('scenes', sceneRecord(seen, family?.name), seen.entity, family)
  }
  for (const seen of seenOfKind('prop')) add('props', propRecord(seen), seen.entity)
  return { payload, candidateIdentities, unresolvedClusters: unresolvedClustersOf(registry) }
}
