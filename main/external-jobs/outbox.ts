import {
  isActiveOutboxEntry,
  type PlanABridgeEvent,
  type PlanADiagnostic,
  type PlanAFailureClassification,
  type PlanAOutboxResult,
  type PlanAOutboxRetryFailure,
  type PlanAPhase,
  type PlanATerminalState,
} from '@shared/external-jobs/types'
import { trimmedText } from '@shared/values'
import { type DiagnosticFacts, diagnostic } from './diagnostic'
import { sanitizePlanADiagnosticText } from './diagnostic-text'
import { apiError, cancelledError, PlanASidecarError } from './errors'
import type { OutboxJournal } from './journal'
import { outcomeOf, type PlanAOutboxEntry, publicOutboxEntry } from './outbox-entry'
import {
  type BillingScope,
  extractResult,
  isLeaseSupersededError,
  isRetryableStatus,
  JOBS_PATH,
  type ServiceReply,
  type ServiceRequests,
} from './service-requests'
import type { UploadOutput } from './upload'

/** After so long the account that has the job is not expected back. */
const LONGEST_WAIT_MS = 30 * 24 * 60 * 60_000

interface OutboxOptions {
  journal: OutboxJournal
  service: ServiceRequests
  upload: UploadOutput
  emit(event: PlanABridgeEvent): void
  /** Aborts when the studio closes: what is not finished then goes on after the next start. */
  lifecycle: AbortSignal
  /** The backend has the output now; a cancel of its job comes too late. */
  onCommitted(jobId: string): void
  /** The backend keeps a copy of the file. */
  discardOutput(outputPath: string): Promise<void>
  /** The job is done with it for good. */
  discardPaidOutput(outputPath: string): Promise<void>
}

interface FailureVerdict {
  phase: PlanAPhase
  failureClassification: PlanAFailureClassification
  terminalState: PlanATerminalState
}

interface Flight {
  result: Promise<PlanAOutboxResult>
  controller: AbortController
}

export type Outbox = ReturnType<typeof createOutbox>

/** A cancelled one, too: its job can be cancelled again when the backend did not hear of it. */
const isOpen = ({ state }: PlanAOutboxEntry) => isActiveOutboxEntry({ state })

/** Whether a failure is final, or leaves the output for another attempt. */
function judge(
  { state }: PlanAOutboxEntry,
  commitWasSent: boolean,
  { status, code }: PlanASidecarError,
): FailureVerdict {
  const isRefused = status >= 400 && status < 500
  const isFinal = isRefused && !isRetryableStatus(status)
  if (commitWasSent) {
    if (!isRefused || status === 408 || status === 429) {
      return {
        phase: 'commit',
        failureClassification: 'unknown_commit_outcome',
        terminalState: 'commit_outcome_unknown',
      }
    }
    const terminalState = isFinal ? 'failed_permanent' : 'failed'
    return { phase: 'commit', failureClassification: 'confirmed_commit_rejected', terminalState }
  }
  const isUpload = state === 'pending_upload'
  const isLost = isUpload && (isFinal || code === 'LOCAL_OUTPUT_UNAVAILABLE')
  return {
    phase: isUpload ? 'upload' : 'outbox_persist',
    failureClassification: 'confirmed_pre_submit_failure',
    terminalState: isLost ? 'failed_permanent' : 'failed',
  }
}

/** Brings outputs to the backend and commits them to their jobs. */
export function createOutbox(options: OutboxOptions) {
  const { journal, service, upload, emit, lifecycle, onCommitted, discardOutput, discardPaidOutput } = options
  const flights = new Map<string, Flight>()
  /** The jobs whose commit is on its way. */
  const committing = new Set<string>()

  const tellOfEntry = (entry: PlanAOutboxEntry) => emit({ type: 'outbox', entry: publicOutboxEntry(entry) })

  function assertOpen(): void {
    if (lifecycle.aborted) throw apiError(lifecycle.reason, { code: 'CLOSED', dispatched: false })
  }

  function diagnosticOf(entry: PlanAOutboxEntry, facts: Omit<DiagnosticFacts, 'executionMode' | 'ids'>) {
    const { executionMode, inputs, processOutcome } = entry
    return diagnostic({ executionMode, ids: entry, inputs, processOutcome, ...facts })
  }

  /** Writes the entry and its diagnostic together. */
  function settle(entry: PlanAOutboxEntry, changes: Partial<PlanAOutboxEntry>, found: PlanADiagnostic) {
    const settled = journal.update(entry.entryId, { ...changes, diagnostic: found })
    return journal.recordDiagnostic(found).then(() => settled)
  }

  async function uploadEntry(entry: PlanAOutboxEntry, signal: AbortSignal): Promise<void> {
    const mediaId = await upload(entry, signal)
    const uploaded = journal.update(entry.entryId, { state: 'uploaded_pending_commit', mediaId })
    await journal.persistJournal()
    tellOfEntry(uploaded)
  }

  async function sendCommit(entry: PlanAOutboxEntry, scope: BillingScope, onSent: () => void): Promise<ServiceReply> {
    const { entryId, projectId, nodeId, jobId, fencingToken, operationId, mediaId } = entry
    const body = { action: 'commit', projectId, nodeId, jobId, fencingToken, operationId, mediaId }
    function mayDispatch(): boolean {
      if (journal.get(entryId).cancelled) return false
      committing.add(jobId)
      onSent()
      return true
    }
    try {
      const reply = await service.postJson(JOBS_PATH, body, { scope, signal: lifecycle, mayDispatch })
      if (reply.parsed) return reply
      const details = { status: reply.status, code: 'INVALID_COMMIT_RESPONSE' }
      throw apiError('Commit response was not valid JSON', details)
    } finally {
      committing.delete(jobId)
    }
  }

  async function commitEntry(
    entry: PlanAOutboxEntry,
    scope: BillingScope,
    onSent: () => void,
  ): Promise<PlanAOutboxResult> {
    const reply = await sendCommit(entry, scope, onSent)
    const { jobId, outputPath } = entry
    onCommitted(jobId)
    const facts = {
      phase: 'commit',
      failureClassification: 'none',
      detail: 'Committed',
      terminalState: 'committed',
    } as const
    const found = diagnosticOf(entry, facts)
    const committed = await settle(entry, { state: 'committed' }, found)
    const result = { ...outcomeOf(committed), result: extractResult(reply.data) }
    tellOfEntry(committed)
    emit({ type: 'external-job', jobId, state: 'committed', result, diagnostic: found })
    await discardOutput(outputPath)
    await discardPaidOutput(outputPath)
    return result
  }

  async function keepSupersededMedia(entry: PlanAOutboxEntry, error: unknown): Promise<PlanAOutboxResult> {
    const found = diagnosticOf(entry, {
      phase: 'commit',
      failureClassification: 'confirmed_lease_superseded',
      detail: error,
      terminalState: 'lease_superseded',
    })
    const state = 'superseded_media_preserved'
    const kept = await settle(entry, { state }, found)
    emit({ type: 'external-job', jobId: entry.jobId, state, mediaId: entry.mediaId, diagnostic: found })
    await discardOutput(entry.outputPath)
    return outcomeOf(kept)
  }

  async function fail(entry: PlanAOutboxEntry, commitWasSent: boolean, cause: unknown): Promise<PlanASidecarError> {
    const error = cause instanceof PlanASidecarError ? cause : apiError(cause)
    const verdict = judge(entry, commitWasSent, error)
    const found = diagnosticOf(entry, { ...verdict, detail: error })
    const isFinal = verdict.terminalState === 'failed_permanent'
    const failed = await settle(entry, isFinal ? { state: 'failed_permanent' } : {}, found)
    if (isFinal) tellOfEntry(failed)
    emit({ type: 'external-job', jobId: entry.jobId, state: verdict.terminalState, diagnostic: found })
    return apiError(error, { ...error, diagnostic: found })
  }

  async function completeOutbox(entryId: string, scope: BillingScope, signal: AbortSignal): Promise<PlanAOutboxResult> {
    const entry = journal.get(entryId)
    if (!isActiveOutboxEntry(entry)) return outcomeOf(entry)
    let commitWasSent = false
    try {
      if (entry.state === 'pending_upload') await uploadEntry(entry, signal)
      assertOpen()
      const uploaded = journal.get(entryId)
      if (uploaded.cancelled) return outcomeOf(uploaded)
      return await commitEntry(uploaded, scope, () => {
        commitWasSent = true
      })
    } catch (error) {
      const now = journal.get(entryId)
      if (commitWasSent) {
        if (isLeaseSupersededError(error)) return keepSupersededMedia(now, error)
      } else if (now.cancelled) {
        throw cancelledError()
      } else if (lifecycle.aborted) throw error
      throw await fail(now, commitWasSent, error)
    }
  }

  /** There is one flight for an entry at a time, whoever asks for it. */
  function processOutbox(entry: PlanAOutboxEntry, scope: BillingScope = { projectId: entry.projectId }) {
    const { entryId } = entry
    const flying = flights.get(entryId)
    if (flying) return flying.result
    assertOpen()
    const controller = new AbortController()
    const result = completeOutbox(entryId, scope, controller.signal).finally(() => flights.delete(entryId))
    flights.set(entryId, { result, controller })
    return result
  }

  /** Somebody else may be signed in by now, who has no such job and must not get its output. It waits for its owner. */
  async function assertOwnJob({ projectId, nodeId, jobId, fencingToken, createdAt }: PlanAOutboxEntry): Promise<void> {
    if (Date.parse(createdAt) + LONGEST_WAIT_MS < Date.now()) return
    const body = { action: 'heartbeat', projectId, nodeId, jobId, fencingToken }
    try {
      await service.postJson(JOBS_PATH, body, { scope: { projectId }, signal: lifecycle })
    } catch (error) {
      // Whatever else is wrong shows on the output's own way.
      if (error instanceof PlanASidecarError && error.status === 404) {
        throw apiError('The job is not one of the account that is signed in', { status: 403, dispatched: false })
      }
    }
  }

  async function retryOutbox(entry: PlanAOutboxEntry): Promise<PlanAOutboxResult> {
    if (isActiveOutboxEntry(entry) && !flights.has(entry.entryId)) await assertOwnJob(entry)
    return processOutbox(entry)
  }

  async function retryEntry(entry: PlanAOutboxEntry): Promise<PlanAOutboxResult | PlanAOutboxRetryFailure> {
    try {
      return await retryOutbox(entry)
    } catch (error) {
      if (lifecycle.aborted) throw error
      const { entryId } = entry
      const { state } = outcomeOf(journal.get(entryId))
      return { entryId, state, error: sanitizePlanADiagnosticText(error) }
    }
  }

  async function cancelEntry(entry: PlanAOutboxEntry): Promise<void> {
    const found = diagnosticOf(entry, {
      phase: 'commit',
      failureClassification: 'confirmed_pre_submit_failure',
      detail: 'External job was cancelled',
      terminalState: 'cancelled',
    })
    const written = settle(entry, { cancelled: true }, found)
    flights.get(entry.entryId)?.controller.abort()
    await written
  }

  return {
    assertOpen,
    processOutbox,
    isCommitting: (jobId: string) => committing.has(jobId),
    /** Takes the output of a finished executor in. The caller writes the journal. */
    addEntry(entry: PlanAOutboxEntry): void {
      journal.add(entry)
      tellOfEntry(entry)
    },
    /** Answers the first output of the job that still waits. Not for a job whose commit is on its way. */
    async cancelEntriesOf(jobId: string): Promise<PlanAOutboxEntry | undefined> {
      const open = journal.entries().filter((entry) => entry.jobId === jobId && isOpen(entry))
      await Promise.all(open.filter(isActiveOutboxEntry).map(cancelEntry))
      return open[0]
    },
    async retryUploadOutbox(entryId?: unknown): Promise<(PlanAOutboxResult | PlanAOutboxRetryFailure)[]> {
      await journal.initialize()
      if (entryId !== undefined && !trimmedText(entryId)) throw apiError('entryId must be a non-empty string')
      const results: (PlanAOutboxResult | PlanAOutboxRetryFailure)[] = []
      if (entryId === undefined) {
        for (const entry of journal.entries().filter(isActiveOutboxEntry)) results.push(await retryEntry(entry))
        return results
      }
      const entry = journal.entries().find((known) => known.entryId === entryId)
      return entry ? [await retryOutbox(entry)] : []
    },
    /** For a closing studio. Resolves when nothing is on its way any more. */
    async stop(): Promise<void> {
      for (const { controller } of flights.values()) controller.abort()
      await Promise.allSettled([...flights.values()].map(({ result }) => result))
    },
  }
}
