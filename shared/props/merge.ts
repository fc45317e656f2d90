import type { AssetImportance, EvidenceSnippet } from '@shared/scenes/types'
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

/** Each paragraph once, as it was first written. */
export function mergePropDescriptions(...descriptions: (string | undefined)[]): string {
  const paragraphs = descriptions.flatMap((description = '') => description.split(/\n\s*\n/)).filter(normalizePropName)
  return uniqueBy(paragraphs, normalizePropName)
    .map((paragraph) => paragraph.trim())
    .join('\n\n')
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
    description: mergePropDescriptions(previous.description, incoming.description),
    visualDescription: previous.visualDescription || incoming.visualDescription,
    storyFunction: uniquePropStrings([previous.storyFunction, incoming.storyFunction]).join('；'),
    currentState: incoming.currentState || previous.currentState,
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
