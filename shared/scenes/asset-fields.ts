// Field readers that scenes, scene families and props share.

import type { UnknownRecord } from '@shared/values'
import {
  asList,
  asRecord,
  choice,
  finiteNumber,
  recordList,
  toIsoTimestamp,
  trimmedText,
  uniqueBy,
} from '@shared/values'
import { ASSET_IMPORTANCES, type AssetImportance, type EvidenceSnippet } from './types'

/** Trimmed text. A number counts as its digits: imports hold names and ids such as 101. */
export function fieldText(value: unknown, max?: number): string {
  return trimmedText(typeof value === 'number' || typeof value === 'boolean' ? String(value) : value, max)
}

export function fieldList(value: unknown, maxItems = Number.POSITIVE_INFINITY): string[] {
  const texts: string[] = []
  for (const entry of asList(value)) {
    if (texts.length >= maxItems) break
    const text = fieldText(entry)
    if (text) texts.push(text)
  }
  return texts
}

export function normalizeAssetImportance(value: unknown): AssetImportance {
  return choice(value, ASSET_IMPORTANCES, 'minor')
}

export function readTimestamps(stored: UnknownRecord): { createdAt: string; updatedAt: string } {
  const createdAt = toIsoTimestamp(stored.createdAt)
  return { createdAt, updatedAt: stored.updatedAt ? toIsoTimestamp(stored.updatedAt) : createdAt }
}

/** The first `maxItems` passages that have both a chapter title and a snippet. */
export function readPassages<Passage extends EvidenceSnippet>(
  value: unknown,
  maxItems: number,
  read: (entry: UnknownRecord) => Passage,
): Passage[] {
  return recordList(value)
    .map(read)
    .filter(({ chapterTitle, snippet }) => chapterTitle && snippet)
    .slice(0, maxItems)
}

export function readEvidence(value: unknown, maxItems: number, snippetLength: number): EvidenceSnippet[] {
  return readPassages(value, maxItems, (entry) => ({
    chapterTitle: fieldText(entry.chapterTitle),
    snippet: fieldText(entry.snippet, snippetLength),
  }))
}

/** The records that have an id and a name, by stored order; one without a stored order counts with its position. */
export function namedRecordsInOrder(value: unknown): UnknownRecord[] {
  const named = asList(value)
    .map((entry, position) => {
      const stored = asRecord(entry)
      return { stored, id: fieldText(stored.id), order: finiteNumber(stored.sortOrder) ?? position }
    })
    .filter(({ stored, id }) => id && fieldText(stored.name))
  return uniqueBy(named, ({ id }) => id)
    .sort((a, b) => a.order - b.order)
    .map(({ stored }) => stored)
}
