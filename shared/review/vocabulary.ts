// The values that review records and review tasks use.
import { AUDIT_SEVERITIES, QUALITY_STATUSES } from '@shared/ai/audit'
import { isOneOf } from '@shared/values'

const MEBIBYTE = 1024 * 1024

export const MAX_SHORT_DRAMA_REVIEW_FINDINGS = 300
export const MAX_EMOTION_LEDGER_ENTRIES = 300
export const MAX_SHORT_DRAMA_REVIEW_BYTES = 8 * MEBIBYTE
export const MAX_SHORT_DRAMA_REVIEW_BATCH_BYTES = 32 * MEBIBYTE
/** The snapshot of a run holds the text of a whole book. */
export const MAX_SHORT_DRAMA_REVIEW_CHECKPOINT_BYTES = 128 * MEBIBYTE

export const REVIEW_DIMENSIONS = [
  '故事契约与主线',
  '人物与动机',
  '情绪与兑现',
  '节奏与钩子',
  '台词、调度与可拍性',
] as const

export const STORY_REVIEW_CATEGORIES = [
  'event-closure',
  'emotional-reward',
  'information-or-relationship',
  'hook',
  'type-fit',
  'continuity',
  'project-constraint',
] as const
export const LANGUAGE_REVIEW_CATEGORIES = ['typo', 'wording', 'punctuation', 'grammar', 'dialogue', 'format'] as const
const FILMABILITY_REVIEW_CATEGORIES = ['filmable'] as const
export const REVIEW_CATEGORIES = [
  ...STORY_REVIEW_CATEGORIES,
  ...LANGUAGE_REVIEW_CATEGORIES,
  ...FILMABILITY_REVIEW_CATEGORIES,
] as const

const REVIEW_FINDING_KINDS = ['replace', 'diagnostic'] as const
const REVIEW_FINDING_STATUSES = ['pending', 'accepted', 'stale', 'ignored'] as const
export const REVIEW_REPAIR_ROLES = [
  'setup',
  'trigger',
  'capability',
  'motivation',
  'escalation',
  'event-adjustment',
  'consequence',
  'payoff',
] as const
export const REVIEW_SCOPES = ['chapter', 'ten-chapters', 'full-book'] as const
export const REVIEW_MODES = ['standard', 'deep'] as const
export const REVIEW_CHECK_METHODS = ['deterministic', 'ai'] as const
export const EMOTION_PHASES = ['setup', 'escalation', 'payoff', 'new-pressure', 'plateau'] as const
export const REWARD_STRENGTHS = ['none', 'small', 'medium', 'major'] as const

export const SHORT_DRAMA_REVIEW_BATCH_STATES = ['running', 'completed', 'partial-failure', 'stopped', 'failed'] as const
/** Of the older report layout, and of the checks that a model reports about itself. */
export const SHORT_DRAMA_REVIEW_CHECK_STATUSES = ['complete', 'partial', 'not-applicable'] as const
export const SHORT_DRAMA_REVIEW_EXECUTION_STATUSES = [
  'pending',
  'running',
  'recovering',
  'completed',
  'failed',
  'cancelled',
] as const
export const SHORT_DRAMA_REVIEW_DIAGNOSTIC_STATUSES = [
  'open',
  'acknowledged',
  'deferred',
  'dismissed',
  'converted',
] as const
export const SHORT_DRAMA_REVIEW_REPAIR_BUNDLE_STATUSES = [
  'planning',
  'awaiting-approval',
  'generating-findings',
  'ready',
  'partially-applied',
  'resolved',
  'dismissed',
] as const
export const SHORT_DRAMA_REVIEW_CREATIVE_PROPOSAL_STATUSES = ['pending', 'approved', 'rejected'] as const

export const MERGED_AUDIT_REASONS = ['duplicate', 'merged', 'overlap'] as const
export const SUPPRESSED_AUDIT_REASONS = [
  'budget-limit',
  'ambiguous-anchor',
  'invalid-anchor',
  'non-actionable-format',
  'invalid-output',
] as const
export const SHORT_DRAMA_REVIEW_AUDIT_REASONS = [
  ...MERGED_AUDIT_REASONS,
  ...SUPPRESSED_AUDIT_REASONS,
  'specialty-failed',
  'reasoning-only',
  'empty-final-output',
  'cache-warmup-failed',
  'synthesis-skipped',
] as const

export type ReviewCategory = (typeof REVIEW_CATEGORIES)[number]
export type ReviewFindingKind = (typeof REVIEW_FINDING_KINDS)[number]
export type ReviewFindingStatus = (typeof REVIEW_FINDING_STATUSES)[number]
export type ReviewRepairRole = (typeof REVIEW_REPAIR_ROLES)[number]
export type ReviewScope = (typeof REVIEW_SCOPES)[number]
export type ReviewMode = (typeof REVIEW_MODES)[number]
export type ReviewCheckMethod = (typeof REVIEW_CHECK_METHODS)[number]
export type EmotionPhase = (typeof EMOTION_PHASES)[number]
export type RewardStrength = (typeof REWARD_STRENGTHS)[number]
export type ReviewBatchState = (typeof SHORT_DRAMA_REVIEW_BATCH_STATES)[number]
export type ReviewCheckStatus = (typeof SHORT_DRAMA_REVIEW_CHECK_STATUSES)[number]
export type ReviewExecutionStatus = (typeof SHORT_DRAMA_REVIEW_EXECUTION_STATUSES)[number]
export type ReviewDiagnosticStatus = (typeof SHORT_DRAMA_REVIEW_DIAGNOSTIC_STATUSES)[number]
export type RepairBundleStatus = (typeof SHORT_DRAMA_REVIEW_REPAIR_BUNDLE_STATUSES)[number]
export type CreativeProposalStatus = (typeof SHORT_DRAMA_REVIEW_CREATIVE_PROPOSAL_STATUSES)[number]
export type ReviewAuditReason = (typeof SHORT_DRAMA_REVIEW_AUDIT_REASONS)[number]

export const isShortDramaReviewSeverity = (value: unknown) => isOneOf(value, AUDIT_SEVERITIES)
export const isShortDramaReviewQualityStatus = (value: unknown) => isOneOf(value, QUALITY_STATUSES)
export const isShortDramaReviewCategory = (value: unknown) => isOneOf(value, REVIEW_CATEGORIES)
export const isShortDramaLanguageReviewCategory = (value: unknown) => isOneOf(value, LANGUAGE_REVIEW_CATEGORIES)
export const isShortDramaFilmabilityReviewCategory = (value: unknown) => isOneOf(value, FILMABILITY_REVIEW_CATEGORIES)
export const isShortDramaReviewFindingKind = (value: unknown) => isOneOf(value, REVIEW_FINDING_KINDS)
export const isShortDramaReviewFindingStatus = (value: unknown) => isOneOf(value, REVIEW_FINDING_STATUSES)
export const isShortDramaReviewRepairRole = (value: unknown) => isOneOf(value, REVIEW_REPAIR_ROLES)

export const REPAIR_ROLE_LABELS: Record<ReviewRepairRole, string> = {
  setup: '前置铺垫',
  trigger: '当前触发',
  capability: '行动条件',
  motivation: '动机铺垫',
  escalation: '冲突升级',
  'event-adjustment': '行为降级/调整',
  consequence: '后果承接',
  payoff: '伏笔兑现',
}

export function repairRoleLabel(role: unknown): string {
  return isShortDramaReviewRepairRole(role) ? REPAIR_ROLE_LABELS[role] : '跨集因果'
}

export const REPAIR_BUNDLE_STATUS_LABELS: Record<RepairBundleStatus, string> = {
  planning: '等待完善',
  'awaiting-approval': '等待方案审批',
  'generating-findings': '正在生成分集子卡',
  ready: '子卡已就绪',
  'partially-applied': '部分子卡已生成',
  resolved: '已解决',
  dismissed: '已关闭',
}
