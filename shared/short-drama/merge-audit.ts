import {
  type AuditIssue,
  type ChapterAuditResult,
  resolveQualityStatus,
  type ShortDramaDeterministicReport,
  worstVerdict,
} from '@shared/ai/audit'
import { finiteNumber, uniqueBy } from '@shared/values'

type RepairMeta = Pick<ChapterAuditResult, 'repairAttempted' | 'repairPassed'>

/** Findings on the same passage are one; those that name no passage differ by their advice. */
export function dedupeShortDramaIssues(issues: readonly AuditIssue[]): AuditIssue[] {
  return uniqueBy(issues, ({ severity, category, ref, hint }) =>
    [severity, category.trim(), ref.trim(), ref.trim() ? '' : hint.trim()].join('|'),
  )
}

/** The worst of three verdicts holds: the local report's, the model's, and the one that their issues give together. */
export function mergeShortDramaAuditResult(
  audit: Partial<ChapterAuditResult> | null | undefined,
  report: ShortDramaDeterministicReport,
  meta: RepairMeta = {},
): Required<ChapterAuditResult> {
  const issues = dedupeShortDramaIssues([...report.issues, ...(audit?.issues ?? [])])
  const refusal = audit?.pass === false ? (audit.qualityStatus ? 'needs-revision' : 'fail') : undefined
  const qualityStatus = worstVerdict([
    report.qualityStatus,
    audit?.qualityStatus,
    refusal,
    resolveQualityStatus(issues),
  ])
  return {
    pass: qualityStatus !== 'fail',
    wordCount: finiteNumber(audit?.wordCount) ?? 0,
    issues,
    qualityStatus,
    genreProfileId: audit?.genreProfileId || report.profileId,
    deterministicReport: report,
    dimensionScores: audit?.dimensionScores ?? [],
    repairAttempted: meta.repairAttempted ?? audit?.repairAttempted ?? false,
    repairPassed: meta.repairPassed ?? audit?.repairPassed ?? false,
    conflictType: audit?.conflictType ?? 'none',
  }
}
