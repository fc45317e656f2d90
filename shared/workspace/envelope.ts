// Readers of the members that travel with a payload beside its records.
import { ofProjects } from '@shared/chapters/chapter-key'
import { asList, asRecord, asText, finiteNumber, recordList, trimmedList, trimmedText } from '@shared/values'
import type { ExplicitCloudDelete, OverwrittenText } from './types'

export const DEFAULT_THEME = 'ocean'
/**
 * Applied to the raw list before entries are checked, so broken entries use up places too.
 */
const MAX_EXPLICIT_CLOUD_DELETES = 500

/**
 * Undefined stays apart from 0 here, whereas `readPatchSerial` turns a missing number into 0.
 */
export function readCloudSyncGeneration(payload: unknown): number | undefined {
  return finiteNumber(asRecord(payload).__cloudSyncGeneration)
}

/** A sender that knows no patches has taken none. */
export const readPatchSerial = (payload: unknown): number => finiteNumber(asRecord(payload).__patchSerial) ?? 0

export const readReceipt = (payload: unknown): string => asText(asRecord(payload).__receipt)

/** The keys of the chapters whose body is not in the payload, of all projects or of some. */
export function readColdChapterKeys(payload: unknown, takes?: (projectId: string) => boolean): Set<string> {
  // Entries become strings first, because `ofProjects` and the lookups in the set compare text
  // keys.
  const keys = asList(asRecord(payload).__coldChapterIds).map(String)
  return new Set(takes ? keys.filter(ofProjects(takes)) : keys)
}

/** The stored character counts by chapter key. */
export function readChapterWordCounts(payload: unknown): Record<string, number> {
  const counts: Record<string, number> = {}
  for (const [key, count] of Object.entries(asRecord(asRecord(payload).__chapterWordCounts))) {
    // A count of 0 is kept, but -1, NaN and the text "12" are dropped rather than converted, so a
    // reader finds no count for that chapter.
    if (typeof count === 'number' && Number.isFinite(count) && count >= 0) counts[key] = count
  }
  return counts
}

/**
 * Takes the first 500 entries and then drops those that lack one of the three ids. With 600
 * entries of which 10 among the first 500 have no `entityId`, 490 come out and the last 100 are
 * never looked at.
 */
export function readExplicitCloudDeletes(payload: unknown): ExplicitCloudDelete[] {
  return recordList(asList(asRecord(payload).__explicitCloudDeletes).slice(0, MAX_EXPLICIT_CLOUD_DELETES))
    .map((entry) => ({
      projectId: trimmedText(entry.projectId),
      entityType: trimmedText(entry.entityType),
      entityId: trimmedText(entry.entityId),
    }))
    .filter((entry) => entry.projectId && entry.entityType && entry.entityId)
}

export const readCrossedNumbers = (payload: unknown): string[] => trimmedList(asRecord(payload).__crossedNumbers)

/**
 * The values stay unknown: only the outer record is read here, so a caller must check each body
 * itself.
 */
export const readReplacedBodies = (payload: unknown): ReadonlyMap<string, unknown> =>
  new Map(Object.entries(asRecord(asRecord(payload).__replacedBodies)))

/**
 * An entry needs a project and some text, while its name may be empty. `trimmedText` is used for
 * the id alone, so the author's text goes through `asText` instead.
 */
export function readOverwrittenTexts(payload: unknown): OverwrittenText[] {
  return recordList(asRecord(payload).__overwrittenTexts)
    .map(({ projectId, name, text }) => ({ projectId: trimmedText(projectId), name: asText(name), text: asText(text) }))
    .filter(({ projectId, text }) => projectId && text)
}
