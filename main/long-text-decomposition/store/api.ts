// The operations of the job database. Each takes one record, and each that writes is one transaction.
import type { AssetExtractionType } from '@shared/extraction/types'
import type { LongTextModelSnapshot } from '@shared/long-text-decomposition/model-snapshot'
import type {
  LongTextAccess,
  LongTextAttemptDiagnostic,
  LongTextAttemptRecord,
  LongTextChunk,
  LongTextChunking,
  LongTextClaim,
  LongTextConfiguration,
  LongTextEventRecord,
  LongTextJobSummary,
  LongTextModels,
  LongTextPage,
  LongTextPaging,
  LongTextResultRecord,
  LongTextResultRef,
  LongTextScope,
  LongTextSourceIndex,
  LongTextUnitInput,
  LongTextUnitRecord,
  LongTextUnitSpec,
  LongTextUsage,
} from '@shared/long-text-decomposition/records'
import type { LongTextSourceChapter } from '@shared/long-text-decomposition/source-chapter'
import type { TargetedAssetInput, TargetedAssetLocation } from '@shared/long-text-decomposition/targeted-asset'
import type {
  LongTextActivity,
  LongTextDiagnosticPhase,
  LongTextGoal,
  LongTextPhase,
} from '@shared/long-text-decomposition/vocabulary'
import type { UnknownRecord } from '@shared/values'

export interface LongTextJobDefinition {
  projectId: string
  title?: string
  scope: LongTextScope
  goals: readonly LongTextGoal[]
  source: { revision: string; chapters: readonly LongTextSourceChapter[] }
  models: LongTextModels
  configuration?: LongTextConfiguration
  maxAttempts?: number
  chunking?: Partial<LongTextChunking>
}

type Access = LongTextAccess
type Scoped = Access & { scope: LongTextScope }
type UnitAccess = Access & { unitId: string }
type Summary = LongTextJobSummary

/** What every write of an attempt carries. It is refused once the job's generation has moved on. */
export type LongTextFence = UnitAccess & { attemptId: string; generation: number }

export interface LongTextDiagnosticInput {
  phase: LongTextDiagnosticPhase
  code: string
  message: string
  details?: readonly string[]
  rawText?: string
  data?: unknown
}

export interface LongTextFailure {
  message: string
  code?: string
  retryable?: boolean
  submissionUnknown?: boolean
  /** The cloud did not accept the request. That costs no attempt, and nothing more is claimed until a resume. */
  interrupted?: boolean
  usage?: LongTextUsage
  diagnostic?: LongTextDiagnosticInput
}

export interface LongTextUnitSource {
  chunks: LongTextChunk[]
  results: LongTextResultRecord[]
  input: LongTextUnitInput | null
}

export type LongTextReadingPart = UnknownRecord & { stagedPartId: string }

export interface LongTextPublicationReceipt {
  publicationId: string
  resultId: string
  target: string
  targetRevision: string
  committedAt: string
}

export interface LongTextStoreApi {
  createJob(input: LongTextJobDefinition): Summary
  getSummary(input: Access): Summary
  /** Reading takes the job's user, organization and team; writing its login as well. */
  authorize(input: Scoped & { readOnly?: boolean }): Summary
  listJobs(input: { projectId: string } & LongTextPaging): LongTextPage<Summary>
  getSourceIndex(input: Access): LongTextSourceIndex
  validateSource(input: Access & { chapters: readonly LongTextSourceChapter[] }): {
    matches: boolean
    hash: string
    expectedHash: string
  }
  /** Whether a reference work still is the text that the job reads, wherever its chapters would begin today. */
  isReadFrom(input: Access & { text: string }): boolean
  locateAssets(input: {
    projectId: string
    chapters: readonly LongTextSourceChapter[]
    request: TargetedAssetInput
  }): TargetedAssetLocation
  expandTargetedReading(input: Access & { aliases: readonly string[] }): Summary

  /** For what is sent from now on. Neither limit is raised. */
  lowerModelLimits(input: Access & Required<Pick<LongTextModelSnapshot, 'contextWindow' | 'maxOutputTokens'>>): null
  resume(input: Scoped & { retryUnknown?: boolean }): Summary
  addUnits(input: Access & { units: readonly LongTextUnitSpec[]; phase?: LongTextPhase }): Summary
  /** `skips`: the chapters that a reading block lacks are read one by one, and a single one is left out. */
  retryUnit(input: Scoped & { unitId: string; allowUnknownRetry?: boolean; skips?: boolean }): Summary
  replaceUnsentIntegration(
    input: UnitAccess & { units: readonly LongTextUnitSpec[]; replacementUnitId: string },
  ): Summary

  claim(input: Scoped & { leaseMs?: number }): LongTextClaim | null
  prepareDispatch(input: Access & { limit?: number }): Summary
  /** With the coordinator's fence. Null: the child is done. */
  claimDispatchedUnit(input: LongTextFence & { childId: string }): LongTextClaim | null

  getUnit(input: UnitAccess): LongTextUnitRecord
  /** With `managedBy`, only the children of that coordinator or reading block. */
  listUnits(input: Access & LongTextPaging & { managedBy?: string }): LongTextPage<LongTextUnitRecord>
  getUnitInput(input: UnitAccess & { omitResults?: boolean }): LongTextUnitSource
  listAttempts(input: Access & LongTextPaging & { unitId?: string }): LongTextPage<LongTextAttemptRecord>
  getAttemptDiagnostic(input: Access & { attemptId: string }): LongTextAttemptDiagnostic | null

  /** Only the first times are kept; a `requestSentAt` of null takes the mark back. */
  setAttemptState(
    input: LongTextFence & {
      state: LongTextActivity
      requestId?: string
      requestSentAt?: string | null
      firstTokenAt?: string
    },
  ): Summary
  recordAttemptUsage(input: LongTextFence & { usage: LongTextUsage }): Summary
  /** Refuses the result of a coordinator whose children are not all done. */
  stageResult(input: LongTextFence & { data: unknown; usage?: LongTextUsage }): {
    resultId: string
    attemptId: string
    stagedAt: string
  }
  commitResult(input: LongTextFence): LongTextResultRecord
  retryCommit(input: UnitAccess): LongTextResultRecord
  /** A coordinator is tried again only while one of its children waits, or none is unfinished. */
  failAttempt(input: LongTextFence & LongTextFailure): Summary

  getReadingParts(input: Access & { checkpointId: string }): LongTextReadingPart[]
  stageReadingPart(
    input: LongTextFence & { checkpointId: string; partId: string; data: unknown },
  ): LongTextReadingPart[]
  saveReadingCheckpoint(input: LongTextFence & { checkpointId: string; data: unknown }): LongTextResultRecord
  /** `getReadingParts` of the unit answers the newest, in every later attempt. */
  keepProgress(input: LongTextFence & { data: unknown }): null
  /** What the same models have judged in the account's latest job with the same text and goals, or null. */
  getLentRegistry(input: Access): unknown

  pause(input: Access): Summary
  finishPause(input: Access): Summary
  cancel(input: Access): Summary
  recover(input: Access): Summary
  block(input: Access & { error: string }): Summary
  finish(input: Access & { status?: 'awaiting_review' | 'completed' }): Summary
  /** Removes the project's jobs with their sources. */
  deleteProject(input: { projectId: string }): null

  listResults(input: Access & LongTextPaging): LongTextPage<LongTextResultRef>
  getResult(input: Access & { resultId: string }): LongTextResultRecord
  listEvents(input: Access & { afterSequence?: number; limit?: number }): LongTextPage<LongTextEventRecord>
  recordPublication(input: Access & Omit<LongTextPublicationReceipt, 'committedAt'>): LongTextPublicationReceipt
  getPublication(input: Access & { publicationId: string; target: string }): LongTextPublicationReceipt | null
  acknowledgeReview(input: Scoped & { assetType: AssetExtractionType; resultId: string }): Summary
}

export type LongTextStoreMethod = keyof LongTextStoreApi
export type LongTextStoreInput<Method extends LongTextStoreMethod> = Parameters<LongTextStoreApi[Method]>[0]
type LongTextStoreOutput<Method extends LongTextStoreMethod> = ReturnType<LongTextStoreApi[Method]>

/** The store as it is reached from another thread or process. */
export type LongTextStoreCall = <Method extends LongTextStoreMethod>(
  method: Method,
  input: LongTextStoreInput<Method>,
) => Promise<LongTextStoreOutput<Method>>

/** The worker's side, for `createWorkerClient`. Nothing is answered after `__close`. */
export type LongTextStorageWorkerApi = LongTextStoreApi & { __close(): null }
