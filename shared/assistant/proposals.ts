import {
  asList,
  asRecord,
  choice,
  groupBy,
  isRecord,
  recordList,
  scalarText,
  scalarTextList,
  trimmedText,
  type UnknownRecord,
  uniqueBy,
} from '@shared/values'
import { extractEpisodeKey, extractOutlineKey } from './episode-key'
import {
  CONSTRAINT_WEIGHTS,
  type GlobalAssistantProposal,
  type MatchByName,
  type MatchByTitle,
  type OutlineCreate,
  type OutlineUpdate,
} from './types'

const MAX_CONSTRAINT_KEYWORDS = 12
const RAW_OUTLINE_NOTE = /完整保留用户粘贴的(?:每集)?集纲原文|已按用户原文保留/
const RAW_OUTLINE_SUMMARY = /已按用户原文保留\s*\d+\s*条分集集纲/

/** The items stay as their producer wrote them; they are checked when the user applies them. */
function storedItems<Item>(value: unknown): Item[] {
  return asList(value).filter(isRecord) as Item[]
}

function readProposal(value: UnknownRecord): GlobalAssistantProposal {
  return {
    summary: trimmedText(value.summary),
    constraintCreates: storedItems(value.constraintCreates),
    worldviewCreates: storedItems(value.worldviewCreates),
    worldviewUpdates: storedItems(value.worldviewUpdates),
    characterCreates: storedItems(value.characterCreates),
    characterUpdates: storedItems(value.characterUpdates),
    characterDeletes: storedItems(value.characterDeletes),
    organizationCreates: storedItems(value.organizationCreates),
    organizationUpdates: storedItems(value.organizationUpdates),
    outlineCreates: storedItems(value.outlineCreates),
    outlineUpdates: storedItems(value.outlineUpdates),
    notes: asList(value.notes).filter((note) => typeof note === 'string'),
  }
}

/** The lists of a proposal, as the tools of one run fill them. */
export type SettingProposalDraft = Omit<GlobalAssistantProposal, 'summary'>

export function createEmptySettingProposalDraft(): SettingProposalDraft {
  const { summary: _, ...lists } = readProposal({})
  return lists
}

export function hasProposalContent({ summary: _, notes, ...lists }: GlobalAssistantProposal): boolean {
  return Object.values(lists).some((list) => list.length > 0) || notes.some((note) => note.trim())
}

/** An update changes only the fields that it has. */
export function withoutEmptyFields<Fields extends Record<string, string | string[] | undefined>>(fields: Fields) {
  const kept: Partial<Fields> = { ...fields }
  for (const name in fields) if (!fields[name]?.length) delete kept[name]
  return kept
}

/** A constraint as a model gave it: locked and core, unless it plainly says otherwise. */
export function readConstraintCreate(given: UnknownRecord) {
  return {
    title: scalarText(given.title),
    content: scalarText(given.content),
    scope: scalarText(given.scope) || 'project',
    weight: choice(given.weight, CONSTRAINT_WEIGHTS, 'core'),
    locked: given.locked !== false,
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

/** The first item of a key stays; items without a key all stay. */
function distinct<Item>(items: Item[], keyOf: (item: Item) => string): Item[] {
  return uniqueBy(items, (item) => trimmedText(keyOf(item)).toLowerCase() || Symbol())
}

function mergeOutlines(existing: GlobalAssistantProposal, incoming: GlobalAssistantProposal) {
  let { outlineCreates, outlineUpdates } = existing
  const createKey = (item: OutlineCreate) => extractOutlineKey(item.title, item.volume)
  const updateKey = (item: OutlineUpdate) => extractOutlineKey(item.matchTitle, item.matchVolume)
  // What the user pasted is never replaced or extended by a model.
  if (!isRawEpisodeOutlineProposal(existing)) {
    outlineCreates = distinct([...outlineCreates, ...incoming.outlineCreates], createKey)
    outlineUpdates = distinct([...outlineUpdates, ...incoming.outlineUpdates], updateKey)
  }
  const updated = new Set(outlineUpdates.map(updateKey).filter(Boolean))
  return {
    outlineCreates: outlineCreates.filter((item) => !updated.has(createKey(item))),
    outlineUpdates,
  }
}

/** On a conflict the existing item wins. Null when nothing is left to propose. */
export function mergeGlobalAssistantProposals(
  existingProposal: unknown,
  incomingProposal: unknown,
): GlobalAssistantProposal | null {
  const existing = readProposal(asRecord(existingProposal))
  const incoming = readProposal(asRecord(incomingProposal))
  const title = (item: { title: string }) => item.title
  const name = (item: { name: string }) => item.name
  const matchTitle = (item: MatchByTitle) => item.matchTitle
  const matchName = (item: MatchByName) => item.matchName
  const lists = {
    constraintCreates: distinct([...existing.constraintCreates, ...incoming.constraintCreates], title),
    worldviewCreates: distinct([...existing.worldviewCreates, ...incoming.worldviewCreates], title),
    worldviewUpdates: distinct([...existing.worldviewUpdates, ...incoming.worldviewUpdates], matchTitle),
    characterCreates: distinct([...existing.characterCreates, ...incoming.characterCreates], name),
    characterUpdates: distinct([...existing.characterUpdates, ...incoming.characterUpdates], matchName),
    characterDeletes: distinct([...existing.characterDeletes, ...incoming.characterDeletes], matchName),
    organizationCreates: distinct([...existing.organizationCreates, ...incoming.organizationCreates], name),
    organizationUpdates: distinct([...existing.organizationUpdates, ...incoming.organizationUpdates], matchName),
    ...mergeOutlines(existing, incoming),
    notes: distinct([...existing.notes, ...incoming.notes], (note) => note).filter((note) => note.trim()),
  }
  if (Object.values(lists).every((list) => list.length === 0)) return null
  return { summary: incoming.summary || existing.summary, ...lists }
}

const named = (field: string) => (item: UnknownRecord) => trimmedText(item[field]).toLowerCase()
const outlined = (field: string, volume: string) => (item: UnknownRecord) =>
  extractOutlineKey(item[field], item[volume])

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
  outlineCreates: outlined('title', 'volume'),
  outlineUpdates: outlined('matchTitle', 'matchVolume'),
})

const isBlank = (value: unknown) => value === '' || (Array.isArray(value) && value.length === 0)

/** The proposal with what `later` says of its items. All else stays, as the very records that they are. */
function withCorrections(proposal: GlobalAssistantProposal, later: GlobalAssistantProposal): GlobalAssistantProposal {
  // What the user pasted is the user's word.
  const isKept = (list: string) => list.startsWith('outline') && isRawEpisodeOutlineProposal(proposal)
  const lists = ITEM_NAMES.filter(([list]) => !isKept(list)).map(([list, nameOf]) => {
    const corrections = groupBy(recordList(asRecord(later)[list]), nameOf)
    const items = recordList(asRecord(proposal)[list]).map((item) => {
      const said = nameOf(item) && corrections.get(nameOf(item))
      if (!said) return item
      const fields = said.flatMap((one) => Object.entries(one).filter(([, value]) => !isBlank(value)))
      return { ...item, ...Object.fromEntries(fields) }
    })
    return [list, items]
  })
  return { ...proposal, ...Object.fromEntries(lists) }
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
 * What a turn proposes joins what waits already. Of an item that waits, it is the author's correction: the old item would
 * be written back although the assistant has just agreed to the new one.
 */
export function takeInProposal(waiting: unknown, produced: unknown): GlobalAssistantProposal | null {
  const held = readProposal(asRecord(waiting))
  const given = readProposal(asRecord(produced))
  const incoming = {
    ...given,
    outlineCreates: withVolumes(given.outlineCreates, held.outlineCreates, 'title', 'volume'),
    outlineUpdates: withVolumes(given.outlineUpdates, held.outlineUpdates, 'matchTitle', 'matchVolume'),
  }
  const joined = withCorrections(incoming, incoming)
  return mergeGlobalAssistantProposals(withCorrections(held, joined), joined)
}

/** A new proposal replaces the one that it was asked in place of, and nothing that was proposed meanwhile. */
export function replaceProposal(
  made: GlobalAssistantProposal | null,
  replaced: GlobalAssistantProposal | null,
  now: GlobalAssistantProposal | null,
): GlobalAssistantProposal | null {
  if (!now) return made
  const { summary: _, ...lists } = now
  const earlier = new Set<unknown>(Object.values(replaced ?? {}).flat())
  const newOf = (items: readonly unknown[]) => items.filter((item) => !earlier.has(item))
  const added = Object.entries(lists).map(([name, items]) => [name, newOf(items)])
  const isUntouched = added.every(([, items]) => items?.length === 0)
  return isUntouched ? made : mergeGlobalAssistantProposals(made, Object.fromEntries(added))
}
