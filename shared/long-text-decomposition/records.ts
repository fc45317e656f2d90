// What the job database answers, and so what the runtime, the host and the pages know of a job.
import type { AdaptationChapter } from '../adaptation/chapter-index'
import type { KnownCards } from '../extraction/known-cards'
import type { AssetExtractionRecord, AssetExtractionType } from '../extraction/types'
import type { AssetExtractionMode } from '../extraction/view'
import type { UnknownRecord } from '../values'
import type { LongTextModelSnapshot } from './model-snapshot'
import type { TargetedAssetInput } from './targeted-asset'
import type {
  LongTextAttemptState,
  LongTextDiagnosticPhase,
  LongTextEventKind,
  LongTextGoal,
  LongTextJobStatus,
  LongTextModelRole,
  LongTextPhase,
  LongTextUnitKind,
  LongTextUnitStatus,
} from './vocabulary'

/** Whose job it is. `sessionGeneration` changes at every login, logout and change of team. */
export interface LongTextScope {
  userId: string
  organizationId?: string | null
  teamId?: string | null
  sessionGeneration: string
}

export interface LongTextAccess {
  projectId: string
  jobId: string
}

export interface LongTextChunking {
  maxCharacters: number
  overlapCharacters: number
}

/** A reference text in the coordinates of the adaptation page. */
export interface LongTextLegacySource {
  hash: string
  chapters: AdaptationChapter[]
}

/** Frozen with the job. Members that are not named here are material for its prompts. */
export interface LongTextConfiguration extends UnknownRecord {
  workflowVersion?: string
  sourceVolumeVersion?: number
  reuseReadingResults?: boolean
  chunking?: LongTextChunking
  expectedSourceHash?: string
  referenceWorkId?: string
  /** Given by the later steps of an adaptation, which keeps its chapters. */
  legacySource?: LongTextLegacySource
  adaptationTask?: string
  assetExtractionMode?: AssetExtractionMode
  targetedAsset?: TargetedAssetInput
  /** Of the project, when the job was made. */
  knownCards?: KnownCards
  targetedSearchedAliases?: string[]
  targetedExpansionRounds?: number
  /** Whether its author pays for many more chapters than he was told of. */
  targetedConsent?: 'asked' | 'given' | 'refused'
  /** The id of the result that the user has taken over. */
  reviewAcknowledged?: Partial<Record<AssetExtractionType, string>>
}

export type LongTextModels = Record<LongTextModelRole, LongTextModelSnapshot>

export interface LongTextUsage {
  inputTokens?: number
  cachedInputTokens?: number
  outputTokens?: number
  reasoningTokens?: number
  cost?: number
  currency?: string
}

/** Superseded units are not counted. */
export type LongTextCounts = Record<
  'total' | 'pending' | 'active' | 'saved' | 'failed' | 'interrupted' | 'unknown' | 'cancelled',
  number
>

export interface LongTextJobSummary {
  id: string
  projectId: string
  title: string
  engineVersion: number
  status: LongTextJobStatus
  phase: LongTextPhase
  generation: number
  revision: number
  source: { id: string; revision: string; hash: string; chapterCount: number; characterCount: number }
  goals: LongTextGoal[]
  models: LongTextModels
  configuration: LongTextConfiguration
  maxAttempts: number
  counts: LongTextCounts
  usage: LongTextUsage
  lastSequence: number
  createdAt: string
  updatedAt: string
  error?: string
}

export interface LongTextUnitChapter {
  id: string
  title: string
  /** From 1. */
  number: number
  chunkIds: string[]
}

export interface LongTextAssignment {
  id: string
  role: string
}

/** Planners keep members of their own here. */
export interface LongTextUnitInput extends UnknownRecord {
  /** The coordinator or reading block that alone may start the unit. */
  managedBy?: string
  /** Attempts beyond the job's limit, each asked for by the author. */
  allowedAnew?: number
  sourceChapters?: LongTextUnitChapter[]
  tansyBlock?: boolean
  checkpoints?: string[]
  chaptersPerSubmission?: number
  maxAssetsPerPart?: number
  assignments?: LongTextAssignment[]
  topic?: string
}

/** A unit as it is planned. */
export interface LongTextUnitSpec {
  id: string
  kind: LongTextUnitKind
  title: string
  modelRole?: LongTextModelRole
  /** Smaller first. */
  priority?: number
  dependsOn?: string[]
  chunkIds?: string[]
  resultIds?: string[]
  input?: LongTextUnitInput
  supersededBy?: string[]
  replacesUnitId?: string
}

export type StoredUnitSpec = LongTextUnitSpec &
  Required<Pick<LongTextUnitSpec, 'modelRole' | 'priority' | 'dependsOn' | 'chunkIds' | 'resultIds'>>

export interface LongTextUnitRecord extends StoredUnitSpec {
  jobId: string
  status: LongTextUnitStatus
  inputHash: string
  /** The attempts that count towards the limit: interrupted ones and those of unknown fate do not. */
  attemptCount: number
  updatedAt: string
  activeAttemptId?: string
  resultId?: string
  error?: string
  errorCode?: string
  /** Done without its text: a chapter that was left out, or the block that should have read it. */
  isSkipped?: boolean
}

export interface LongTextAttemptRecord {
  id: string
  jobId: string
  unitId: string
  generation: number
  number: number
  state: LongTextAttemptState
  startedAt: string
  requestId?: string
  requestSentAt?: string
  firstTokenAt?: string
  endedAt?: string
  usage?: LongTextUsage
  error?: string
  hasDiagnostic?: boolean
}

export interface LongTextResultRef {
  id: string
  jobId: string
  unitId: string
  attemptId: string
  inputHash: string
  kind: LongTextUnitKind
  createdAt: string
  publicationId: string
  reusedFrom?: { jobId: string; resultId: string }
  usage?: LongTextUsage
}

export interface LongTextResultRecord extends LongTextResultRef {
  data: unknown
}

export interface LongTextRetryFeedback {
  phase: LongTextDiagnosticPhase
  code: string
  message: string
  details: string[]
}

export interface LongTextAttemptDiagnostic extends LongTextRetryFeedback {
  attemptId: string
  jobId: string
  unitId: string
  createdAt: string
  originalBytes: number
  storedBytes: number
  truncated: boolean
  rawText?: string
  data?: unknown
}

export interface LongTextEventRecord extends LongTextAccess {
  sequence: number
  kind: LongTextEventKind
  at: string
  unitId?: string
  attemptId?: string
  data: UnknownRecord
}

export interface LongTextPaging {
  cursor?: number
  /** 50 by default, 200 at most. */
  limit?: number
}

export interface LongTextPage<Item> {
  items: Item[]
  hasMore: boolean
  nextCursor?: number
}

export interface LongTextSourceIndex {
  revision: string
  hash: string
  offsetBasis: 'chapters-joined-with-two-newlines'
  targeted?: boolean
  chapters: { id: string; title: string; number: number; startOffset: number; endOffset: number; hash: string }[]
  /** Present once everything is read; empty for a targeted job. */
  assetExtractionRecords?: AssetExtractionRecord[]
}

/** A stretch of a chapter. Offsets are the chapter's; orders count from 0. */
export interface LongTextChunk {
  id: string
  chapterId: string
  chapterTitle: string
  chapterOrder: number
  order: number
  start: number
  end: number
  hash: string
  text: string
}

export interface LongTextClaim {
  job: LongTextJobSummary
  /** A coordinator's `assignments` are those of its children that wait. */
  unit: LongTextUnitRecord
  attempt: LongTextAttemptRecord
  model: LongTextModelSnapshot
  retryFeedback?: LongTextRetryFeedback
}
