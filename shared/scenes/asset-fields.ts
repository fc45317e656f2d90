// Field readers that scenes, scene families and props share.

import type { UnknownRecord } from '@shared/values'
import { asList, asRecord, choice, finiteNumber, recordList, scalarText, uniqueBy } from '@shared/values'
import { ASSET_IMPORTANCES, type AssetImportance, type EvidenceSnippet } from './types'

export function normalizeAssetImportance(value: unknown): AssetImportance {
  return choice(value, ASSET_IMPORTANCES, 'minor')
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
    chapterTitle: scalarText(entry.chapterTitle),
    snippet: scalarText(entry.snippet, snippetLength),
  }))
}

/** The records that have an id and a name, by stored order; one without a stored order counts with its position. */
export function namedRecordsInOrder(value: unknown): UnknownRecord[] {
  const named = asList(value)
    .map((entry, position) => {
      const stored = asRecord(entry)
      return { stored, id: scalarText(stored.id), order: finiteNumber(stored.sortOrder) ?? position }
    })
    .filter(({ stored, id }) => id && scalarText(stored.name))
  return uniqueBy(named, ({ id }) => id)
    .sort((a, b) => a.order - b.order)
    .map(({ stored }) => stored)
}
