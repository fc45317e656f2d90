import type { EvidenceSnippet } from '@shared/scenes/types'
import { clampedNumber, recordList, trimmedText, type UnknownRecord, uniqueBy } from '@shared/values'
import type { CharacterProfileBasis, CharacterProfileGrounds } from './types'

const MAX_INFERRED_CONFIDENCE = 0.65
const MAX_EXTRACTED_EVIDENCE = 3
const BASIS_WEIGHTS: Record<CharacterProfileBasis, number> = { explicit: 2, inferred: 1, unspecified: 0 }

export function normalizeCharacterProfileEvidence(value: unknown, limit = 8): EvidenceSnippet[] {
  const evidence = recordList(value)
    .map((entry) => ({ chapterTitle: trimmedText(entry.chapterTitle, 240), snippet: trimmedText(entry.snippet) }))
    .filter((entry) => entry.chapterTitle && entry.snippet)
  return uniqueBy(evidence, (entry) => `${entry.chapterTitle}\0${entry.snippet}`).slice(0, limit)
}

/** The evidence of an extracted record. An item that names no chapter comes from the one that was being read. */
export function cleanEvidence(value: unknown, fallbackTitle = ''): EvidenceSnippet[] {
  return recordList(value)
    .map((entry) => ({
      chapterTitle: trimmedText(entry.chapterTitle) || fallbackTitle,
      snippet: trimmedText(entry.snippet),
    }))
    .filter(({ snippet }) => snippet)
    .slice(0, MAX_EXTRACTED_EVIDENCE)
}

/** The grounds of a profile that says something: without evidence it is a guess, and a guess is never sure. */
export function readProfileGrounds(profile: UnknownRecord): CharacterProfileGrounds {
  const evidence = normalizeCharacterProfileEvidence(profile.evidence)
  const isExplicit = profile.basis === 'explicit' && evidence.length > 0
  return {
    basis: isExplicit ? 'explicit' : 'inferred',
    evidence,
    confidence: clampedNumber(profile.confidence, 0, isExplicit ? 1 : MAX_INFERRED_CONFIDENCE, 0),
  }
}

/** The better grounded profile first; a tie goes to `left`. */
export function rankProfiles<T extends CharacterProfileGrounds>(left: T, right: T): [preferred: T, other: T] {
  const lead = BASIS_WEIGHTS[right.basis] - BASIS_WEIGHTS[left.basis] || right.confidence - left.confidence
  return lead > 0 ? [right, left] : [left, right]
}

export function mergeProfileGrounds(
  preferred: CharacterProfileGrounds,
  other: CharacterProfileGrounds,
): CharacterProfileGrounds {
  return {
    basis: preferred.basis,
    evidence: [...preferred.evidence, ...other.evidence],
    confidence: Math.max(preferred.confidence, other.confidence),
  }
}
