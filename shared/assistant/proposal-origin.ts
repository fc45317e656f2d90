import { aliasesInTags } from '@shared/characters/aliases'
import { asText, idText, isRecord, recordList, scalarText, type UnknownRecord, uniqueId } from '@shared/values'
import { findNamed, findOutlineByTitle } from './named-records'
import type { SettingProposalDraft } from './proposals'

/** Where the records stand that an item of these lists changes: in a workspace, and in the context of a request. */
const CHANGED = {
  constraintCreates: 'projectConstraints',
  worldviewUpdates: 'worldviewEntries',
  characterUpdates: 'characters',
  characterDeletes: 'characters',
  organizationUpdates: 'organizations',
  outlineUpdates: 'outlineItems',
} as const
const CHANGED_LISTS = new Map<string, keyof KnownWorks>(Object.entries(CHANGED))
/** With them goes what somebody has written. */
const TEXTS_OF_DELETED = ['role', 'description']

type KnownWorks = { [List in (typeof CHANGED)[keyof typeof CHANGED]]?: unknown }

function recordsMeant(item: UnknownRecord, records: readonly UnknownRecord[]): UnknownRecord[] {
  const entries = records.map((record) => ({
    record,
    title: scalarText(record.name ?? record.title),
    aliases: aliasesInTags(recordList(record.tags).map(({ label }) => ({ label: asText(label) }))),
  }))
  const found = item.matchName
    ? findNamed(entries, scalarText(item.matchName))
    : entries.filter((entry) => findOutlineByTitle([entry], scalarText(item.matchTitle ?? item.title)))
  return found.map(({ record }) => record)
}

function knownTo(list: string, item: UnknownRecord, works: KnownWorks) {
  const changed = CHANGED_LISTS.get(list)
  if (!changed) return {}
  const fields = list === 'characterDeletes' ? TEXTS_OF_DELETED : Object.keys(item)
  const known = recordsMeant(item, recordList(works[changed])).map((record) => {
    const held = fields.filter((field) => record[field] !== undefined).map((field) => [field, record[field]])
    return [idText(record.id), Object.fromEntries(held)]
  })
  return { known: Object.fromEntries(known) }
}

/** The lists of a proposal, with what their items need later on: who asked for them, and of which records they speak. */
export function withOrigin<Lists extends Partial<SettingProposalDraft>>(
  proposal: Lists,
  replyId: string,
  works: KnownWorks,
): Lists {
  const requestId = replyId || uniqueId('request')
  const marked = Object.entries(proposal).map(([list, items]) => [
    list,
    Array.isArray(items)
      ? items.map((item: unknown) => (isRecord(item) ? { ...item, requestId, ...knownTo(list, item, works) } : item))
      : items,
  ])
  return { ...proposal, ...Object.fromEntries(marked) }
}
