import {
  fingerprintBesideMark,
  isOfText,
  markIn,
  type Renamed,
  sourceMarkOf,
  storedMark,
} from '@shared/chapters/source-mark'
import { collapseWhitespace } from '@shared/text/plain-text'
import { asRecord, cachedFor, finiteNumber, nowIso, scalarText } from '@shared/values'
import { mergedAssetDeletions, normalizeAssetDeletions } from './deletions'
import { normalizeAssetAutoReceipts } from './receipts'
import {
  type AssetExtractionLedger,
  type AssetExtractionRecord,
  type AssetExtractionState,
  type AssetExtractionType,
  assetExtractionTypes,
} from './types'

export function createEmptyAssetExtractionState(): AssetExtractionState {
  return { characters: {}, scenes: {}, props: {} }
}

/** A book is compared for each kind of asset. */
const markOf = cachedFor((chapter: { text: string }) => sourceMarkOf(chapter.text))

/** The chapters that are new, or have changed since they were read. */
export function unreadChapters<Chapter extends { id: string; text: string }>(
  state: AssetExtractionState | undefined,
  assetType: AssetExtractionType,
  chapters: readonly Chapter[],
  renamed: Renamed,
): Chapter[] {
  return chapters.filter((chapter) => {
    const read = state?.[assetType][chapter.id]
    return !read || (read.sourceMark !== markOf(chapter) && !isOfText(markIn(read), chapter.text, renamed))
  })
}

const sourceOf = (text: string) => ({ textHash: fingerprintBesideMark(text), sourceMark: sourceMarkOf(text) })

export function buildAssetExtractionRecord(
  chapter: { id: string; title: string; text?: string },
  extractedAt = nowIso(),
): AssetExtractionRecord {
  const { id, title, text = '' } = chapter
  return {
    chapterId: id,
    chapterTitle: title,
    ...sourceOf(text),
    textLength: collapseWhitespace(text).length,
    extractedAt,
  }
}

function ledgerOf(records: readonly AssetExtractionRecord[]): AssetExtractionLedger {
  return Object.fromEntries(records.map((record) => [record.chapterId, record]))
}

export function mergeAssetExtractionRecords(
  state: AssetExtractionState | undefined,
  assetType: AssetExtractionType,
  records: readonly AssetExtractionRecord[],
): AssetExtractionState {
  const current = state ?? createEmptyAssetExtractionState()
  if (!records.length) return current
  return { ...current, [assetType]: { ...current[assetType], ...ledgerOf(records) } }
}

/** A chapter was read before its title changed, and with that no more than its heading. */
export function withRetitledText(
  state: AssetExtractionState,
  chapterId: string,
  former: string,
  text: string,
): AssetExtractionState {
  const retitled = assetExtractionTypes.flatMap((type) => {
    const record = state[type][chapterId]
    return record && isOfText(markIn(record), former)
      ? [[type, { ...state[type], [chapterId]: { ...record, ...sourceOf(text) } }] as const]
      : []
  })
  return retitled.length > 0 ? { ...state, ...Object.fromEntries(retitled) } : state
}

function normalizeLedger(value: unknown): AssetExtractionLedger {
  const records = Object.entries(asRecord(value)).map(([key, entry]): AssetExtractionRecord => {
    const stored = asRecord(entry)
    const sourceMark = storedMark(stored.sourceMark)
    return {
      chapterId: scalarText(stored.chapterId) || key.trim(),
      chapterTitle: scalarText(stored.chapterTitle),
      textHash: scalarText(stored.textHash),
      ...(sourceMark && { sourceMark }),
      textLength: finiteNumber(stored.textLength) ?? 0,
      extractedAt: scalarText(stored.extractedAt) || nowIso(),
    }
  })
  return ledgerOf(records.filter(({ chapterId, textHash }) => chapterId && textHash))
}

export function normalizeAssetExtractionState(value: unknown): AssetExtractionState {
  const stored = asRecord(value)
  const autoReceipts = normalizeAssetAutoReceipts(stored.autoReceipts)
  const deleted = normalizeAssetDeletions(stored.deleted)
  return {
    characters: normalizeLedger(stored.characters),
    scenes: normalizeLedger(stored.scenes),
    props: normalizeLedger(stored.props),
    ...(autoReceipts && { autoReceipts }),
    ...(deleted && { deleted }),
  }
}

/** Of two records of one chapter the later one stays, and this machine's when they are of one time. */
function mergeLedgers(local: unknown, remote: unknown): AssetExtractionLedger {
  const merged = normalizeLedger(remote)
  for (const [chapterId, record] of Object.entries(normalizeLedger(local))) {
    const other = merged[chapterId]
    if (!other || record.extractedAt >= other.extractedAt) merged[chapterId] = record
  }
  return merged
}

/** What two machines know of the extractions of one project. */
export function mergeAssetExtractionStatePayload(local: unknown, remote: unknown): AssetExtractionState {
  const [own, others] = [asRecord(local), asRecord(remote)]
  // Without its receipts this machine would import the results of its jobs again.
  const autoReceipts = normalizeAssetAutoReceipts({ ...asRecord(others.autoReceipts), ...asRecord(own.autoReceipts) })
  const deleted = mergedAssetDeletions(own.deleted, others.deleted)
  return {
    characters: mergeLedgers(own.characters, others.characters),
    scenes: mergeLedgers(own.scenes, others.scenes),
    props: mergeLedgers(own.props, others.props),
    ...(autoReceipts && { autoReceipts }),
    ...(deleted && { deleted }),
  }
}
