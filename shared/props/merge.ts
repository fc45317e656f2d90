import type { AssetImportance, EvidenceSnippet } from '@shared/scenes/types'
import { toSimplified } from '@shared/text/script'
import { uniqueBy, uniqueTrimmedList } from '@shared/values'
import { isSpecificPropName, normalizePropName, uniquePropStrings } from './labels'
import type { ExtractedProp, PropIdentityEntry } from './types'

const IMPORTANCE_RANK: Record<AssetImportance, number> = { core: 3, recurring: 2, minor: 1 }

export function aliasesBeside(name: string, candidates: readonly (string | undefined)[]): string[] {
  const label = normalizePropName(name)
  return uniquePropStrings(candidates.filter((candidate) => normalizePropName(candidate) !== label))
}

/** Over the limit, the earliest and the latest passages are the ones that stay. */
function boundedUnion<Passage extends EvidenceSnippet>(passages: readonly Passage[], limit: number): Passage[] {
  const distinct = [
    ...new Map(passages.map((passage) => [`${passage.chapterTitle}:${passage.snippet}`, passage])).values(),
  ]
  return distinct.length > limit ? [...distinct.slice(0, limit / 2), ...distinct.slice(-limit / 2)] : distinct
}

/** 能劈断铁链 tells what a sword can do, and 从未摔坏 that nothing has happened. */
const NOT_HAPPENED = '(?<!(?:能|可|会|不|未|没|无法|难以|足以|用来|用于)[^，。；！？\\n]{0,6})'
/** What may befall a thing: 已摔碎成三片, 修复如初. */
const CHANGES = [
  '[摔打砸撞踩敲震碾击崩炸劈掰压烧熏](?:碎|裂|断|坏|破|毁|焦|黑|弯|扁)|[碎裂断撕劈][成为作]|[折断碎开]裂|折断|崩口|烧去|缺了|[焚熔损拆撕]毁|毁坏|损坏|[沾染](?:满|了|上)?[鲜]?血|生锈|锈蚀|卷刃|(?<![心研剁都])碎了|裂了|[烧撕]掉|[撞压]瘪',
  '修复|修补|补好|重铸|重炼|重新(?:打磨|锻造|镶嵌|上漆|装裱)',
].map((words) => new RegExp(`${NOT_HAPPENED}(?:${words})`))

/** Whether a text tells what has become of a thing since it was first told of. */
export function tellsLaterState(text: string, first: string): boolean {
  const [now, before] = [toSimplified(text), toSimplified(first)]
  return before.trim() !== '' && CHANGES.some((change) => change.test(now) && !change.test(before))
}

const paragraphsOf = (description: string) =>
  description
    .split(/\n\s*\n/)
    .filter(normalizePropName)
    .map((paragraph) => paragraph.trim())

type PropTexts = Pick<ExtractedProp, 'description' | 'currentState'>

/** Each paragraph once, as it was first written. The description tells how a thing was at first, its state what it is now. */
export function mergePropStates({ description, currentState }: PropTexts, found: PropTexts): PropTexts {
  const held = paragraphsOf(description)
  const paragraphs = uniqueBy([...held, ...paragraphsOf(found.description)], normalizePropName)
  const later = paragraphs.filter((text) => !held.includes(text) && tellsLaterState(text, description))
  return {
    description: paragraphs.filter((text) => !later.includes(text)).join('\n\n'),
    currentState: uniqueTrimmedList([found.currentState, ...later]).join('\n') || currentState,
  }
}

function mergeProp(previous: ExtractedProp, incoming: ExtractedProp): ExtractedProp {
  const gainsSpecificName =
    !isSpecificPropName(previous.name, previous.type) && isSpecificPropName(incoming.name, incoming.type)
  const name = incoming.canonicalNameEvidence || gainsSpecificName ? incoming.name : previous.name
  const gainsImportance = IMPORTANCE_RANK[incoming.importance] > IMPORTANCE_RANK[previous.importance]
  return {
    ...previous,
    name,
    canonicalNameEvidence: incoming.canonicalNameEvidence || previous.canonicalNameEvidence,
    aliases: aliasesBeside(name, [...previous.aliases, previous.name, incoming.name, ...incoming.aliases]),
    ...mergePropStates(previous, incoming),
    visualDescription: previous.visualDescription || incoming.visualDescription,
    storyFunction: uniquePropStrings([previous.storyFunction, incoming.storyFunction]).join('；'),
    sceneName: incoming.sceneName || previous.sceneName,
    holderName: incoming.holderName || previous.holderName,
    chapterTitles: uniqueTrimmedList([...previous.chapterTitles, ...incoming.chapterTitles]),
    tags: uniquePropStrings([...previous.tags, ...incoming.tags], 10),
    evidence: boundedUnion([...previous.evidence, ...incoming.evidence], 12),
    appearances: boundedUnion([...previous.appearances, ...incoming.appearances], 30),
    importance: gainsImportance ? incoming.importance : previous.importance,
    confidence: Math.max(previous.confidence, incoming.confidence),
  }
}

/** One record per identity. Candidates without one are merged only under a specific name. */
export function mergePropExtractionRecords(items: readonly ExtractedProp[]): ExtractedProp[] {
  const groups = new Map<string | number, ExtractedProp>()
  for (const [index, item] of items.entries()) {
    const key =
      item.identityId || (isSpecificPropName(item.name, item.type) ? `legacy:${normalizePropName(item.name)}` : index)
    const previous = groups.get(key)
    groups.set(key, previous ? mergeProp(previous, item) : { ...item })
  }
  return [...groups.values()]
}

function catalogEntry(id: string, prop: ExtractedProp, previous: Partial<PropIdentityEntry> = {}): PropIdentityEntry {
  return {
    id,
    existingPropId: prop.existingPropId || previous.existingPropId,
    name: prop.name,
    aliases: aliasesBeside(prop.name, [...(previous.aliases ?? []), previous.name, ...prop.aliases]),
    type: prop.type || (previous.type ?? ''),
    description: prop.description || (previous.description ?? ''),
    importance: prop.importance || (previous.importance ?? prop.importance),
    currentState: prop.currentState || previous.currentState,
    holderName: prop.holderName || previous.holderName,
    chapterTitles: uniqueTrimmedList([...(previous.chapterTitles ?? []), ...prop.chapterTitles]),
    appearances: [...(previous.appearances ?? []), ...prop.appearances].slice(-2),
    evidence: prop.evidence.length ? prop.evidence : previous.evidence,
  }
}

/** The known props as the next extraction step sees them: `existing` brought up to date, then the newly found. */
export function buildPropIdentityCatalog(
  existing: readonly PropIdentityEntry[],
  props: readonly ExtractedProp[],
): PropIdentityEntry[] {
  const catalog = new Map(existing.map((entry) => [entry.id, { ...entry, aliases: [...entry.aliases] }]))
  for (const prop of props) {
    if (prop.identityId) catalog.set(prop.identityId, catalogEntry(prop.identityId, prop, catalog.get(prop.identityId)))
  }
  return [...catalog.values()]
}
