import type { AuditSeverity, DimensionScore, QualityStatus } from '@shared/ai/audit'
import type { DialogueDiagnosis } from '@shared/ai/tasks/screenplay'
import type { SourceMark } from '@shared/chapters/source-mark'
import type { EmotionBaseline, ShortDramaReviewContextSnapshot } from './basis'
import type {
  CreativeProposalStatus,
  EmotionPhase,
  RepairBundleStatus,
  ReviewAuditReason,
  ReviewBatchState,
  ReviewCategory,
  ReviewCheckMethod,
  ReviewCheckStatus,
  ReviewDiagnosticStatus,
  ReviewExecutionStatus,
  ReviewFindingKind,
  ReviewFindingStatus,
  ReviewMode,
  ReviewRepairRole,
  ReviewScope,
  RewardStrength,
} from './vocabulary'

interface Timestamps {
  createdAt: string
  updatedAt: string
}

interface EpisodeReference {
  chapterId: string
  chapterTitle: string
}

/** What a card does in this episode for a problem that shows in another. */
export interface CrossChapterRepair {
  globalFindingId: string
  eventChapterId: string
  eventChapterTitle: string
  role: ReviewRepairRole
  purpose: string
  relatedChapterIds: string[]
  relatedChapterTitles: string[]
}

/** One card on one episode's text. */
export interface ShortDramaReviewFinding {
  id: string
  severity: AuditSeverity
  category: ReviewCategory
  kind: ReviewFindingKind
  status: ReviewFindingStatus
  title: string
  explanation: string
  sourceText: string
  /** Empty only for a deletion. */
  replacementText: string
  /** With `suffixText`, up to 80 characters each, it tells repeated passages apart. */
  prefixText: string
  suffixText: string
  locationHint: string
  staleReason?: string
  crossChapter?: CrossChapterRepair
  origin?: 'story-ai' | 'language-ai' | 'filmability-ai' | 'deterministic' | 'dialogue-doctor'
  repairBundleId?: string
  originDiagnosticId?: string
  candidateId?: string
  sourceSnapshotHash?: string
  patchOperation?: unknown
}

export interface DialogueDoctorReport {
  artifactId: string
  dimensions: DialogueDiagnosis['dimensions']
  reportMarkdown: string
  importedFindingCount: number
  suppressedFindingCount: number
  suppressionNotes: string[]
  updatedAt: string
}

/** The review of one episode. */
export interface ChapterReviewSession extends Timestamps {
  projectId: string
  chapterId: string
  /** Of the text that was reviewed. */
  sourceContentHash: SourceMark
  /** Of the text that the verdict holds for: the reviewed one, with the cards that were accepted. */
  lastObservedContentHash: SourceMark
  qualityStatus: QualityStatus
  dimensionScores: DimensionScore[]
  findings: ShortDramaReviewFinding[]
  /** Candidates were dropped for a cap. */
  truncated: boolean
  reviewScope?: ReviewScope
  reviewMode?: ReviewMode
  reviewBatchId?: string
  reviewContextSnapshot?: ShortDramaReviewContextSnapshot
  reviewContextSummary?: Pick<ShortDramaReviewContextSnapshot, 'userFocus' | 'protectedCreativeDecisions'>
  /** The version saved before the first card was accepted. */
  snapshotVersionId?: string
  dialogueDoctorReport?: DialogueDoctorReport
}

interface CheckFields {
  id: string
  label: string
  method: ReviewCheckMethod
  checkedChapterIds: string[]
  missingChapterIds: string[]
  candidateCount: number
  actionableCount: number
  diagnosticCount: number
  suppressedCount: number
}

interface LegacyReviewCheck extends CheckFields {
  status: ReviewCheckStatus
}

export interface ReviewExecutionCheck extends CheckFields {
  /** The client task id, or `local:<check id>` for a deterministic check. */
  taskId: string
  status: ReviewExecutionStatus
  validatedCount: number
  mergedCount: number
  truncated: boolean
  group?: string
  startedAt?: string
  completedAt?: string
  error?: string
}

export type ShortDramaReviewCheck = LegacyReviewCheck | ReviewExecutionCheck

export type EvidenceAnchorStatus = 'resolved' | 'ambiguous' | 'missing'

export interface ReviewEvidenceAnchor extends EpisodeReference {
  id: string
  evidence: string
  prefixText: string
  suffixText: string
  locationHint: string
  anchorStatus: EvidenceAnchorStatus
}

/** What one episode must do for a repair across episodes, and at which passage. */
export interface PlannedRepairTarget extends EpisodeReference {
  role: ReviewRepairRole
  strategy: string
  purpose: string
  anchorText: string
  factsUsed: string[]
}

export interface ReviewRepairTarget extends PlannedRepairTarget {
  anchorPrefixText: string
  anchorSuffixText: string
  anchorStatus: EvidenceAnchorStatus
}

/** A problem that spans episodes and has no single rewrite. */
export interface ShortDramaReviewDiagnostic {
  id: string
  severity: AuditSeverity
  category: ReviewCategory
  title: string
  explanation: string
  rootCause: string
  impact: string
  specialtyId?: string
  chapterIds: string[]
  chapterTitles: string[]
  evidence: ReviewEvidenceAnchor[]
  /** A repair needs new or changed facts. */
  requiresCreativeDecision: boolean
  creativeDecisionReason?: string
  status: ReviewDiagnosticStatus
  statusUpdatedAt: string
  /** Why it was dismissed. */
  disposition?: { reason: string; comment: string; updatedAt: string }
  repairTargets: ReviewRepairTarget[]
  convertedFindingIds: string[]
}

export interface ReviewRepairBundle extends Timestamps {
  id: string
  diagnosticId: string
  title: string
  rootCause: string
  strategy: string
  affectedChapterIds: string[]
  childFindingIds: string[]
  proposalId?: string
  status: RepairBundleStatus
  error?: string
}

export interface ReviewCreativeProposal extends Timestamps {
  id: string
  diagnosticId: string
  objective: string
  rationale: string
  newFacts: { fact: string; type: string; affectedChapterIds: string[] }[]
  changedExistingFacts: { before: string; after: string; affectedChapterIds: string[] }[]
  risks: string[]
  plannedEdits: { chapterId: string; purpose: string }[]
  userInstruction: string
  status: CreativeProposalStatus
}

export interface EmotionLedgerEntry extends EpisodeReference {
  phase: EmotionPhase
  entryState: string
  pressureBeat: string
  choiceOrAction: string
  payoffBeat: string
  endingState: string
  /** 0 to 10. */
  intensity: number
  rewardKind: string
  rewardStrength: RewardStrength
  unresolvedQuestion: string
  evidence: string[]
}

export interface EmotionRhythm {
  baseline: EmotionBaseline
  ledger: EmotionLedgerEntry[]
  alerts: string[]
}

/** A candidate or incident that did not become a card. */
export interface ShortDramaReviewAuditEvent extends EpisodeReference {
  id: string
  reason: ReviewAuditReason
  channel: 'merge' | 'story' | 'language' | 'filmability' | 'global' | 'renderer'
  title: string
  detail: string
  sourceText: string
  mergedIntoFindingId?: string
  /** Its passage was not found in the episode's text. */
  unverified: boolean
}

export interface ReviewBatchSummary {
  totalChapterCount: number
  completedChapterCount: number
  deterministicCompletedChapterCount: number
  aiCompletedChapterCount: number
  actionableCount: number
  diagnosticCount: number
  incompleteCheckCount: number
  candidateCount: number
  validatedCount: number
  mergedCount: number
  suppressedCount: number
}

/** The report of one review run. Schema 1 is only read. */
export interface ShortDramaReviewBatchReport extends Timestamps {
  schemaVersion: 1 | 2
  batchId: string
  projectId: string
  scope: ReviewScope
  mode: ReviewMode
  specialty?: 'dialogue-doctor'
  state: ReviewBatchState
  chapterIds: string[]
  completedChapterIds: string[]
  actionableFindingIdsByChapter: Record<string, string[]>
  summary: ReviewBatchSummary
  diagnostics: ShortDramaReviewDiagnostic[]
  /** Of earlier deep reviews: what the author has judged to be no problem. */
  dismissedBefore?: ShortDramaReviewDiagnostic[]
  checks: ShortDramaReviewCheck[]
  repairBundles: ReviewRepairBundle[]
  creativeProposals: ReviewCreativeProposal[]
  emotionRhythm?: EmotionRhythm
  auditEvents: ShortDramaReviewAuditEvent[]
  retention: { detailTruncated: boolean; retainedAuditEventCount: number; omittedAuditEventCount: number }
}

type MembersSinceSchema2 = 'actionableFindingIdsByChapter' | 'repairBundles' | 'creativeProposals'

/** A report before its defaults are filled. */
export type StoredReviewBatchReport = Omit<ShortDramaReviewBatchReport, MembersSinceSchema2> &
  Partial<Pick<ShortDramaReviewBatchReport, MembersSinceSchema2>>

export type ReviewCheckpointStage =
  'batch:snapshot' | `range:${string}` | `episode:${'story' | 'language' | 'dialogue-doctor'}`

/** The result of one stage of a run, from which the run can be resumed. */
export interface ShortDramaReviewCheckpoint extends Timestamps {
  projectId: string
  batchId: string
  /** Empty unless the stage is an episode's. */
  chapterId: string
  stage: ReviewCheckpointStage
  sourceContentHash: string
  payload: unknown
}
