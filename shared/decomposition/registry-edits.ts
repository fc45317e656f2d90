// The edits of a registry, by the registrar and by the author alike. None changes what it is given.
import { tellingAliases } from '../characters/aliases'
import type { AssetRegistry, AssetRegistryEntry, AssetTopic, RegistryDecision, RegistryMention } from './types'
import { ASSET_TOPICS } from './units'

export const INCOMPATIBLE_MERGE = '不能合并单人/群体类型不同的名册条目'

interface Named {
  name: string
  aliases: readonly string[]
}

export const namesOf = ({ name, aliases }: Named): string[] => [...new Set([name, ...aliases])]

export const aliasesFrom = (name: string, texts: readonly string[]): string[] =>
  [...new Set(texts.map((text) => text.trim()))].filter((text) => text && text !== name)

export function sharesName(one: Named, other: Named): boolean {
  const names = namesOf(one)
  return namesOf(other).some((name) => names.includes(name))
}

/** For every name and alias, the ids of those who bear it. */
export function ownersByName(bearers: readonly (Named & { id: string })[]): Map<string, Set<string>> {
  const owners = new Map<string, Set<string>>()
  for (const bearer of bearers) {
    for (const name of namesOf(bearer)) owners.set(name, (owners.get(name) ?? new Set<string>()).add(bearer.id))
  }
  return owners
}

export function withNameIndex(registry: AssetRegistry): AssetRegistry {
  const nameIndex: AssetRegistry['nameIndex'] = {}
  for (const topic of ASSET_TOPICS) {
    for (const [name, [owner, ...others]] of ownersByName(registry[topic])) {
      if (owner && others.length === 0) nameIndex[`${topic}:${name}`] = owner
    }
  }
  return { ...registry, nameIndex }
}

const knownForms = (shown: readonly Pick<RegistryMention, 'form'>[]) =>
  shown.flatMap(({ form }) => (form && form !== 'unknown' ? [form] : []))
const assetKinds = (entries: readonly AssetRegistryEntry[]) => entries.flatMap(({ assetKind }) => assetKind ?? [])

export const chapterCountOf = (mentions: readonly RegistryMention[]): number =>
  new Set(mentions.map(({ chapterId }) => chapterId)).size

/** The one in which most chapters show somebody. A fox spirit may be a girl in one and a fox in the next. */
function usualForm(entries: readonly AssetRegistryEntry[]): AssetRegistryEntry['form'] {
  const mentions = entries.flatMap((entry) => entry.mentions)
  const chaptersWith = (form: AssetRegistryEntry['form']) =>
    chapterCountOf(mentions.filter((mention) => mention.form === form))
  const [usual] = [...new Set(knownForms(mentions))].sort((a, b) => chaptersWith(b) - chaptersWith(a))
  return usual ?? knownForms(entries)[0]
}

/** One person may have two shapes, but is no crowd. */
export function registryEntriesCanMerge(entries: readonly AssetRegistryEntry[]): boolean {
  return new Set(assetKinds(entries)).size <= 1
}

/** The entry that appears first in the book stays, in its place. Those that cannot be one stay as they are. */
export function mergeRegistryEntries(
  list: readonly AssetRegistryEntry[],
  ids: readonly string[],
  canonicalName = '',
): AssetRegistryEntry[] {
  const merged = list.filter(({ id }) => ids.includes(id)).sort((a, b) => a.firstChapterOrder - b.firstChapterOrder)
  const [target, ...others] = merged
  if (!target || others.length === 0 || !registryEntriesCanMerge(merged)) return [...list]

  const name = canonicalName.trim() || target.name
  const mentions = merged.flatMap((entry) => entry.mentions)
  const joined = {
    ...target,
    name,
    aliases: aliasesFrom(name, [...target.aliases, target.name, ...others.flatMap(namesOf)]),
    mentions,
    chunkCount: mentions.length || merged.reduce((sum, { chunkCount }) => sum + chunkCount, 0),
    form: usualForm(merged) ?? target.form,
    assetKind: assetKinds(merged)[0],
  }
  return list.filter((entry) => !others.includes(entry)).map((entry) => (entry === target ? joined : entry))
}

/** One entry for each mention. `aliasesOf` says which aliases each of them bears. */
export function splitRegistryEntry(
  topic: AssetTopic,
  entry: AssetRegistryEntry,
  aliasesOf: (mention: RegistryMention) => string[],
): AssetRegistryEntry[] {
  if (entry.mentions.length < 2) return [entry]
  return entry.mentions.map((mention) => ({
    ...entry,
    id: `${entry.id}:m:${mention.id}`,
    aliases: aliasesOf(mention),
    mentions: [mention],
    firstChapterOrder: mention.chapterOrder,
    chunkCount: 1,
    ...(topic === 'characters' && { form: mention.form ?? 'unknown', assetKind: mention.assetKind ?? 'individual' }),
  }))
}

function applyDecision(list: readonly AssetRegistryEntry[], decision: RegistryDecision): AssetRegistryEntry[] {
  const { kind, topic, entryIds, names, tier } = decision
  const isMeant = ({ id, name, aliases }: AssetRegistryEntry) =>
    entryIds.length > 0
      ? entryIds.includes(id)
      : [name, ...tellingAliases(aliases)].some((text) => names.includes(text))
  if (kind === 'merge') {
    const ids = list.filter(isMeant).map(({ id }) => id)
    return mergeRegistryEntries(list, ids, decision.canonicalName)
  }
  return list.flatMap((entry) => {
    if (!isMeant(entry)) return entry
    if (kind === 'split') return splitRegistryEntry(topic, entry, () => entry.aliases)
    return kind === 'ignore' ? { ...entry, ignored: true } : { ...entry, tier: tier ?? entry.tier }
  })
}

/** Each decision meets the registry as those before it have left it. */
export function applyRegistryDecisions(registry: AssetRegistry, decisions: readonly RegistryDecision[]): AssetRegistry {
  const working = { ...registry }
  for (const decision of decisions) working[decision.topic] = applyDecision(working[decision.topic], decision)
  return withNameIndex(working)
}
