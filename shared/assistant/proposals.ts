import { asList, isRecord, trimmedText } from '@shared/values'
import type { GlobalAssistantProposal } from './types'

const RAW_OUTLINE_NOTE = /完整保留用户粘贴的(?:每集)?集纲原文|已按用户原文保留/
const RAW_OUTLINE_SUMMARY = /已按用户原文保留\s*\d+\s*条分集集纲/

/** The items stay as their producer wrote them; they are checked when the user applies them. */
function storedItems<Item>(value: unknown): Item[] {
  return asList(value).filter(isRecord) as Item[]
}

export function normalizeGlobalAssistantProposal(value: unknown): GlobalAssistantProposal | null {
  if (!isRecord(value)) return null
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

/** A proposal that keeps the user's pasted episode outlines word for word. */
export function isRawEpisodeOutlineProposal(proposal: GlobalAssistantProposal | null): boolean {
  if (!proposal) return false
  return proposal.notes.some((note) => RAW_OUTLINE_NOTE.test(note)) || RAW_OUTLINE_SUMMARY.test(proposal.summary)
}
