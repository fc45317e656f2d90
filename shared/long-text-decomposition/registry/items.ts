// The compact index that a registrar sees in place of all facts, and its cut into parts.
import { groupByEach, slicesOf } from '@shared/values'
import { normalizeAssetCandidateName } from '../../assets/candidate-name'
import { tellingAliases } from '../../characters/aliases'
import { wholePlaceName } from '../../scenes/place-names'
import { groupBy } from '../../values'
import { createUnionFind, distinct } from '../lists'
import { decompositionEvidenceBudget, decompositionRegistryPartNames, type ModelCapacity } from '../output-budget'
import type { ReadingCard } from '../reading/card'
import { mentionsOf, type Sighting, sightingOf } from './lookup'
import {
  type CharacterTier,
  type EntityRegistry,
  labelsOf,
  type MentionKind,
  type Named,
  type RegistryEntity,
} from './types'

/** A label with more holders is a common noun, and no clue. */
export const GENERIC_SHARE = 12

export interface RegistryItem extends Named {
  ref: string
  domain: 'character' | 'term'
  tier?: CharacterTier
  categoryId: MentionKind
  /** Chapter orders count from 1 here. */
  firstChapterOrder: number
  chunkCount: number
  mentionCount: number
  facts: { chapterOrder: number; text: string }[]
}

/** Other chapters may call 正厅 of 林家老宅 林家老宅正厅. */
const nameInHouse = ({ card, item }: Sighting): string[] =>
  'familyId' in item
    ? card.sceneFamilies.filter(({ id }) => id === item.familyId).map((house) => wholePlaceName(item.name, house.name))
    : []

export function itemsFor(
  registry: EntityRegistry,
  cards: readonly ReadingCard[],
  entities: readonly RegistryEntity[] = registry.entities,
): RegistryItem[] {
  return entities.map((entity) => {
    const { id: ref, kind, name, tier } = entity
    const sightings = mentionsOf(entity, registry.mentions).map((mention) => sightingOf(mention, kind, cards))
    const aliases = distinct([...sightings.flatMap(nameInHouse), ...entity.aliases]).filter((alias) => alias !== name)
    const facts = sightings.map(({ card, item }) => ({ chapterOrder: card.chapterOrder + 1, text: item.description }))
    return {
      ref,
      domain: kind === 'character' ? 'character' : 'term',
      name,
      aliases,
      ...(tier && { tier }),
      categoryId: kind,
      firstChapterOrder: Math.min(...facts.map(({ chapterOrder }) => chapterOrder)),
      chunkCount: new Set(sightings.map(({ card }) => card)).size,
      mentionCount: sightings.length,
      facts,
    }
  })
}

/** That two people are called 侯爷 is no sign that they are one; that the text has no other name for them is. */
export const namesThatTell = ({ name, aliases }: Named): string[] => distinct([name, ...tellingAliases(aliases)])

/** The labels that several items hold, each with its domain or category in front. */
export function sharedLabels<Item extends RegistryItem>(
  items: readonly Item[],
  within: 'domain' | 'categoryId',
  namesOf: (item: Named) => string[] = labelsOf,
) {
  const holders = groupByEach(items, (item) =>
    namesOf(item)
      .map(normalizeAssetCandidateName)
      .filter(Boolean)
      .map((label) => `${item[within]}:${label}`),
  )
  return [...holders].filter(([, members]) => members.length > 1).map(([label, members]) => ({ label, members }))
}

export function linkedComponents(items: readonly RegistryItem[]): RegistryItem[][] {
  const links = createUnionFind<RegistryItem>()
  for (const { members } of sharedLabels(items, 'domain')) if (members.length <= GENERIC_SHARE) links.join(members)
  return [...groupBy(items, links.rootOf).values()]
}

export function registryItemLine(item: RegistryItem): string {
  const { ref, name, facts, chunkCount } = item
  const clues = `别名：${item.aliases.slice(0, 8).join('、') || '无'}｜首次第${item.firstChapterOrder}章`
  const head =
    item.domain === 'character'
      ? `${ref}｜${name}｜${clues}｜${chunkCount} 章提及`
      : `${ref}｜${item.categoryId}｜${name}｜${clues}｜提及 ${item.mentionCount} 次`
  const samples = [...facts.slice(0, 1), ...(chunkCount > 1 ? facts.slice(-1) : [])]
  const lines = samples.map(({ chapterOrder, text }) => `第${chapterOrder}章：${text}`.slice(0, 60))
  return lines.length ? `${head}｜${lines.join('；')}` : head
}

const briefTokens = (text: string) => Math.ceil(text.length * 1.5)

/** Items that share a label stay in one part wherever the limits allow. */
export function planRegistryParts(items: readonly RegistryItem[], capacity: ModelCapacity): RegistryItem[][] {
  const maxItems = decompositionRegistryPartNames(capacity)
  const maxTokens = Math.floor(decompositionEvidenceBudget(capacity) * 0.8)
  let part: RegistryItem[] = []
  let tokens = 0
  const parts = [part]
  for (const piece of linkedComponents(items).flatMap((component) => slicesOf(component, maxItems))) {
    const cost = piece.reduce((sum, item) => sum + briefTokens(registryItemLine(item)) + 1, 0)
    if (part.length && (part.length + piece.length > maxItems || tokens + cost > maxTokens)) {
      part = []
      tokens = 0
      parts.push(part)
    }
    part.push(...piece)
    tokens += cost
  }
  return parts
}
