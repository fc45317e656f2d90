// Reads and judges the reply of an episode's audit.
import {
  AUDIT_FAILURE_CATEGORY,
  type AuditIssue,
  type AuditTaskResult,
  type ChapterAuditResult,
  type DeterministicCheck,
  type DimensionScore,
  normalizeAuditPass,
  readScore,
  readSeverity,
  readVerdict,
  resolveQualityStatus,
  type ShortDramaDeterministicReport,
  VALID_CONFLICT_TYPES,
  worstVerdict,
} from '@shared/ai/audit'
import { extractJsonObject } from '@shared/ai/extract-json'
import { readRecords } from '@shared/ai/reply-values'
import { isShortDramaReviewQualityStatus } from '@shared/review/vocabulary'
import {
  asList,
  asRecord,
  choice,
  finiteNumber,
  isRecord,
  recordList,
  scalarText,
  type UnknownRecord,
} from '@shared/values'

const MISSING_AUDIT = '缺少 audit 对象，无法确认剧本格式是否合格。'

/** An issue without a category or a hint stays, so that the model is asked to complete it. */
function readIssues(value: unknown): AuditIssue[] {
  const withCategory = (issue: UnknownRecord) => ({ category: 'format', ...issue })
  const given = asList(value).flatMap((issue) =>
    isRecord(issue) ? issue : readRecords([issue], 'ref', 'hint').map(withCategory),
  )
  return recordList(given).map(({ severity, category, ref, hint }) => ({
    severity: readSeverity(severity),
    category: scalarText(category),
    ref: scalarText(ref),
    hint: scalarText(hint),
  }))
}

function readChecks(value: unknown): DeterministicCheck[] {
  return recordList(value).flatMap((check) => {
    const id = scalarText(check.id)
    const label = scalarText(check.label)
    const severity = readSeverity(check.severity)
    return id && label
      ? { id, label, passed: Boolean(check.passed), hits: finiteNumber(check.hits) ?? 0, severity }
      : []
  })
}

function readReport(value: unknown): ShortDramaDeterministicReport | undefined {
  const { qualityStatus, ...report } = asRecord(value)
  const profileId = scalarText(report.profileId)
  const profileName = scalarText(report.profileName)
  if (!profileId || !profileName || !isShortDramaReviewQualityStatus(qualityStatus)) return undefined
  return {
    profileId,
    profileName,
    pass: Boolean(report.pass),
    qualityStatus,
    issues: readIssues(report.issues),
    metrics: asRecord(report.metrics),
    checks: readChecks(report.checks),
  }
}

function readScores(value: unknown): DimensionScore[] {
  return recordList(value).flatMap((entry) => {
    const dimension = scalarText(entry.dimension)
    const score = readScore(entry.score)
    if (!dimension || score === undefined) return []
    return { dimension, score, comment: scalarText(entry.comment) }
  })
}

function failedAudit(reason: string): ChapterAuditResult {
  return {
    pass: false,
    wordCount: 0,
    issues: [{ severity: 'critical', category: AUDIT_FAILURE_CATEGORY, ref: '', hint: reason }],
    qualityStatus: 'fail',
    dimensionScores: [],
  }
}

export function normalizeEpisodeAudit(reply: string): AuditTaskResult {
  const data = extractJsonObject(reply)
  // Models often leave out the wrapper.
  const audit = data.audit ?? ('pass' in data || Array.isArray(data.issues) ? data : undefined)
  if (!isRecord(audit)) return { audit: failedAudit(MISSING_AUDIT) }
  const issues = readIssues(audit.issues)
  const claimed = readVerdict(audit.qualityStatus)
  const pass = normalizeAuditPass(audit.pass ?? claimed, issues)
  const qualityStatus = worstVerdict([claimed ?? resolveQualityStatus(issues), pass ? 'pass' : 'needs-revision'])
  return {
    audit: {
      pass: pass && qualityStatus !== 'fail',
      wordCount: finiteNumber(audit.wordCount) ?? 0,
      issues,
      qualityStatus,
      genreProfileId: scalarText(audit.genreProfileId) || undefined,
      deterministicReport: readReport(audit.deterministicReport),
      dimensionScores: readScores(audit.dimensionScores),
      repairAttempted: Boolean(audit.repairAttempted),
      repairPassed: Boolean(audit.repairPassed),
      conflictType: choice(scalarText(audit.conflictType), VALID_CONFLICT_TYPES, undefined),
    },
  }
}

/** Not what the studio itself says of an answer without an audit. */
export const auditTexts = ({ audit }: AuditTaskResult): string[] =>
  audit.issues.flatMap(({ category, hint }) => (category === AUDIT_FAILURE_CATEGORY ? [] : hint))

/** Only what reading the reply can leave wrong: it has given every other member its shape. */
export function describeEpisodeAuditErrors({ audit }: AuditTaskResult): string[] {
  const errors = audit.wordCount < 0 ? ['audit.wordCount 必须是大于等于 0 的数字'] : []
  for (const [index, { category, hint }] of audit.issues.entries()) {
    if (!category) errors.push(`audit.issues[${index}].category 不能为空`)
    if (!hint) errors.push(`audit.issues[${index}].hint 不能为空`)
  }
  return errors
}
