import { toSimplified } from '@shared/text/script'
import { parseChineseInteger } from '@shared/text/unit-numbers'
import { clamp, trimmedText } from '@shared/values'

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
type EpisodeConflictType = (typeof VALID_CONFLICT_TYPES)[number]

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

/** The first that matches decides, so that "不严重" is no grave fault. 建议 is what pages call the middle one. */
const SEVERITY_WORDS: readonly [RegExp, AuditSeverity][] = [
  [/hint|info|minor|low|trivial|suggest|nit|提示|轻|低|不严重|可选/i, 'hint'],
  [/critical|fatal|severe|serious|major|high|block|error|严重|致命|重大|关键|高|必须|硬伤/i, 'critical'],
]

const VERDICT_WORDS: readonly [RegExp, QualityStatus][] = [
  [/^(?:pass|true|yes|ok|approve|accept|good|通过|合格|达标|可用|是$|无需|不需|未发现|没有问题)/i, 'pass'],
  [/^(?:fail|false|not?\b|reject|不|未|没|否|重写|驳回)/i, 'fail'],
]

/** A model's word for how grave a fault is. One that nobody knows counts as the middle one. */
export function readSeverity(value: unknown): AuditSeverity {
  const word = toSimplified(trimmedText(value))
  return SEVERITY_WORDS.find(([pattern]) => pattern.test(word))?.[1] ?? 'warning'
}

/** A model's verdict, as a flag or in its own words. Nothing where it gave none. */
export function readVerdict(value: unknown): QualityStatus | undefined {
  const word = typeof value === 'boolean' ? String(value) : toSimplified(trimmedText(value))
  return word ? (VERDICT_WORDS.find(([pattern]) => pattern.test(word))?.[1] ?? 'needs-revision') : undefined
}

/** From 0 to 10, also out of "7/10", "7 分" or "85/100". */
export function readScore(value: unknown): number | undefined {
  const text = String(value)
    .replace(/^[^\d：:]*[：:]\s*(?=\d)/, '')
    .replace(/^\s*([零一二两三四五六七八九十]+)/, (word) => String(parseChineseInteger(word.trim()) ?? word))
  const [, score, best = 10] = /^\s*(-?\d+(?:\.\d+)?)\s*分?\s*(?:\/\s*(\d+))?/.exec(text) ?? []
  return score === undefined ? undefined : clamp(Math.round((Number(score) * 10) / (Number(best) || 10)), 0, 10)
}

export const worstVerdict = (verdicts: readonly (QualityStatus | undefined)[]): QualityStatus =>
  QUALITY_STATUSES.findLast((status) => verdicts.includes(status)) ?? 'pass'

export function resolveQualityStatus(issues: readonly AuditIssue[]): QualityStatus {
  if (issues.some(({ severity }) => severity === 'critical')) return 'fail'
  const warnings = issues.filter(({ severity }) => severity === 'warning')
  return warnings.length > TOLERATED_WARNINGS ? 'needs-revision' : 'pass'
}

/** The model's own verdict holds; the issues decide only where it gave none. */
export function normalizeAuditPass(value: unknown, issues: readonly AuditIssue[]): boolean {
  return (readVerdict(value) ?? resolveQualityStatus(issues)) === 'pass'
}
