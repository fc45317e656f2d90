import { scalarText, uniqueBy } from '@shared/values'
import { readEvidence } from './asset-fields'
import type { EvidenceSnippet } from './types'

/** Unlike an identity key this keeps punctuation: it also tells chapter titles and image paths apart. */
export const normalizeSceneName = (name: string) => name.normalize('NFKC').toLowerCase().replace(/\s/g, '')

export function uniqueStrings(values: readonly unknown[], limit = 12): string[] {
  return uniqueBy(values.map((value) => scalarText(value)).filter(Boolean), normalizeSceneName).slice(0, limit)
}

export function uniqueEvidence(values: readonly EvidenceSnippet[], limit = 8): EvidenceSnippet[] {
  const passages = readEvidence(values, values.length, Number.POSITIVE_INFINITY)
  return uniqueBy(passages, (passage) => JSON.stringify(passage)).slice(0, limit)
}
