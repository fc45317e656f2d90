// What a range review has found, as the cross-episode diagnostics of a report.

import type { CutMark } from '@shared/ai/types'
import { resolveGenreEmotionRhythmBaseline } from '@shared/short-drama/emotion-baselines'
import { FALLBACK_GENRE_ID } from '@shared/short-drama/genre-types'
import { lastOfEach } from '@shared/values'
import { addAuditEvents, cover, findCheck } from './batch-report'
import type { RangeSpecialtyId } from './checks'
import { findDismissed } from './dismissed-problems'
import { deriveEmotionRhythmAlerts } from './emotion-alerts'
import { placeQuote, UNPLACED } from './quotations'
import { findingKey } from './range-merge'
import type { RangeFinding, RangeReviewResult } from './results'
import type { FrozenEpisode } from './resume'
import type { ReviewEvidenceAnchor, ShortDramaReviewBatchReport, ShortDramaReviewDiagnostic } from './types'
import { MAX_EMOTION_LEDGER_ENTRIES } from './vocabulary'

/**
 * Keyed by chapter id. A lookup may miss, so the readers below fall back to ids or to empty text.
 */
type Episodes = ReadonlyMap<string, FrozenEpisode>

/**
 * Built once when the module loads and handed to reports by reference, so treat it as read-only: a
 * change to one report's baseline would show in the others that fell back to it.
 */
const FALLBACK_EMOTION_BASELINE = {
  ...resolveGenreEmotionRhythmBaseline({ genreId: FALLBACK_GENRE_ID }),
  rewardUnits: [],
  userNotes: '',
}

/**
 * Turns each quote into an anchor in one episode. The candidates are the finding's own chapters
 * whose frozen text holds the quote word for word, in the order of chapterIds.
 */
function evidenceForFinding({ id, chapterIds, evidence: quotes }: RangeFinding, episodes: Episodes) {
  return quotes.map((evidence, index): ReviewEvidenceAnchor => {
    const holders = chapterIds.filter((chapterId) => episodes.get(chapterId)?.sourceText.includes(evidence))
    // A scene that comes again is quoted in the same words, once for each episode.
    const equal = quotes.flatMap((quote, at) => (quote === evidence ? at : []))
    // The nth repetition of a quote goes to the nth holder. With quotes A, B, A and A found in c1
    // and c3, the A at index 2 is second among its equals and lands in c3. Repetitions beyond the
    // holders return to the first one.
    const holder = holders[equal.indexOf(index)] ?? holders[0]
    // When no episode holds the quote, the chapter at the same index is taken, then the first
    // chapter, so that the anchor still points somewhere.
    const episode = episodes.get(holder ?? chapterIds[index] ?? chapterIds[0] ?? '')
    // More holders than repetitions leave it open which episode was meant, so the anchor is marked
    // ambiguous instead of being placed in the first.
    return {
      id: `${id}:evidence:${index}`,
      chapterId: episode?.chapterId ?? chapterIds[0] ?? '',
      chapterTitle: episode?.title ?? '',
      evidence,
      locationHint: episode?.title ?? '',
      ...(holders.length > equal.length
        ? { ...UNPLACED, anchorStatus: 'ambiguous' }
        : placeQuote(episode?.sourceText ?? '', evidence)),
    }
  })
}

/**
 * Builds a new diagnostic without touching the finding; chapterIds is copied because the
 * diagnostic lives on in the report.
 */
function diagnosticOf(finding: RangeFinding, episodes: Episodes, createdAt: string): ShortDramaReviewDiagnostic {
  const { causalRepair, explanation, chapterIds, rootCause, impact, ...judgement } = finding
  const repairTargets = (causalRepair?.repairTargets ?? []).map((target) => {
    // Each repair target is placed in its own episode, which need not be one of the finding's
    // chapters.
    const place = placeQuote(episodes.get(target.chapterId)?.sourceText ?? '', target.anchorText)
    const { prefixText: anchorPrefixText, suffixText: anchorSuffixText, anchorStatus } = place
    return { ...target, anchorPrefixText, anchorSuffixText, anchorStatus }
  })
  // An empty root cause or impact takes the explanation's words. A finding without repair targets
  // is marked as needing a creative decision, whatever the model said.
  return {
    ...judgement,
    explanation,
    rootCause: rootCause || explanation,
    impact: impact || explanation,
    chapterIds: [...chapterIds],
    chapterTitles: chapterIds.map((id) => episodes.get(id)?.title ?? id),
    evidence: evidenceForFinding(finding, episodes),
    requiresCreativeDecision: finding.requiresCreativeDecision || repairTargets.length === 0,
    status: 'open',
    // The earliest time there is, so that the author's decision wins every merge.
    statusUpdatedAt: createdAt,
    repairTargets,
    convertedFindingIds: [],
  }
}

/** Answers whether it went into a diagnostic that the report had already. */
function mergeDiagnostic({ diagnostics }: ShortDramaReviewBatchReport, next: ShortDramaReviewDiagnostic): boolean {
  // A diagnostic pushed here is found by later findings of the same review too. Merging changes
  // the held object in place and leaves its status and disposition alone.
  const held = diagnostics.find((diagnostic) => findingKey(diagnostic) === findingKey(next))
  if (!held) {
    diagnostics.push(next)
    return false
  }
  // The key joins chapter and quote, so the same words quoted from two episodes stay two anchors.
  held.evidence = lastOfEach([...held.evidence, ...next.evidence], (one) => `${one.chapterId}|${one.evidence}`)
  held.repairTargets = lastOfEach(
    [...held.repairTargets, ...next.repairTargets],
    ({ chapterId, role, anchorText }) => `${chapterId}|${role}|${anchorText}`,
  )
  // The longer explanation wins, and on equal length the held one stays.
  if (next.explanation.length > held.explanation.length) held.explanation = next.explanation
  // These assignments fill gaps and don't overwrite; a need for a creative decision, once set,
  // survives later merges.
  held.rootCause ||= next.rootCause
  held.impact ||= next.impact
  held.creativeDecisionReason ||= next.creativeDecisionReason
  held.requiresCreativeDecision ||= next.requiresCreativeDecision
  return true
}

/**
 * One resolved anchor is enough, and a finding that quotes nothing counts as validated.
 */
const isValidated = ({ evidence }: ShortDramaReviewDiagnostic) =>
  evidence.length === 0 || evidence.some(({ anchorStatus }) => anchorStatus === 'resolved')

/** Every finding becomes a diagnostic; whether its evidence stands in the text only moves the counters. */
export function applySpecialtyReviewToBatchReport(
  report: ShortDramaReviewBatchReport,
  { specialtyId, taskId, episodes }: { specialtyId: RangeSpecialtyId; taskId: string; episodes: Episodes },
  { globalReview: review, auditEvents, truncated }: RangeReviewResult & CutMark,
): void {
  // A finding that matches a problem dismissed earlier takes over that problem's status and
  // disposition. This takes effect when the diagnostic is pushed as new, since a merge copies
  // neither.
  const found = review.findings.map((finding) => {
    const diagnostic = diagnosticOf({ ...finding, specialtyId }, episodes, report.createdAt)
    const { status, disposition } = findDismissed(report, finding) ?? diagnostic
    return { ...diagnostic, status, disposition }
  })
  const validatedCount = found.filter(isValidated).length
  // This filter does the merging as well as the counting, so it must run exactly once. Three
  // findings, two of them with the same key, put two diagnostics into an empty report and count
  // one merge.
  const mergedCount = found.filter((diagnostic) => mergeDiagnostic(report, diagnostic)).length
  if (specialtyId === 'pattern-emotion-hook') {
    const baseline = review.emotionBaseline ?? FALLBACK_EMOTION_BASELINE
    const ledger = lastOfEach(review.emotionRhythmLedger ?? [], ({ chapterId }) => chapterId)
    // Alerts are derived from the full ledger, before the stored copy is cut to its maximum
    // length.
    const alerts = deriveEmotionRhythmAlerts(ledger)
    report.emotionRhythm = { baseline, ledger: ledger.slice(0, MAX_EMOTION_LEDGER_ENTRIES), alerts }
  }
  addAuditEvents(report, specialtyId, auditEvents)

  const check = findCheck(report, specialtyId)
  // Without a check for this specialty the counters are skipped, but the diagnostics, emotion data
  // and audit events are already in the report.
  if (!check) return
  check.taskId = taskId
  // The counters add up over several calls. Five findings with three validated add 2 to the
  // suppressed count, although all five went into the report.
  check.candidateCount += found.length
  check.validatedCount += validatedCount
  check.mergedCount += mergedCount
  check.suppressedCount += found.length - validatedCount
  // Recounted from the report instead of added up, because a merged finding brings no new
  // diagnostic.
  check.diagnosticCount = report.diagnostics.filter((diagnostic) => diagnostic.specialtyId === specialtyId).length
  check.truncated ||= truncated === true
  cover(report, check, report.chapterIds)
}
