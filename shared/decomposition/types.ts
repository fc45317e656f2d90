/*
 * Names the data that a decomposition job passes around. What crosses a boundary is inferred from
 * the zod schemas, so a changed schema changes its type as well, while the state of the job itself
 * is declared by hand. A job holds its units by id; a submission for a unit is kept as a record,
 * which carries the output version and input revision that decide whether it still counts. The
 * imports are types only, so nothing here exists at run time.
 */
import type { z } from 'zod'
import type { AssetExtractionType } from '../extraction/types'
import type * as schemas from './schemas'

export type AssetTopic = AssetExtractionType
export type AssetCard = z.infer<typeof schemas.AssetCardSchema>
export type CardEvidence = z.infer<typeof schemas.CardEvidenceSchema>
export type AssetRegistry = z.infer<typeof schemas.AssetRegistrySchema>
export type AssetRegistryEntry = z.infer<typeof schemas.AssetRegistryEntrySchema>
export type RegistryMention = z.infer<typeof schemas.RegistryMentionSchema>
export type RegistryDecision = z.infer<typeof schemas.RegistryDecisionSchema>
/**
 * Inferred from the parsed output, so fields with a default, such as `aliases`, are always present
 * here even if the sender left them out.
 */
export type ReadingObservation = z.infer<typeof schemas.ReadingObservationSchema>
export type ReviewIssue = z.infer<typeof schemas.ReviewIssueSchema>
export type UnitSubmission = z.infer<typeof schemas.UnitSubmissionSchema>
/**
 * Picks one branch of the union by its kind: SubmissionOf<'assets'> has `topic` and `cards`.
 */
export type SubmissionOf<Kind extends UnitSubmission['kind']> = Extract<UnitSubmission, { kind: Kind }>
export type DecompositionModel = z.infer<typeof schemas.DecompositionModelSchema>
export type JobChapter = z.infer<typeof schemas.JobChapterSchema>
export type JobInput = z.infer<typeof schemas.JobInputSchema>
export type JobControl = z.infer<typeof schemas.JobControlSchema>
export type DecompositionCommand = z.infer<typeof schemas.DecompositionCommandSchema>

export type JobPhase =
  'prepare_target' | 'read' | 'registry' | 'registry_review' | 'integrate' | 'review' | 'finalize' | 'done'
type JobStatus = 'idle' | 'running' | 'stopped' | 'failed' | 'completed'
type UnitStatus = 'pending' | 'running' | 'writing' | 'done' | 'failed' | 'skipped'

export type AssetIds = Record<AssetTopic, string[]>

export interface DecompositionChunk {
  id: string
  volume?: string
  startOrder: number
  endOrder: number
  /**
   * The pieces of a split chapter each list that same chapter, so one id may turn up in several
   * chunks.
   */
  chapterIds: string[]
  /** Set when the chunk is one piece of a chapter that is too long. */
  segment?: { chapterId: string; index: number; count: number; start: number; end: number }
  estimatedTokens: number
}

export interface OutputRef {
  topic: AssetTopic
  /**
   * The singular counterpart of `topic`: characters go with character, and so on.
   */
  entityType: 'character' | 'scene' | 'prop'
  entityId: string
  /** The mutation that wrote the asset. */
  revision: string
  /** Refs of earlier versions lack it. */
  cardId?: string
}

/**
 * One piece of work within a job. Its status and attempts change as it runs, while its results are
 * kept apart, in records that point back by unit id.
 */
export interface DecompositionUnit {
  id: string
  phase: JobPhase
  kind: 'reading' | 'registry' | 'assets' | 'review' | 'coverage'
  topic?: AssetTopic
  title: string
  status: UnitStatus
  attempts: number
  attemptId?: string
  /** A record counts only while it was made for this revision. */
  inputRevision: string
  dependencies: string[]
  /** A chapter's checkpoint is never claimed: the chunk that is named here completes it. */
  managedBy?: string
  entryIds?: string[]
  outputRefs: OutputRef[]
  receiptIds: string[]
  updatedAt: string
  startedAt?: string
  finishedAt?: string
  lastError?: string
}

export interface DecompositionWarning {
  code: string
  message: string
  unitId?: string
}

export interface JobUsage {
  inputTokens?: number
  cachedInputTokens?: number
  outputTokens?: number
  attempts?: number
}

/**
 * Everything about a job except its units. The chapters of the input are left out, and its range
 * moves into `source`, beside the counts.
 */
export interface JobHead extends Omit<JobInput, 'chapters' | 'range'> {
  schemaVersion: 1
  id: string
  createdAt: string
  updatedAt: string
  mode: 'assets'
  /**
   * Records must bear this same number to count, so raising it sets aside all earlier results of
   * the job at once.
   */
  outputVersion: number
  source: { revision: string; hash: string; chapterCount: number; characterCount: number; range: JobInput['range'] }
  chunks: DecompositionChunk[]
  phase: JobPhase
  status: JobStatus
  autoContinue: boolean
  target: {
    kind: 'project-assets'
    projectId: string
    state: 'ready' | 'writing' | 'completed'
    baseRevision: number
  }
  activeAttemptId?: string
  lastError?: string
  usage?: JobUsage
  /** Only jobs of an earlier version have one. */
  repairRound?: number
  warnings?: DecompositionWarning[]
  /** By card, the author's descriptions that he has replaced with the card's. */
  replacedTexts?: Record<string, string[]>
}

/**
 * Adds the units to the head. Object keys keep the order of insertion unless they look like whole
 * numbers, so the order promised below needs ids that do not.
 */
export interface DecompositionJob extends JobHead {
  /** In the order of their planning. */
  units: Record<string, DecompositionUnit>
}

/**
 * The submission stays `unknown` until it has been checked against a schema; a record fixes it to
 * a valid one.
 */
export interface SubmissionInput<Submission = unknown> {
  jobId: string
  unitId: string
  attemptId: string
  outputVersion: number
  inputRevision: string
  submission: Submission
}

export interface DecompositionRecord extends SubmissionInput<UnitSubmission> {
  schemaVersion: 1
  /**
   * Mention ids in the registry are built from this id, so a new record for the same reading gives
   * new mention ids.
   */
  id: string
  submittedAt: string
}

/**
 * The three topics are number fields directly on the summary, beside the fields taken from the
 * head.
 */
export interface DecompositionJobSummary
  extends Pick<JobHead, 'id' | 'projectId' | 'projectTitle' | 'phase' | 'status' | 'updatedAt'>,
    Record<AssetTopic, number> {
  /**
   * There is no count for `writing`, so units in that state have to be counted under another key
   * or only in the total.
   */
  counts: Record<'total' | Exclude<UnitStatus, 'writing'>, number>
  chunks: number
  error?: string
}

export interface CoverageReport {
  complete: boolean
  missing: string[]
  counts: Record<'reading' | 'expectedReading' | AssetTopic, number>
}

export interface AssetRepairResult {
  ids: AssetIds
  /** Left alone because the author changed them. */
  skipped: number
}

export interface PackageFailure {
  error: string
  unitErrors?: Record<string, string>
}

export interface PackageResult {
  attemptId: string
  submitted: string[]
  failed: string[]
}

export interface DecompositionStepResult {
  ran: boolean
  /**
   * Either true or absent, never false.
   */
  done?: true
  advanced?: boolean
  awaitingReview?: true
  /**
   * The two shapes share no field; look for `recoveredReceipts` to tell them apart.
   */
  result?: PackageResult | { recoveredReceipts: true }
  retrying?: { message: string; delayMs: number }
}

/** What each command answers. */
export interface DecompositionResults {
  /**
   * The keys are the `operation` values of the command schema, so a new operation needs an entry
   * in both places.
   */
  models: DecompositionModel[]
  create: DecompositionJob
  list: DecompositionJobSummary[]
  'repair-assets': AssetRepairResult
  get: DecompositionJob
  /** As the job has read them. */
  chapters: JobChapter[]
  registry: AssetRegistry
  records: DecompositionRecord[]
  issues: ReviewIssue[]
  /**
   * Nothing is left to return once the job is gone.
   */
  delete: null
  run: DecompositionStepResult
  cards: AssetCard[]
  'save-registry': AssetRegistry
  'keep-text': DecompositionJob
  control: DecompositionJob
}
