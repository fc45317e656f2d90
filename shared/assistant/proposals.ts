import {
  asList,
  asRecord,
  groupBy,
  isRecord,
  isSameValue,
  recordList,
  scalarText,
  scalarTextList,
  trimmedText,
  type UnknownRecord,
  uniqueBy,
  uniqueTrimmedList,
} from '@shared/values'
import { extractEpisodeKey, extractOutlineKey, isNumberedAnew } from './episode-key'
import {
  CONSTRAINT_WEIGHTS,
  type ConstraintWeight,
  type GlobalAssistantProposal,
  type OutlineUpdate,
  type ProposedItem,
} from './types'

const MAX_CONSTRAINT_KEYWORDS = 12
const RAW_OUTLINE_NOTE = /完整保留用户粘贴的(?:每集)?集纲原文|已按用户原文保留/
const RAW_OUTLINE_SUMMARY = /已按用户原文保留\s*\d+\s*条分集集纲/

/** The items stay as their producer wrote them; they are checked when the user applies them. */
function readProposal(value: UnknownRecord): GlobalAssistantProposal {
  const omitted = scalarTextList(value.omitted)
  const lists = ITEM_NAMES.map(([list]) => [list, recordList(value[list])])
  return {
    summary: trimmedText(value.summary),
    ...Object.fromEntries(lists),
    notes: asList(value.notes).filter((note) => typeof note === 'string'),
    ...(omitted.length > 0 && { omitted }),
  }
}

/** The lists of a proposal, as the tools of one run fill them. */
export type SettingProposalDraft = Omit<GlobalAssistantProposal, 'summary'>

export function createEmptySettingProposalDraft(): SettingProposalDraft {
  const { summary: _, ...lists } = readProposal({})
  return lists
}

export function hasProposalContent({ summary: _, notes, ...lists }: GlobalAssistantProposal): boolean {
  return Object.values(lists).some((list) => list?.length) || notes.some((note) => note.trim())
}

/** An update changes only the fields that it has. */
export function withoutEmptyFields<Fields extends Record<string, string | string[] | undefined>>(fields: Fields) {
  const kept: Partial<Fields> = { ...fields }
  for (const name in fields) if (!fields[name]?.length) delete kept[name]
  return kept
}

/** As the author reads them. */
export const CONSTRAINT_WEIGHT_NAMES: Record<ConstraintWeight, string> = {
  core: '核心',
  important: '重要',
  supporting: '参考',
}
const LESSER_WEIGHTS = {
  important: /^(?:important|medium|重要|中)/i,
  supporting: /^(?:supporting|low|参考|辅助|次要|低)/i,
}

/** By its key or in words; core when it is neither. */
export function readConstraintWeight(value: unknown): ConstraintWeight {
  const text = scalarText(value)
  return CONSTRAINT_WEIGHTS.find((weight) => weight !== 'core' && LESSER_WEIGHTS[weight].test(text)) ?? 'core'
}

/** Locked unless it plainly says otherwise, also in words. */
export const isConstraintLocked = (value: unknown): boolean =>
  !/^(?:false|no|0|否|[不未](?:是|必|用|需要?)?(?:锁|$))/i.test(String(value).trim())

/** A constraint as a model gave it. */
export function readConstraintCreate(given: UnknownRecord) {
  return {
    title: scalarText(given.title),
    content: scalarText(given.content),
    scope: scalarText(given.scope) || 'project',
    weight: readConstraintWeight(given.weight),
    locked: isConstraintLocked(given.locked),
    reason: scalarText(given.reason),
    keywords: scalarTextList(given.keywords, MAX_CONSTRAINT_KEYWORDS),
  }
}

export function normalizeGlobalAssistantProposal(value: unknown): GlobalAssistantProposal | null {
  return isRecord(value) ? readProposal(value) : null
}

/** A proposal that keeps the user's pasted episode outlines word for word. */
export function isRawEpisodeOutlineProposal(proposal: GlobalAssistantProposal | null): boolean {
  if (!proposal) return false
  return proposal.notes.some((note) => RAW_OUTLINE_NOTE.test(note)) || RAW_OUTLINE_SUMMARY.test(proposal.summary)
}

/** Older versions marked no item: there a pasted outline is known by the note beside it. */
function readForMerge(value: unknown): GlobalAssistantProposal {
  const proposal = readProposal(asRecord(value))
  if (!isRawEpisodeOutlineProposal(proposal)) return proposal
  const marked = <Item extends ProposedItem>(item: Item) => (item.requestId ? item : { ...item, isPasted: true })
  const { outlineCreates, outlineUpdates } = proposal
  return { ...proposal, outlineCreates: outlineCreates.map(marked), outlineUpdates: outlineUpdates.map(marked) }
}

/** The first item of a key stays; items without a key all stay. */
function distinct<Item>(items: Item[], keyOf: (item: Item) => string): Item[] {
  return uniqueBy(items, (item) => trimmedText(keyOf(item)).toLowerCase() || Symbol())
}

const named = (field: string) => (item: object) => trimmedText(asRecord(item)[field]).toLowerCase()
const outlined = (title: string, volume: string) => (item: object) =>
  extractOutlineKey(asRecord(item)[title], asRecord(item)[volume])
const createKey = outlined('title', 'volume')
const updateKey = outlined('matchTitle', 'matchVolume')

/** As the item is known once the update is written: one that is numbered anew leaves its number to others. */
const keyAfter = (item: OutlineUpdate) =>
  isNumberedAnew(item) ? extractOutlineKey(item.title, item.volume ?? item.matchVolume) : updateKey(item)

function pastedOutlines({ outlineCreates, outlineUpdates }: GlobalAssistantProposal): Set<string> {
  const isPasted = (item: ProposedItem) => item.isPasted === true
  return new Set([...outlineCreates.filter(isPasted).map(createKey), ...outlineUpdates.filter(isPasted).map(updateKey)])
}

/** What the user pasted is never changed by a model, and replaces what was proposed for the same outline before. */
function mergeOutlines(existing: GlobalAssistantProposal, incoming: GlobalAssistantProposal) {
  const [earlier, later] = [pastedOutlines(existing), pastedOutlines(incoming)]
  function joined<Item extends ProposedItem>(held: Item[], given: Item[], keyOf: (item: Item) => string): Item[] {
    const kept = held.filter((item) => given.includes(item) || !later.has(keyOf(item)))
    const added = given.filter((item) => item.isPasted || !earlier.has(keyOf(item)))
    return distinct([...kept, ...added], keyOf)
  }
  const outlineUpdates = joined(existing.outlineUpdates, incoming.outlineUpdates, updateKey)
  const updated = new Set(outlineUpdates.map(keyAfter).filter(Boolean))
  return {
    outlineCreates: joined(existing.outlineCreates, incoming.outlineCreates, createKey).filter(
      (item) => !updated.has(createKey(item)),
    ),
    outlineUpdates,
  }
}

/** Two new entries that one answer gives the same title and different types are two. Elsewhere a type may be corrected. */
function entryNames(...answers: readonly Pick<GlobalAssistantProposal, 'worldviewCreates'>[]) {
  const [titleOf, typeOf] = [named('title'), named('type')]
  const namesakes = answers.flatMap(({ worldviewCreates }) => [...groupBy(recordList(worldviewCreates), titleOf)])
  const shared = new Set(namesakes.flatMap(([title, all]) => (new Set(all.map(typeOf)).size > 1 ? title : [])))
  return (item: object) => {
    const title = titleOf(item)
    return shared.has(title) ? `${title}\n${typeOf(item)}` : title
  }
}

export type ItemList = Exclude<keyof SettingProposalDraft, 'notes' | 'omitted'>

/** What names an item. A later one with the same name speaks of the same record. */
const ITEM_NAMES = Object.entries({
  constraintCreates: named('title'),
  worldviewCreates: named('title'),
  worldviewUpdates: named('matchTitle'),
  characterCreates: named('name'),
  characterUpdates: named('matchName'),
  characterDeletes: named('matchName'),
  organizationCreates: named('name'),
  organizationUpdates: named('matchName'),
  outlineCreates: createKey,
  outlineUpdates: updateKey,
} satisfies Record<ItemList, unknown>)

const namesIn = (...answers: readonly GlobalAssistantProposal[]) =>
  ITEM_NAMES.map(([list, name]) => [list, list === 'worldviewCreates' ? entryNames(...answers) : name] as const)

/** On a conflict the existing item wins. Null when nothing is left to propose. */
function mergeGlobalAssistantProposals(
  existing: GlobalAssistantProposal,
  incoming: GlobalAssistantProposal,
): GlobalAssistantProposal | null {
  const items = namesIn(existing, incoming).map(([list, nameOf]) => {
    const both = [existing, incoming].flatMap((one) => recordList(asRecord(one)[list]))
    return [list, distinct(both, nameOf)]
  })
  const lists: Omit<GlobalAssistantProposal, 'summary' | 'omitted'> = {
    ...Object.fromEntries(items),
    ...mergeOutlines(existing, incoming),
    notes: distinct([...existing.notes, ...incoming.notes], (note) => note).filter((note) => note.trim()),
  }
  const offered = new Set(Object.values(lists).flatMap((list) => recordList(list).map(nameOfItem)))
  const omitted = uniqueTrimmedList([...(existing.omitted ?? []), ...(incoming.omitted ?? [])]).filter(
    (name) => !offered.has(name),
  )
  if ([...Object.values(lists), omitted].every((list) => list.length === 0)) return null
  return { summary: incoming.summary || existing.summary, ...lists, ...(omitted.length > 0 && { omitted }) }
}

/** What an item is called on its card. */
export function nameOfItem(item: object): string {
  const { title, name, matchTitle, matchName } = asRecord(item)
  return scalarText(matchTitle ?? matchName ?? title ?? name)
}

/** Each field was proposed over the text that its own request knew. */
function knownToBoth(item: UnknownRecord, later: UnknownRecord): UnknownRecord {
  const [before, after] = [asRecord(item.known), asRecord(later.known)]
  const ids = Object.keys({ ...before, ...after })
  return Object.fromEntries(ids.map((id) => [id, { ...asRecord(before[id]), ...asRecord(after[id]) }]))
}

function corrected(item: UnknownRecord, later: UnknownRecord): UnknownRecord {
  if (later.isPasted) return later
  if (item.isPasted) return item
  const { requestId: _, ...said } = later
  const fields = Object.entries(said).filter(([, value]) => value !== '' && !(Array.isArray(value) && !value.length))
  const known = item.known || later.known ? { known: knownToBoth(item, later) } : {}
  return { ...item, ...Object.fromEntries(fields), ...known }
}

/** The proposal with what `later` says of its items. All else stays, as the very records that they are. */
function withCorrections(proposal: GlobalAssistantProposal, later: GlobalAssistantProposal): GlobalAssistantProposal {
  const lists = namesIn(proposal, later).map(([list, nameOf]) => {
    const corrections = groupBy(recordList(asRecord(later)[list]), nameOf)
    const items = recordList(asRecord(proposal)[list]).map((item) =>
      ((nameOf(item) && corrections.get(nameOf(item))) || []).reduce(corrected, item),
    )
    return [list, items]
  })
  return { ...proposal, ...Object.fromEntries(lists) }
}

/** A change that has found no record in the project is meant for a new item that waits, and becomes a part of it. */
function withNewChanged(held: GlobalAssistantProposal, given: GlobalAssistantProposal) {
  const both = { held: { ...held }, given: { ...given } }
  const names = new Map<string, (item: object) => string>(ITEM_NAMES)
  for (const kind of ['worldview', 'character', 'organization', 'outline'] as const) {
    const [creates, updates] = [`${kind}Creates`, `${kind}Updates`] as const
    const [waiting, changes] = [recordList(held[creates]), recordList(given[updates])]
    const isMeant = (item: UnknownRecord, update: UnknownRecord) =>
      isSameValue(update.known, {}) &&
      [item, { ...item, volume: '' }].some((one) => names.get(creates)?.(one) === names.get(updates)?.(update))
    const changed = waiting.map((item) =>
      changes
        .filter((update) => isMeant(item, update))
        .map(({ matchTitle, matchName, matchVolume, reason, known, ...fields }) => fields)
        .reduce(corrected, item),
    )
    const others = changes.filter((update) => !waiting.some((item) => isMeant(item, update)))
    Object.assign(both.held, { [creates]: changed })
    Object.assign(both.given, { [updates]: others })
  }
  return both
}

/** What a later word on an item leaves out: the volume by which it is told from others of its title. */
function withVolumes<Item extends object>(
  items: readonly Item[],
  waiting: readonly Item[],
  title: keyof Item,
  volume: keyof Item,
): Item[] {
  const named = groupBy(
    [...waiting, ...items].filter((item) => item[volume]),
    (item) => extractEpisodeKey(item[title]),
  )
  return items.map((item) => {
    const [known, ...others] = new Set(named.get(extractEpisodeKey(item[title]))?.map((one) => one[volume]))
    return item[volume] || !known || others.length > 0 ? item : { ...item, [volume]: known }
  })
}

/**
 * What is proposed joins what waits already. Of an item that waits, it is the author's correction: the old item would be
 * written back although the assistant has just agreed to the new one.
 */
export function takeInProposal(waiting: unknown, produced: unknown): GlobalAssistantProposal | null {
  const { held, given } = withNewChanged(readForMerge(waiting), readForMerge(produced))
  const incoming = {
    ...given,
    outlineCreates: withVolumes(given.outlineCreates, held.outlineCreates, 'title', 'volume'),
    outlineUpdates: withVolumes(given.outlineUpdates, held.outlineUpdates, 'matchTitle', 'matchVolume'),
  }
  const joined = withCorrections(incoming, incoming)
  const summary = uniqueTrimmedList([held, given].flatMap((one) => one.summary.split('\n'))).join('\n')
  return mergeGlobalAssistantProposals(withCorrections(held, joined), { ...joined, summary })
}

/** The proposal without what this request has made, which is asked for anew. */
export function withoutRequest(proposal: GlobalAssistantProposal, requestId: string): GlobalAssistantProposal | null {
  const isKept = (item: UnknownRecord) => item.requestId !== requestId
  const lists = ITEM_NAMES.map(([list]) => [list, recordList(asRecord(proposal)[list]).filter(isKept)])
  const rest: GlobalAssistantProposal = { ...proposal, ...Object.fromEntries(lists), notes: [], omitted: undefined }
  // Notes and summary speak of the whole. They go with its last item.
  return hasProposalContent(rest) ? { ...rest, notes: proposal.notes, omitted: proposal.omitted } : null
}
