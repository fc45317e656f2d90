import { trimmedText } from '@shared/values'

export const AUDIT_SEVERITIES = ['critical', 'warning', 'hint'] as const
export type AuditSeverity = (typeof AUDIT_SEVERITIES)[number]

export const QUALITY_STATUSES = ['pass', 'needs-revision', 'fail'] as const
export type QualityStatus = (typeof QUALITY_STATUSES)[number]

export const VALID_CONFLICT_TYPES = [
  'previous-ending-conflict',
  'outline-drift',
  'next-boundary-crossed',
  'none',
] as const
export type EpisodeConflictType = (typeof VALID_CONFLICT_TYPES)[number]

export interface AuditIssue {
  severity: AuditSeverity
  category: string
  /** The passage or rule concerned. */
  ref: string
  /** How to mend it. */
  hint: string
}

export interface DimensionScore {
  dimension: string
  /** 0 to 10. */
  score: number
  comment: string
}

export interface DeterministicCheck {
  id: string
  label: string
  passed: boolean
  hits: number
  severity: AuditSeverity
}

/** What can be told of an episode without a model. */
export interface ShortDramaDeterministicReport {
  profileId: string
  profileName: string
  pass: boolean
  qualityStatus: QualityStatus
  issues: AuditIssue[]
  metrics: Record<string, unknown>
  checks: DeterministicCheck[]
}

/** A chapter's audit fills the first three fields, an episode's all of them. */
export interface ChapterAuditResult {
  pass: boolean
  wordCount: number
  issues: AuditIssue[]
  qualityStatus?: QualityStatus
  genreProfileId?: string
  deterministicReport?: ShortDramaDeterministicReport
  dimensionScores?: DimensionScore[]
  repairAttempted?: boolean
  repairPassed?: boolean
  conflictType?: EpisodeConflictType
}

/** The answer of an audit task. */
export interface AuditTaskResult {
  audit: ChapterAuditResult
}

/** The category of an issue that speaks of the audit itself, and of nothing in the text. */
export const AUDIT_FAILURE_CATEGORY = 'audit-failure'

const TOLERATED_WARNINGS = 2

export function resolveQualityStatus(issues: readonly AuditIssue[]): QualityStatus {
  if (issues.some(({ severity }) => severity === 'critical')) return 'fail'
  const warnings = issues.filter(({ severity }) => severity === 'warning')
  return warnings.length > TOLERATED_WARNINGS ? 'needs-revision' : 'pass'
}

/** The model's own verdict holds; the issues decide only where it gave none. */
export function normalizeAuditPass(value: unknown, issues: readonly AuditIssue[]): boolean {
  if (typeof value === 'boolean') return value
  const word = trimmedText(value).toLowerCase()
  if (word === 'true' || word === 'false') return word === 'true'
  return resolveQualityStatus(issues) === 'pass'
}
