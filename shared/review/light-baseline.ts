// What a light review may know of the latest deep one.
import type { ShortDramaLightReviewBaseline } from './basis'
import { executionChecksOf } from './batch-report'
import type { ShortDramaReviewBatchReport } from './types'

const MAX_ENTRIES = 300
const MAX_EVIDENCE = 3
const short = (text: string) => text.slice(0, 320)

export function buildShortDramaLightReviewBaseline(
  report: ShortDramaReviewBatchReport | null,
): ShortDramaLightReviewBaseline | undefined {
  if (report?.mode !== 'deep' || report.schemaVersion !== 2) return undefined
  const checks = executionChecksOf(report)
  const diagnostics = report.diagnostics.filter(({ status }) => status !== 'dismissed')
  const approved = report.creativeProposals.filter(({ status }) => status === 'approved')
  const facts = approved.flatMap(({ id, newFacts }) =>
    newFacts.map((one) => ({ ...one, proposalId: id, fact: short(one.fact) })),
  )
  const changedFacts = approved.flatMap(({ id, changedExistingFacts }) =>
    changedExistingFacts.map((one) => ({ ...one, proposalId: id, before: short(one.before), after: short(one.after) })),
  )
  return {
    sourceBatchId: report.batchId,
    sourceCreatedAt: report.createdAt,
    sourceUpdatedAt: report.updatedAt,
    sourceState: report.state,
    coveredChapterIds: report.completedChapterIds,
    incompleteCheckIds: checks.filter((one) => one.method === 'ai' && one.status !== 'completed').map(({ id }) => id),
    truncated:
      [diagnostics, facts, changedFacts].some(({ length }) => length > MAX_ENTRIES) ||
      diagnostics.some(({ evidence }) => evidence.length > MAX_EVIDENCE) ||
      checks.some(({ truncated }) => truncated) ||
      report.retention.detailTruncated,
    pendingDiagnostics: diagnostics.slice(0, MAX_ENTRIES).map((one) => ({
      id: one.id,
      status: one.status,
      title: one.title.slice(0, 160),
      rootCause: (one.rootCause || one.explanation).slice(0, 500),
      impact: (one.impact || one.explanation).slice(0, 500),
      chapterIds: one.chapterIds,
      evidence: one.evidence
        .slice(0, MAX_EVIDENCE)
        .map(({ chapterId, evidence }) => ({ chapterId, evidence: short(evidence) })),
    })),
    approvedFacts: facts.slice(0, MAX_ENTRIES),
    approvedChangedFacts: changedFacts.slice(0, MAX_ENTRIES),
  }
}

/**
 * What names no episode concerns them all. Which others were covered tells an episode nothing, and in a long book the
 * list would cost a third of each request.
 */
export function filterShortDramaLightReviewBaseline(
  baseline: ShortDramaLightReviewBaseline,
  chapterId: string,
): ShortDramaLightReviewBaseline {
  const concerns = (ids: readonly string[]) => ids.length === 0 || ids.includes(chapterId)
  return {
    ...baseline,
    coveredChapterIds: baseline.coveredChapterIds.filter((id) => id === chapterId),
    pendingDiagnostics: baseline.pendingDiagnostics.filter((one) => concerns(one.chapterIds)),
    approvedFacts: baseline.approvedFacts.filter((one) => concerns(one.affectedChapterIds)),
    approvedChangedFacts: baseline.approvedChangedFacts.filter((one) => concerns(one.affectedChapterIds)),
  }
}
