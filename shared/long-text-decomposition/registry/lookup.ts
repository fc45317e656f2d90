// Planning asks these thousands of times for one long book, so each index is built once.
import { cachedFor } from '@shared/values'
import { ContentValidationError } from '../content-errors'
import { indexBy } from '../lists'
import type { CardCharacter, CardProp, CardScene, CardSceneFamily, ReadingCard } from '../reading/card'
import type { MentionKind, RegistryEntity, RegistryMention } from './types'

interface ItemOfKind {
  character: CardCharacter
  'scene-family': CardSceneFamily
  scene: CardScene
  prop: CardProp
}

export interface Sighting<Kind extends MentionKind = MentionKind> {
  mention: RegistryMention
  card: ReadingCard
  item: ItemOfKind[Kind]
}

export const cardsById = cachedFor((cards: readonly ReadingCard[]) => indexBy(cards, ({ chunkId }) => chunkId))

export const mentionsById = cachedFor((mentions: readonly RegistryMention[]) => indexBy(mentions, ({ id }) => id))

/**
 * Should two entities list the same mention, the later one wins, since a Map keeps the last entry
 * for a key.
 */
export const ownersByMention = cachedFor(
  (entities: readonly RegistryEntity[]) =>
    new Map(entities.flatMap((entity) => entity.mentionIds.map((id) => [id, entity] as const))),
)

export function itemsOfKind<Kind extends MentionKind>(card: ReadingCard, kind: Kind): ItemOfKind[Kind][] {
  // The mapped type ties each kind to its own entry type, so a new kind will not compile until it
  // has a list here.
  const lists: { [Key in MentionKind]: ItemOfKind[Key][] } = {
    character: card.characters,
    'scene-family': card.sceneFamilies,
    scene: card.scenes,
    prop: card.props,
  }
  return lists[kind]
}

/** A mention with its card and its entry on that card. */
export function sightingOf<Kind extends MentionKind>(
  mention: RegistryMention,
  kind: Kind,
  cards: readonly ReadingCard[],
): Sighting<Kind> {
  const card = cardsById(cards).get(mention.cardId)
  if (!card) throw new ContentValidationError('MISSING_MENTION_CARD', '身份判定缺少提及对应的阅读卡', [mention.id])
  // Only the list of the mention's own kind is searched, so a scene and a prop with the same local
  // id are not confused.
  const item = itemsOfKind(card, kind).find(({ id }) => id === mention.localId)
  if (item) return { mention, card, item }
  throw new ContentValidationError('MISSING_MENTION_OBSERVATION', '身份判定缺少提及对应的阅读观察', [mention.id])
}

/**
 * Keeps the order of the entity's own list. An id without a mention is dropped silently here,
 * whereas a mention without its card or entry makes sightingOf throw.
 */
export function mentionsOf(entity: RegistryEntity, mentions: readonly RegistryMention[]): RegistryMention[] {
  return entity.mentionIds.flatMap((id) => mentionsById(mentions).get(id) ?? [])
}
