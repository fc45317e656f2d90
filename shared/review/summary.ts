import { finiteNumber, isOneOf } from '@shared/values'
import { isExecutionCheck } from './guards'
import type { ReviewBatchSummary, ShortDramaReviewBatchReport } from './types'
import { MERGED_AUDIT_REASONS, type ReviewCheckMethod, SUPPRESSED_AUDIT_REASONS } from './vocabulary'

/** The counters of a report. The merged and suppressed counts never fall, for the store may drop old audit events. */
export function summarizeReviewBatch(report: ShortDramaReviewBatchReport): ReviewBatchSummary {
  const checks = report.checks.filter(isExecutionCheck)
  const sumOf = (counter: 'validatedCount' | 'mergedCount' | 'suppressedCount') =>
    checks.reduce((sum, check) => sum + (finiteNumber(check[counter]) ?? 0), 0)

  function neverFalling(counter: 'mergedCount' | 'suppressedCount', reasons: readonly string[]): number {
    const events = report.auditEvents.filter(({ reason }) => isOneOf(reason, reasons))
    return Math.max(finiteNumber(report.summary[counter]) ?? 0, events.length, sumOf(counter))
  }

  function chaptersCheckedBy(method: ReviewCheckMethod): number {
    const covered = checks.filter((check) => check.method === method).map((check) => new Set(check.checkedChapterIds))
    return [...new Set(report.chapterIds)].filter((id) => covered.every((ids) => ids.has(id))).length
  }

  const actionableCount = Object.values(report.actionableFindingIdsByChapter).flat().length
  const diagnosticCount = report.diagnostics.length
  const mergedCount = neverFalling('mergedCount', MERGED_AUDIT_REASONS)
  const suppressedCount = neverFalling('suppressedCount', SUPPRESSED_AUDIT_REASONS)
  const usedCount = actionableCount + diagnosticCount + mergedCount
  return {
    totalChapterCount: report.chapterIds.length,
    completedChapterCount: report.completedChapterIds.length,
    deterministicCompletedChapterCount: chaptersCheckedBy('deterministic'),
    aiCompletedChapterCount: chaptersCheckedBy('ai'),
    actionableCount,
    diagnosticCount,
    incompleteCheckCount: checks.filter(({ status }) => status !== 'completed').length,
    candidateCount: usedCount + suppressedCount,
    validatedCount: Math.max(sumOf('validatedCount'), usedCount),
    mergedCount,
    suppressedCount,
  }
}
