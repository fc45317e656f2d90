// Short ids for prompts: a stable id takes some thirty characters, in the material and again in the answer.
import { isRecord } from '../../values'
import { parseLongTextModelJson } from '../model-json'
import type { ReadingCard } from '../reading/card'
import { evidenceById } from '../reading/quotes'
import type { EntityRegistry } from './types'

const ID_FIELD = /^(?:id|entityIds?|evidenceIds?|dialogueEvidenceIds|mentionIds|(?:from|to)MentionId)$/

function translate(value: unknown, table: Map<string, string>, field = ''): unknown {
  if (typeof value === 'string') return (ID_FIELD.test(field) && table.get(value)) || value
  if (Array.isArray(value)) return value.map((entry) => translate(entry, table, field))
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, translate(member, table, key)]))
}

export type ContentWireIds = ReturnType<typeof createContentWireIds>

/** An id that is not in the table passes unchanged, and is refused by whatever checks it next. */
export function createContentWireIds(registry: EntityRegistry, cards: readonly ReadingCard[]) {
  const numbered = (mark: string, entries: readonly { id: string }[]) =>
    entries.map(({ id }, at) => [id, `${mark}${at + 1}`] as const)
  const toWire = new Map([
    ...numbered('@m', registry.mentions),
    ...numbered('@a', registry.entities),
    ...numbered('@e', [...evidenceById(cards).values()]),
  ])
  const fromWire = new Map([...toWire].map(([id, wireId]) => [wireId, id]))
  return {
    encode: (value: unknown) => translate(value, toWire),
    decode: (value: unknown) => translate(parseLongTextModelJson(value), fromWire),
    /** For a text that goes back to the model, which knows only the short ids. */
    encodeText: (text: string) => text.replace(/[a-z]+-[0-9a-f]{24}/g, (id) => toWire.get(id) ?? id),
  }
}

const isEmpty = (value: unknown) => value === '' || value === undefined || (Array.isArray(value) && !value.length)

/** Null stays: it tells the model that the card gave nothing. */
export function compactBrief(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(compactBrief)
  if (!isRecord(value)) return value
  const members = Object.entries(value).filter(([, member]) => !isEmpty(member))
  return Object.fromEntries(members.map(([key, member]) => [key, compactBrief(member)]))
}
