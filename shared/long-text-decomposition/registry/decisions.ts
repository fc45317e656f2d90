import { cachedFor, groupByEach } from '@shared/values'
import { groupBy } from '../../values'
import { ContentValidationError } from '../content-errors'
import { createUnionFind } from '../lists'
import { parseJson } from '../model-json'
import { entityOf } from './build'
import { mentionsById } from './lookup'
import { type AmbiguityCluster, type EntityRegistry, type RegistryDecision, registryDecisionsSchema } from './types'

export const clustersByMention = cachedFor((clusters: readonly AmbiguityCluster[]) =>
  groupByEach(clusters, ({ mentionIds }) => mentionIds),
)

/** Two mentions of one cluster, which are of one kind therefore. */
export function mayBeJudged({ ambiguityClusters }: EntityRegistry, fromId: string, toId: string): boolean {
  const clusters = clustersByMention(ambiguityClusters)
  const others = clusters.get(toId) ?? []
  return fromId !== toId && others.some((cluster) => clusters.get(fromId)?.includes(cluster))
}

function checkDecision(registry: EntityRegistry, decision: RegistryDecision): void {
  const { fromMentionId, toMentionId, relation, evidenceIds } = decision
  const ends = [fromMentionId, toMentionId].flatMap((id) => mentionsById(registry.mentions).get(id) ?? [])
  if (ends.length < 2 || !mayBeJudged(registry, fromMentionId, toMentionId)) {
    throw new ContentValidationError('INVALID_IDENTITY_PAIR', '身份判断超出给定歧义簇')
  }
  if (!evidenceIds.every((id) => ends.some((end) => end.evidenceIds.includes(id)))) {
    throw new ContentValidationError('UNKNOWN_IDENTITY_EVIDENCE', '身份判断引用无关证据')
  }
  if (relation !== 'same') return
  if (!ends.every((end) => evidenceIds.some((id) => end.evidenceIds.includes(id)))) {
    throw new ContentValidationError('MISSING_IDENTITY_PROOF', '合并必须保留两端原文证据，名称不等于身份')
  }
  if (new Set(ends.map(({ form }) => form).filter((form) => form && form !== 'unknown')).size > 1) {
    throw new ContentValidationError('INCOMPATIBLE_FORM', '不能把人、动物等不同形态实体直接合并')
  }
}

/** Takes decisions one by one, on top of those the registry has. One that is refused changes nothing. */
export function createIdentityLedger(registry: EntityRegistry) {
  const decisions: RegistryDecision[] = []
  const apart: RegistryDecision[] = []
  const links = createUnionFind<string>()
  const rootsOf = (decision: RegistryDecision) => [decision.fromMentionId, decision.toMentionId].map(links.rootOf)

  function contradicts(decision: RegistryDecision): boolean {
    const roots = rootsOf(decision)
    if (decision.relation === 'different') return roots[0] === roots[1]
    return decision.relation === 'same' && apart.some((other) => rootsOf(other).every((root) => roots.includes(root)))
  }
  function record(decision: RegistryDecision): void {
    decisions.push(decision)
    if (decision.relation === 'same') links.join(rootsOf(decision))
    if (decision.relation === 'different') apart.push(decision)
  }
  registry.decisions.forEach(record)

  return {
    add(decision: RegistryDecision): void {
      checkDecision(registry, decision)
      if (contradicts(decision)) {
        throw new ContentValidationError('IDENTITY_CONTRADICTION', '合并链与明确不同身份的证据矛盾')
      }
      record(decision)
    },
    result(): EntityRegistry {
      const groups = groupBy(registry.mentions, ({ id }) => links.rootOf(id))
      const entities = [...groups.values()].map((members) => entityOf(members, registry))
      return { ...registry, entities, decisions: [...decisions] }
    },
  }
}

/** All or nothing. The registry's own decisions are checked again. */
export function applyRegistryDecisions(registry: EntityRegistry, answer: unknown): EntityRegistry {
  const { decisions } = registryDecisionsSchema.parse(parseJson(answer))
  const ledger = createIdentityLedger({ ...registry, decisions: [] })
  for (const decision of [...registry.decisions, ...decisions]) ledger.add(decision)
  return ledger.result()
}
