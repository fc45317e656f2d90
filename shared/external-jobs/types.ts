import type { UnknownRecord } from '@shared/values'

/** Where a job of the web edition can run on this machine. */
export const EXECUTION_MODES = ['jimeng_local', 'libtv_cli', 'comfyui_local', 'ffmpeg_local'] as const

export type PlanAExecutionMode = (typeof EXECUTION_MODES)[number]

/** So begins the failure of a job whose output is made and could not be fetched. Its next run fetches it. */
export const OUTPUT_WAITS = 'The output waits to be fetched'

/** Whether this machine can run jobs of a mode. */
export type PlanAExecutors = Record<PlanAExecutionMode, boolean>

/** Names the holder of a lease. The backend refuses every token but the newest. */
export type PlanAFencingToken = string | number

/** What the page got when it claimed the job. */
export interface PlanAJob {
  jobId: string
  fencingToken: PlanAFencingToken
  /** A date-time text. */
  leaseUntil: string
  executionMode?: PlanAExecutionMode
  toolKind?: string
}

export interface PlanAExternalJobRequest {
  projectId: string
  nodeId: string
  chapterId?: string
  /** That of the job when absent, else "jimeng_local". */
  executionMode?: PlanAExecutionMode
  toolId?: string
  /** Stays the same for the same operation of the job, however often it runs. */
  operationId: string
  /** What the executor reads. Media of the project stand in it by their ids. */
  inputPayload: UnknownRecord
  billingProjectId?: string
  billingProjectName?: string
  job: PlanAJob
}

export interface PlanAInputMetadata {
  index: number
  status: 'resolved' | 'missing' | 'failed'
  inputId?: string
  role?: string
  mediaId?: string
  mimeType?: string
  byteSize?: number
  sha256?: string
  error?: string
}

export interface PlanAProcessOutcome {
  exitCode?: number | null
  signal?: string
  timedOut?: boolean
  durationMs?: number
  errorCode?: string
}

export type PlanAPhase = 'claim' | 'local_exec' | 'outbox_persist' | 'upload' | 'commit'

export type PlanAFailureClassification =
  | 'none'
  | 'confirmed_pre_submit_failure'
  | 'confirmed_lease_superseded'
  | 'confirmed_commit_rejected'
  | 'unknown_commit_outcome'

export type PlanATerminalState =
  | 'completed'
  | 'journal_quarantined'
  | 'journal_entry_skipped'
  | 'lease_expired'
  | 'lease_superseded'
  | 'committed'
  | 'cancelled'
  | 'cancel_rejected'
  | 'failed_permanent'
  | 'commit_outcome_unknown'
  | 'failed'

/** What became of one step of a job. Its texts hold no secret. */
export interface PlanADiagnostic {
  executionMode: PlanAExecutionMode
  phase: PlanAPhase
  failureClassification: PlanAFailureClassification
  inputs: PlanAInputMetadata[]
  remoteIds: PlanARemoteIds
  processOutcome: PlanAProcessOutcome
  terminalState: PlanATerminalState
  sanitizedDetail: string
  createdAt: string
  updatedAt: string
}

export interface PlanARemoteIds {
  projectId?: string
  nodeId?: string
  jobId?: string
  fencingToken?: PlanAFencingToken
  operationId?: string
  upstreamTaskId?: string
  mediaId?: string
}

export const OUTBOX_STATES = [
  'pending_upload',
  'uploaded_pending_commit',
  'committed',
  'superseded_media_preserved',
  'failed_permanent',
] as const

export type PlanAOutboxState = (typeof OUTBOX_STATES)[number]

/** One produced file on its way to the backend, as pages see it. */
export interface PlanAPublicOutboxEntry {
  entryId: string
  operationId: string
  projectId: string
  nodeId: string
  jobId: string
  executionMode: PlanAExecutionMode
  state: PlanAOutboxState
  cancelled: boolean
  mimeType: string
  byteSize: number
  mediaId?: string
  upstreamTaskId?: string
  diagnostic?: PlanADiagnostic
  createdAt: string
  updatedAt: string
}

/** It still has to be uploaded or committed. */
export function isActiveOutboxEntry({
  state,
  cancelled,
}: Pick<PlanAPublicOutboxEntry, 'state'> & { cancelled?: boolean }) {
  return !cancelled && (state === 'pending_upload' || state === 'uploaded_pending_commit')
}

/** How a job, or a retry of its output, has ended. */
export interface PlanAOutboxResult {
  state: PlanAOutboxState | 'cancelled'
  mediaId?: string
  operationId: string
  /** What the backend answered to the commit. */
  result?: unknown
}

/** The output still waits, or was refused for good. */
export interface PlanAOutboxRetryFailure {
  entryId: string
  state: PlanAOutboxState | 'cancelled'
  error: string
}

export type PlanABridgeEvent =
  | { type: 'diagnostic'; diagnostic: PlanADiagnostic }
  | { type: 'heartbeat'; jobId: string; leaseUntil: string; heartbeatSeq: number }
  | { type: 'outbox'; entry: PlanAPublicOutboxEntry }
  | {
      type: 'external-job'
      jobId: string
      state: PlanATerminalState | 'superseded_media_preserved'
      diagnostic: PlanADiagnostic
      /** With "committed", "cancelled" and "cancel_rejected": what the backend answered. */
      result?: unknown
      /** With "superseded_media_preserved". */
      mediaId?: string
    }
