// What the review tasks answer.
import type { AuditSeverity, DimensionScore, QualityStatus } from '@shared/ai/audit'
import type { EmotionBaseline } from './basis'
import type { RangeSpecialtyId } from './checks'
import type {
  EmotionLedgerEntry,
  PlannedRepairTarget,
  ReviewCreativeProposal,
  ShortDramaReviewAuditEvent,
  ShortDramaReviewFinding,
} from './types'
import type { ReviewCategory, ReviewCheckStatus } from './vocabulary'

export interface EpisodeReview {
  qualityStatus: QualityStatus
  dimensionScores: DimensionScore[]
  findings: ShortDramaReviewFinding[]
  truncated: boolean
}

export interface ShortDramaReviewResult {
  review: EpisodeReview
  auditEvents: ShortDramaReviewAuditEvent[]
  /** What the model says it has checked. */
  checks: { id: string; status: ReviewCheckStatus }[]
}

/** A decisive action that lacks its causes, and the episodes that must supply them. */
export interface CausalRepair {
  eventChapterId: string
  eventChapterTitle: string
  eventEvidence: string
  missingLinks: string[]
  existingEvidence: { chapterId: string; chapterTitle: string; evidence: string }[]
  repairTargets: PlannedRepairTarget[]
}

export interface RangeFinding {
  id: string
  severity: AuditSeverity
  category: ReviewCategory
  title: string
  explanation: string
  chapterIds: string[]
  evidence: string[]
  rootCause: string
  impact: string
  requiresCreativeDecision: boolean
  creativeDecisionReason: string
  causalRepair?: CausalRepair
  specialtyId?: RangeSpecialtyId
}

export interface RangeReview {
  qualityStatus: QualityStatus
  summary: string
  storyContract: string
  timeline: string[]
  characterStateLedger: string[]
  relationshipLedger: string[]
  setupAndPayoffLedger: string[]
  emotionBaseline?: EmotionBaseline
  emotionRhythmLedger?: EmotionLedgerEntry[]
  findings: RangeFinding[]
  dimensionScores: DimensionScore[]
}

export interface RangeReviewResult {
  globalReview: RangeReview
  auditEvents: ShortDramaReviewAuditEvent[]
}

export interface CardInspiration {
  title: string
  explanation: string
  replacementText: string
}

export type CreativeProposalContent = Pick<
  ReviewCreativeProposal,
  'objective' | 'rationale' | 'newFacts' | 'changedExistingFacts' | 'risks' | 'plannedEdits'
>
