// The mentions of one topic, numbered a1, a2 and on. A number means the same in every batch of the topic.
import { cachedFor, groupByEach } from '@shared/values'
import type { AssetExtractionType } from '../../extraction/types'
import { groupBy, uniqueBy } from '../../values'
import { ContentValidationError } from '../content-errors'
import { distinct } from '../lists'
import type { ReadingCard, ReadingEvidence } from '../reading/card'
import { ownersByMention, type Sighting, sightingOf } from '../registry/lookup'
import { type EntityRegistry, labelsOf, type RegistryEntity, type RegistryMention } from '../registry/types'
import type { AssetRow } from './answer'
import { KIND_OF_TOPIC } from './types'

/**
 * The id is the one-based position of the mention among those of its kind in the registry, so a3
 * is the third. It holds only as long as the registry's mentions keep their order.
 */
export interface AssetObservation extends Sighting {
  id: string
}

const mentionsByKind = cachedFor((mentions: RegistryMention[]) => groupBy(mentions, ({ kind }) => kind))
const mentionsByLabel = cachedFor((mentions: RegistryMention[]) => groupByEach(mentions, labelsOf))
/**
 * Entities of other kinds contribute no labels, so a name shared by a person and a place still
 * counts as borne by one character.
 */
const charactersByLabel = cachedFor((entities: RegistryEntity[]) =>
  groupByEach(entities, (entity) => (entity.kind === 'character' ? labelsOf(entity) : [])),
)

const topicMentions = (topic: AssetExtractionType, registry: EntityRegistry) =>
  mentionsByKind(registry.mentions).get(KIND_OF_TOPIC[topic]) ?? []

/**
 * Gives 12 for a12, and 0 for whatever is not a plain observation id, such as b3, a0 or a01.
 */
export const observationNumber = (id: string) => Number(/^a([1-9]\d*)$/.exec(id)?.[1] ?? 0)

function mentionNumbered(id: string, topic: AssetExtractionType, registry: EntityRegistry) {
  // A malformed id has number 0 and so reads index -1, which is undefined, as is an index past the
  // end. Neither can reach a wrong mention.
  return topicMentions(topic, registry)[observationNumber(id) - 1]
}

export function simpleAssetObservations(
  topic: AssetExtractionType,
  cards: readonly ReadingCard[],
  registry: EntityRegistry,
  selectedIds?: readonly string[],
): AssetObservation[] {
  // Selected ids keep the numbers they have in the whole topic and are put in the order of the
  // book: [a7, a2, a7] becomes a2, a7. Renumbering them would break the match between the answers
  // of different batches.
  const ids = selectedIds
    ? distinct(selectedIds).sort((a, b) => observationNumber(a) - observationNumber(b))
    : topicMentions(topic, registry).map((_, at) => `a${at + 1}`)
  return ids.flatMap((id) => {
    const mention = mentionNumbered(id, topic, registry)
    // An id without a mention is left out silently here. Code that must refuse unknown ids, such
    // as claimObservations, does so itself.
    return mention ? [{ id, ...sightingOf(mention, mention.kind, cards) }] : []
  })
}

export function ownerOf({ mention }: Pick<Sighting, 'mention'>, registry: EntityRegistry): RegistryEntity {
  const owner = ownersByMention(registry.entities).get(mention.id)
  // Each mention is expected to belong to an entity. A gap is a broken registry and not a bad
  // answer of the model, hence a plain Error in place of a ContentValidationError.
  if (!owner) throw new Error('观察没有实体归属')
  return owner
}

export function citedEvidence({ card, mention }: Sighting): ReadingEvidence[] {
  // The result follows the order of the card's evidence, not that of the mention's ids.
  const cited = card.evidence.filter(({ id }) => mention.evidenceIds.includes(id))
  return uniqueBy(cited, ({ id }) => id)
}

/** An observation that the model leaves out is never lost: it stands for itself. */
export function rowOfObservation({ id, mention, item }: AssetObservation): AssetRow {
  return { name: mention.name, aliases: mention.aliases, description: item.description, sources: [id] }
}

/** A model may answer with the sword that a passage names, in place of the man who holds it. */
export function assertSimpleAssetKinds(
  rows: readonly Pick<AssetRow, 'name' | 'sources'>[],
  topic: AssetExtractionType,
  registry: EntityRegistry,
): void {
  for (const { name, sources } of rows) {
    const mentions = sources.flatMap((id) => mentionNumbered(id, topic, registry) ?? [])
    // A name that one of the row's own sources bears is accepted at once, even if an object of
    // another kind has the same name.
    if (mentions.some((mention) => labelsOf(mention).includes(name))) continue
    const bearers = mentionsByLabel(registry.mentions).get(name) ?? []
    // A name that no mention bears passes too, because every is true for an empty list. In the
    // topic of characters, a name borne by a prop is refused even when some character elsewhere
    // bears it as well.
    if (bearers.every(({ kind }) => kind === KIND_OF_TOPIC[topic])) continue
    throw new ContentValidationError(
      'ASSET_KIND_MISMATCH',
      `“${name}”属于其他资产类别，不能用原文中出现的对象替换当前专题的观察对象`,
      [`topic=${topic}`, `name=${name}`, ...mentions.map((mention) => `source=${mention.name}`)],
    )
  }
}

/** By entity id: what is said of a character in the entries of those it shares a passage with. */
export function characterContextEvidence(
  observations: readonly AssetObservation[],
  registry: EntityRegistry,
): Map<string, ReadingEvidence[]> {
  const bearers = charactersByLabel(registry.entities)
  const byEntity = [...groupBy(observations, (observation) => ownerOf(observation, registry))]
  return new Map(
    byEntity.map(([entity, own]) => {
      // A label is searched for as plain text in descriptions, so one of a single character, or
      // one that two characters share, would match passages about somebody else.
      const labels = labelsOf(entity).filter((label) => label.length > 1 && bearers.get(label)?.length === 1)
      // Looks on the same card for other characters that cite at least one passage of this mention
      // and whose description contains one of the labels. All evidence of such an entry is taken,
      // including passages that the mention itself does not cite.
      const evidence = own.flatMap(({ card, mention }) => {
        const cited = card.characters
          .filter(({ id }) => id !== mention.localId)
          .filter(({ evidenceIds }) => evidenceIds.some((id) => mention.evidenceIds.includes(id)))
          .filter(({ description }) => labels.some((label) => description.includes(label)))
          .flatMap(({ evidenceIds }) => evidenceIds)
        return card.evidence.filter(({ id }) => cited.includes(id))
      })
      return [entity.id, uniqueBy(evidence, ({ id }) => id)]
    }),
  )
}

/** The id of the one entity that owns all these observations. */
export function assetEntity(sources: string[], registry: EntityRegistry, topic: AssetExtractionType): string {
  const owners = ownersByMention(registry.entities)
  // An unknown id finds no owner, and the resulting undefined stays in the list. Alone it fails
  // the test for an owner, and beside a real owner it counts as a second one. An empty list of
  // sources fails as well.
  const [owner, ...others] = distinct(sources.map((id) => owners.get(mentionNumbered(id, topic, registry)?.id ?? '')))
  if (owner && !others.length) return owner.id
  throw new ContentValidationError('CROSS_ENTITY_ASSET', '资产不能混合不同登记身份或引用未知来源', sources)
}
