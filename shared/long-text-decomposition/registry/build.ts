import { groupByEach } from '@shared/values'
import { normalizeAssetCandidateName } from '../../assets/candidate-name'
import { type ReadingCard, type ReadingScope, scopeOf } from '../reading/card'
import { assertScope, inReadingOrder } from '../reading/coverage'
import { stableId } from '../stable-id'
import { itemsOfKind } from './lookup'
import {
  type AmbiguityCluster,
  aliasesBeside,
  type EntityRegistry,
  labelsOf,
  MENTION_KINDS,
  type RegistryEntity,
  type RegistryMention,
} from './types'

const KIND_WIDE_REASON =
  '全局身份核对候选：包含尚无名称重合线索的提及，供核对跨称谓、物理转交与空间身份；只扩大可询问范围，绝不自动合并。只提交有证据的必要关系，不穷举所有两两组合。'

/** Such a cluster holds all mentions of a kind, without any clue that two of them are one. */
export const isKindWide = (cluster: AmbiguityCluster) => cluster.reason === KIND_WIDE_REASON

function mentionsOn(card: ReadingCard): RegistryMention[] {
  return MENTION_KINDS.flatMap((kind) =>
    itemsOfKind(card, kind).map((item) => ({
      id: stableId('mention', card.projectId, card.sourceHash, card.chunkId, kind, item.id),
      cardId: card.chunkId,
      localId: item.id,
      kind,
      name: item.name,
      aliases: 'aliases' in item ? item.aliases : [],
      form: 'form' in item ? item.form : '',
      evidenceIds: item.evidenceIds,
    })),
  )
}

function clustersOf(mentions: RegistryMention[], { projectId, sourceHash }: ReadingScope): AmbiguityCluster[] {
  const clusters = new Map<string, AmbiguityCluster>()
  function add(members: RegistryMention[], reason: string): void {
    if (members.length < 2) return
    const mentionIds = members.map(({ id }) => id).sort()
    const id = stableId('ambiguity', projectId, sourceHash, ...mentionIds)
    if (!clusters.has(id)) clusters.set(id, { id, kind: members[0]!.kind, mentionIds, reason })
  }
  const byLabel = groupByEach(mentions, (mention) =>
    labelsOf(mention)
      .map(normalizeAssetCandidateName)
      .filter(Boolean)
      .map((label) => `${mention.kind}:${label}`),
  )
  for (const [key, members] of byLabel) {
    const label = key.slice(key.indexOf(':') + 1)
    add(members, `名称或别名重合（${label}）仅是线索，需要原文身份判断；不得按别名传递合并`)
  }
  const covered = new Set([...clusters.values()].flatMap(({ mentionIds }) => mentionIds))
  for (const kind of MENTION_KINDS) {
    const members = mentions.filter((mention) => mention.kind === kind)
    if (members.some(({ id }) => !covered.has(id))) add(members, KIND_WIDE_REASON)
  }
  return [...clusters.values()]
}

/** The id comes from the smallest mention, so it does not depend on the order in which they were joined. */
export function entityOf(members: readonly RegistryMention[], scope: ReadingScope): RegistryEntity {
  const { kind, name } = members[0]!
  const mentionIds = members.map(({ id }) => id).sort()
  return {
    id: stableId('entity', scope.projectId, scope.sourceHash, mentionIds[0]!),
    kind,
    name,
    aliases: aliasesBeside(name, members),
    mentionIds,
    evidenceIds: [...new Set(members.flatMap(({ evidenceIds }) => evidenceIds))],
  }
}

/** Every mention starts as an entity of its own. */
export function buildEntityRegistry(cards: readonly ReadingCard[], scope: ReadingScope): EntityRegistry {
  assertScope(cards, scope)
  const mentions = inReadingOrder(cards).flatMap(mentionsOn)
  return {
    ...scopeOf(scope),
    type: 'entity-registry',
    schemaVersion: 1,
    mentions,
    entities: mentions.map((mention) => entityOf([mention], scope)),
    ambiguityClusters: clustersOf(mentions, scope),
    decisions: [],
  }
}
