// Each registrar sees one part, so one object may come back from two. Likely pairs are asked about once more.

import { groupByEach } from '@shared/values'
import { normalizeAssetCandidateName } from '../../assets/candidate-name'
import { isFormOfAddress } from '../../characters/aliases'
import type { KnownCards } from '../../extraction/known-cards'
import { asRecord, groupBy, uniqueBy } from '../../values'
import { distinct, haveSameMembers } from '../lists'
import type { PromptFits } from '../prompt-budget'
import type { ReadingCard } from '../reading/card'
import type { LongTextResultRecord, LongTextUnitSpec } from '../records'
import { joinOverlapping } from './groups'
import { GENERIC_SHARE, itemsFor, type RegistryItem, sharedLabels } from './items'
import { mentionsById, ownersByMention } from './lookup'
import { buildTansyRegistryPrompt, joinEntities, REGISTRY_PART_PREFIX, readingResultIds } from './registrar'
import {
  type AmbiguityCluster,
  commonLabels,
  type EntityRegistry,
  highestTier,
  type RegistryEntity,
  type RegistryMention,
  type TansyRegistryPart,
} from './types'

/**
 * The closing unit has the bare id "registry", which starts with neither this prefix nor that of
 * the parts, so neither filter picks it up.
 */
const MERGE_PREFIX = 'registry:merge:'
const MAX_MERGE_ENTITIES = 40

type SavedResults = readonly Pick<LongTextResultRecord, 'id' | 'unitId' | 'kind' | 'data'>[]
type PlacedItem = RegistryItem & { part: number }
type Pair = [PlacedItem, PlacedItem]

const isPart = (data: unknown): data is TansyRegistryPart => asRecord(data).type === 'tansy-registry-part'
const resultsUnder = (prefix: string, results: SavedResults) => results.filter((it) => it.unitId.startsWith(prefix))
const partsIn = (results: SavedResults) => results.map(({ data }) => data).filter(isPart)

/** Without the cross-part results, which have the same form and would cover mentions twice. */
export function registryPartsOf(results: SavedResults): TansyRegistryPart[] {
  return partsIn(resultsUnder(REGISTRY_PART_PREFIX, results))
}

/** All that its people have in common is how others address them. */
function isAddressOnly({ kind, mentionIds }: AmbiguityCluster, mentions: readonly RegistryMention[]): boolean {
  // A label that some member bears as its own name counts as a name, even if it is also a form of
  // address. The length test matters because every() is true for an empty list: without it, a
  // cluster with no common label would be taken for address-only and dropped.
  const members = mentionIds.flatMap((id) => mentionsById(mentions).get(id) ?? [])
  const common = commonLabels(members)
  const names = new Set(members.map(({ name }) => normalizeAssetCandidateName(name)))
  const isAddress = (label: string) => isFormOfAddress(label) && !names.has(label)
  return kind === 'character' && common.length > 0 && common.every(isAddress)
}

/**
 * Swaps the entities of the base registry for those of the parts. Mentions must be covered in full
 * before clusters are filtered, because a mention without an owner would count as one more owner.
 * A cluster stays open only while its mentions belong to more than one entity.
 */
export function collectTansyRegistry(
  base: EntityRegistry,
  parts: readonly Pick<TansyRegistryPart, 'entities'>[],
): EntityRegistry {
  const entities = parts.flatMap((part) => part.entities)
  const expected = base.mentions.map(({ id }) => id)
  const covered = entities.flatMap(({ mentionIds }) => mentionIds)
  if (!haveSameMembers(expected, covered)) throw new Error('名册未唯一覆盖全部观察，不能开始资产整理')
  const owners = ownersByMention(entities)
  const ambiguityClusters = base.ambiguityClusters.filter(
    (cluster) =>
      new Set(cluster.mentionIds.map((id) => owners.get(id))).size > 1 && !isAddressOnly(cluster, base.mentions),
  )
  return { ...base, entities, ambiguityClusters }
}

const isPasserby = (item: RegistryItem) => item.domain === 'character' && highestTier([item]) === 'passerby'
/**
 * Pairs of adjacent characters: 林家老宅 gives 林家, 家老 and 老宅. A name of one character gives none.
 */
const windowsOf = (name: string) => Array.from({ length: name.length - 1 }, (_, at) => name.slice(at, at + 2))

/** Items of different parts that share a label, or one of whose names contains the other. */
function candidatePairs(items: readonly PlacedItem[]): Pair[] {
  // The first holder is paired with each of the others, so n holders cost n - 1 pairs and not all
  // combinations.
  const byLabel = sharedLabels(items, 'domain')
    .filter(({ members }) => members.length <= GENERIC_SHARE)
    .flatMap(({ members }) => members.slice(1).map((other): Pair => [members[0]!, other]))
  // A name that contains another also contains its first two characters, so this index narrows the
  // search before includes() confirms it. For 老宅 it finds 林家老宅 under the window 老宅. A name of one
  // character matches no window and so yields no pairs here.
  const byWindow = groupByEach(items, ({ name }) => windowsOf(name))
  const contained = items.flatMap((item) =>
    (byWindow.get(item.name.slice(0, 2)) ?? [])
      .filter((other) => other.domain === item.domain && other.name !== item.name && other.name.includes(item.name))
      .filter((other) => !isPasserby(item) || !isPasserby(other))
      .map((other): Pair => [item, other]),
  )
  // Two items of the same part were already shown to one registrar together.
  return [...byLabel, ...contained].filter(([a, b]) => a.part !== b.part)
}

/**
 * Adds to the likely pairs a chain through the holders of each label within a category: holders a,
 * b, c give a-b and b-c. This chain has no limit on the number of holders and also links items of
 * the same part.
 */
function pairsToCheck(items: readonly PlacedItem[]): string[][] {
  const neighbours = sharedLabels(items, 'categoryId').flatMap(({ members }) =>
    members.slice(1).map((next, at): Pair => [members[at]!, next]),
  )
  // The domain "term" spans scenes, scene families and props, so pairs found by domain may still
  // mix categories. Those go, as a registrar must not group across categories.
  const pairs = [...candidatePairs(items), ...neighbours]
    .filter(([a, b]) => a.categoryId === b.categoryId)
    .map(([a, b]) => [a.ref, b.ref])
  // Sorting inside the key makes a-b and b-a the same question.
  return uniqueBy(pairs, (pair) => pair.toSorted().join('|'))
}

/** The cross-part units, then the unit that finishes the registry. */
export function planTansyRegistryMerges(
  base: EntityRegistry,
  cards: readonly ReadingCard[],
  results: SavedResults,
  fits: PromptFits,
  knownCards?: KnownCards,
): LongTextUnitSpec[] {
  const parts = registryPartsOf(results)
  const registry = collectTansyRegistry(base, parts)
  const items = parts.flatMap(({ entities }, part) => itemsFor(base, cards, entities).map((it) => ({ ...it, part })))
  // Measures the prompt that would really be sent, so a change to the prompt text also changes how
  // pairs are packed.
  const taskFits = (refs: string[]) =>
    refs.length <= MAX_MERGE_ENTITIES && fits(buildTansyRegistryPrompt(registry, cards, refs, knownCards))

  const tasks: string[][] = []
  // Packs greedily into the last task only. With 39 refs there, a pair that brings one new ref
  // makes 40 and may still join, while a pair with two new ones makes 41 and opens the next task.
  // A pair is never split, since its two sides must be seen together; if it does not fit alone,
  // planning stops.
  for (const pair of pairsToCheck(items)) {
    const enlarged = distinct([...(tasks.at(-1) ?? []), ...pair])
    if (tasks.length && taskFits(enlarged)) tasks[tasks.length - 1] = enlarged
    else if (taskFits(pair)) tasks.push(pair)
    else throw new Error('跨片身份材料超过预算，名册分片成果保留')
  }

  const registrars = resultsUnder(REGISTRY_PART_PREFIX, results).map(({ unitId }) => unitId)
  const common = { kind: 'registry', resultIds: readingResultIds(results) } as const
  const merges = tasks.map((registryMergeRefs, at) => ({
    id: `${MERGE_PREFIX}${at + 1}`,
    title: `名册员 · 跨片核对 ${at + 1}`,
    dependsOn: registrars,
    input: { registryMergeRefs },
    ...common,
  }))
  // With no pairs to check there are no merge units, and the closing unit waits for the registrars
  // alone.
  const dependsOn = [...registrars, ...merges.map(({ id }) => id)]
  return [...merges, { id: 'registry', title: '全局名册 · 覆盖检查', dependsOn, ...common }]
}

/**
 * Joins the part entities according to the cross-part answers. Those answers are read by mention
 * id and led back to the entity objects of the parts, since the links and the grouping below work
 * on these same objects.
 */
export function finishTansyRegistry(base: EntityRegistry, results: SavedResults): EntityRegistry {
  const initial = collectTansyRegistry(base, registryPartsOf(results)).entities
  const merges = partsIn(resultsUnder(MERGE_PREFIX, results))
  function ownerOf(mentionId: string): RegistryEntity {
    const owner = ownersByMention(initial).get(mentionId)
    if (!owner) throw new Error('归并引用未知实体')
    return owner
  }
  // Groups that share an entity flow together: if one answer joins a with b and another b with c,
  // all three become one.
  const links = joinOverlapping(
    merges.flatMap((part) => part.entities).map(({ mentionIds }) => ({ members: distinct(mentionIds.map(ownerOf)) })),
  )
  // Each decision is filed under the root of its mentions, so that it is found again for the
  // joined entity.
  const decisionsByRoot = groupByEach(
    merges.flatMap((part) => part.decisions),
    ({ mentionIds }) => mentionIds.map((id) => links.rootOf(ownerOf(id)).id),
  )
  // The joined entity takes the id of its root. The last decision that gives a name settles it,
  // else the first member's name stays. The tier is the highest found among members and decisions.
  const entities = [...groupBy(initial, links.rootOf)].map(([{ id }, members]) => {
    const decisions = decisionsByRoot.get(id) ?? []
    const name = decisions.findLast((decision) => decision.name)?.name ?? members[0]!.name
    return joinEntities(members, { id, name, tier: highestTier([...members, ...decisions]) })
  })
  // Goes through the same check again, which also drops clusters that the merges have settled.
  return collectTansyRegistry(base, [{ entities }])
}
