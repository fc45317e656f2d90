import type {
  PlanABridgeEvent,
  PlanAExecutionMode,
  PlanAExecutors,
  PlanAExternalJobRequest,
  PlanAFencingToken,
  PlanAInputMetadata,
  PlanAJob,
  PlanAOutboxResult,
  PlanAOutboxRetryFailure,
  PlanAPublicOutboxEntry,
} from '@shared/external-jobs/types'
import type { UnknownRecord } from '@shared/values'

export interface PlanAExecutorContext {
  request: PlanAExternalJobRequest
  job: PlanAJob
  operationId: string
  /** The very object that the preparation of the inputs answered: `planALocalPaths` knows its files. */
  inputPayload: UnknownRecord
  /** Its reason is a `PlanAAbort`, which says whether the output is still wanted. */
  signal: AbortSignal
  /** That of an earlier run of this operation, which was cut off. */
  trace?: string
  /** For an order that has no name of its own: keeps by what it is found again. To be awaited before it is made. */
  leaveTrace(trace: string): Promise<void>
}

export interface PlanAExecutorResult {
  /** One local file, which stays where it is: it may be uploaded only after the next start. */
  outputPath: string
  /** What the executor takes it for. The bridge looks for itself. */
  mimeType?: string
  upstreamTaskId?: string
}

/** Rejects with any error, which may carry `upstreamTaskId` and the fields of a process that has failed. */
export type PlanAExecutor = (context: PlanAExecutorContext) => Promise<PlanAExecutorResult>

export type PlanAExecutorTable = Partial<Record<PlanAExecutionMode, PlanAExecutor>>

/** What the backend and the executor know a run of a job by. */
export interface PlanAOrder {
  projectId: string
  nodeId: string
  jobId: string
  fencingToken: PlanAFencingToken
  operationId: string
  executionMode: PlanAExecutionMode
  /** What its executor has left to find it by. */
  trace?: string
}

/** Fetches what an earlier run has paid for, and orders nothing. Answers nothing when that has ordered nothing. */
export type PlanACollector = (order: PlanAOrder, signal: AbortSignal) => Promise<PlanAExecutorResult | undefined>

/** For the executors whose work goes on outside when its job has lost touch, or the studio is closed. */
export type PlanACollectorTable = Partial<Record<PlanAExecutionMode, PlanACollector>>

/** Why a job's signal aborts. */
type PlanAAbortKind = 'cancelled' | 'superseded' | 'out-of-touch' | 'closing'

export class PlanAAbort extends Error {
  override readonly name = 'AbortError'

  constructor(
    /** With the last two, what was paid for goes on outside, and is found when the job runs again. */
    readonly kind: PlanAAbortKind,
    message: string,
  ) {
    super(message)
  }
}

/** Nobody has given the output up, or makes it elsewhere. */
export function isStillWanted({ reason }: AbortSignal): boolean {
  return reason instanceof PlanAAbort && (reason.kind === 'closing' || reason.kind === 'out-of-touch')
}

export interface PlanAPreparedInputs {
  inputs: PlanAInputMetadata[]
  inputPayload: UnknownRecord
  /** Deletes the files. */
  cleanup?(): Promise<void>
}

/** Rejects with an error whose `inputs` tells which input failed. */
export type PreparePlanAInputs = (
  inputPayload: UnknownRecord,
  signal: AbortSignal,
  request: Pick<PlanAExternalJobRequest, 'projectId'>,
) => Promise<PlanAPreparedInputs>

export interface PlanASidecarBridge {
  /** Takes what a page sent. Rejects with a `PlanASidecarError`. */
  executeExternalJob(request: unknown): Promise<PlanAOutboxResult>
  cancelExternalJob(jobId: unknown): Promise<unknown>
  listUploadOutbox(): Promise<PlanAPublicOutboxEntry[]>
  retryUploadOutbox(entryId?: unknown): Promise<(PlanAOutboxResult | PlanAOutboxRetryFailure)[]>
  /** For a new start: what the last one has paid for and left comes into the outbox, once it is made. */
  collectOrders(): Promise<void>
  getCapabilities(): PlanAExecutors
  onExternalJobEvent(listener: (event: PlanABridgeEvent) => void): () => void
  /** Stops all work and resolves when the journal is on disk. Outputs that wait go on after the next start. */
  dispose(): Promise<void>
}
