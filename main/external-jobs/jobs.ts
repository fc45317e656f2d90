import { randomUUID } from 'node:crypto'
import { logError } from '@main/support/log-error'
import {
  OUTPUT_WAITS,
  type PlanABridgeEvent,
  type PlanAExternalJobRequest,
  type PlanAInputMetadata,
  type PlanAOutboxResult,
  type PlanAPhase,
} from '@shared/external-jobs/types'
import { asList, asRecord, asText, errorMessage, nowIso } from '@shared/values'
import { diagnostic } from './diagnostic'
import { apiError, cancelledError, PlanASidecarError } from './errors'
import { modeOf } from './job-request'
import type { OutboxJournal } from './journal'
import { type LeaseWatch, watchLease } from './lease'
import type { Outbox } from './outbox'
import type { PlanAOutboxEntry } from './outbox-entry'
import { extractResult, JOBS_PATH, type ServiceRequests } from './service-requests'
import {
  isStillWanted,
  PlanAAbort,
  type PlanACollectorTable,
  type PlanAExecutor,
  type PlanAExecutorResult,
  type PlanAOrder,
  type PreparePlanAInputs,
} from './types'
import type { VerifiedOutput } from './verify-output'

interface JobsOptions {
  collectors: PlanACollectorTable
  journal: OutboxJournal
  outbox: Outbox
  service: ServiceRequests
  prepareInputs: PreparePlanAInputs
  verifyOutput(path: string): Promise<VerifiedOutput>
  discardOutput(path: string): Promise<void>
  emit(event: PlanABridgeEvent): void
  lifecycle: AbortSignal
}

export interface PlanAJobState {
  readonly request: PlanAExternalJobRequest
  readonly executionAbortController: AbortController
  inputs: PlanAInputMetadata[]
  currentPhase: PlanAPhase
  lease?: LeaseWatch
  isCancelled: boolean
  /** The backend has the output. */
  isCommitted: boolean
  /** The lease was lost, for this reason. */
  failure?: PlanASidecarError
}

export const idsOf = ({ projectId, nodeId, job: { jobId, fencingToken } }: PlanAExternalJobRequest) => ({
  projectId,
  nodeId,
  jobId,
  fencingToken,
})

const orderOf = (request: PlanAExternalJobRequest): PlanAOrder => ({
  ...idsOf(request),
  operationId: request.operationId,
  executionMode: modeOf(request),
})

const isWaiting = (error: unknown) => errorMessage(error).startsWith(OUTPUT_WAITS)

function newEntry(
  order: PlanAOrder,
  inputs: PlanAInputMetadata[],
  { outputPath, upstreamTaskId }: PlanAExecutorResult,
  { size: byteSize, sha256, mimeType }: VerifiedOutput,
): PlanAOutboxEntry {
  const createdAt = nowIso()
  return {
    ...order,
    entryId: randomUUID(),
    state: 'pending_upload',
    ...{ outputPath, mimeType, byteSize, sha256, upstreamTaskId, inputs },
    processOutcome: {},
    createdAt,
    updatedAt: createdAt,
  }
}

/** The jobs that run now, each from its inputs to the commit of its output. */
export function createJobs(options: JobsOptions) {
  const { collectors, journal, outbox, service, prepareInputs, verifyOutput, discardOutput, emit, lifecycle } = options
  const active = new Map<string, PlanAJobState>()
  /** By job: what was paid for and comes without it. */
  const collecting = new Map<string, AbortController>()
  const runs = new Set<Promise<unknown>>()

  async function loseLease(job: PlanAJobState, state: 'lease_expired' | 'lease_superseded', failure: unknown) {
    const { request, inputs, executionAbortController } = job
    const ids = idsOf(request)
    job.failure = apiError(failure)
    const kind = state === 'lease_superseded' ? 'superseded' : 'out-of-touch'
    executionAbortController.abort(new PlanAAbort(kind, job.failure.message))
    const found = diagnostic({
      executionMode: modeOf(request),
      phase: 'local_exec',
      failureClassification:
        state === 'lease_superseded' ? 'confirmed_lease_superseded' : 'confirmed_pre_submit_failure',
      ids,
      detail: failure,
      inputs,
      terminalState: state,
    })
    await journal.recordDiagnostic(found)
    emit({ type: 'external-job', jobId: ids.jobId, state, diagnostic: found })
  }

  function holdLease(job: PlanAJobState): LeaseWatch {
    const { request } = job
    const ids = idsOf(request)
    return watchLease({
      leaseUntil: request.job.leaseUntil,
      now: service.now,
      async sendRequest(signal) {
        const reply = await service.postJson(JOBS_PATH, { action: 'heartbeat', ...ids }, { scope: request, signal })
        return extractResult(reply.data)
      },
      onRenewed: (leaseUntil, heartbeatSeq) => emit({ type: 'heartbeat', jobId: ids.jobId, leaseUntil, heartbeatSeq }),
      onLost: (state, failure) => void loseLease(job, state, failure),
    })
  }

  async function runExecutor(job: PlanAJobState, executor: PlanAExecutor): Promise<PlanAExecutorResult> {
    const { request, executionAbortController } = job
    const { signal } = executionAbortController
    const { inputs, inputPayload, cleanup } = await prepareInputs(request.inputPayload, signal, request)
    try {
      job.inputs = inputs
      signal.throwIfAborted()
      job.currentPhase = 'local_exec'
      const { operationId } = request
      const order = orderOf(request)
      const earlier = journal.orders().find(({ jobId }) => jobId === order.jobId)
      const trace = earlier?.operationId === operationId ? earlier.trace : undefined
      const leaveTrace = (left?: string) => journal.noteOrder({ ...order, trace: left })
      if (collectors[order.executionMode]) await leaveTrace(trace)
      return await executor({ request, job: request.job, operationId, inputPayload, signal, trace, leaveTrace })
    } finally {
      await cleanup?.().catch((error) => logError('[plan-a] 任务输入清理失败：', error))
    }
  }

  /** Makes the output, looks at it and takes it into the outbox. One that is no good, or no longer wanted, goes. */
  async function produce(job: PlanAJobState, executor: PlanAExecutor): Promise<PlanAOutboxEntry> {
    const output = await runExecutor(job, executor)
    let entry: PlanAOutboxEntry
    try {
      if (job.failure) throw job.failure
      const verified = await verifyOutput(output.outputPath)
      // From here on a cancel finds the entry. It is taken in also while the studio closes: it may have been paid for.
      if (job.isCancelled) throw cancelledError()
      entry = newEntry(orderOf(job.request), job.inputs, output, verified)
      outbox.addEntry(entry)
    } catch (error) {
      await discardOutput(output.outputPath)
      throw error
    }
    job.currentPhase = 'outbox_persist'
    await journal.persistJournal()
    return entry
  }

  async function collectOutput(order: PlanAOrder, signal: AbortSignal): Promise<void> {
    try {
      const output = await collectors[order.executionMode]?.(order, signal)
      const verified = output && (await verifyOutput(output.outputPath))
      if (signal.aborted) return
      if (!verified) return await journal.forgetOrder(order.jobId)
      const entry = newEntry(order, [], output, verified)
      outbox.addEntry(entry)
      await journal.persistJournal()
      // What goes wrong stands in the entry, which is tried again.
      await outbox.retryUploadOutbox(entry.entryId).catch(() => {})
    } catch (error) {
      if (signal.aborted) return
      logError('[plan-a] 已提交的任务没有结果：', error)
      if (!isWaiting(error)) await journal.forgetOrder(order.jobId)
    }
  }

  /** The author may have changed the form meanwhile, so that nobody runs the job again. */
  function collect(order: PlanAOrder): void {
    const { jobId } = order
    if (active.has(jobId) || collecting.has(jobId)) return
    const controller = new AbortController()
    collecting.set(jobId, controller)
    const collected = collectOutput(order, controller.signal).finally(() => {
      runs.delete(collected)
      if (collecting.get(jobId) === controller) collecting.delete(jobId)
    })
    runs.add(collected)
  }

  function stopCollecting(jobId: string, reason: PlanAAbort): void {
    collecting.get(jobId)?.abort(reason)
    collecting.delete(jobId)
  }

  /** What the executor has ended is over. An order is left when its job has lost touch, or never came to its executor. */
  async function leaveOrder({ request, currentPhase, executionAbortController }: PlanAJobState): Promise<void> {
    const { jobId } = request.job
    if (currentPhase !== 'claim' && !isStillWanted(executionAbortController.signal)) await journal.forgetOrder(jobId)
    else if (!lifecycle.aborted) for (const order of journal.orders()) if (order.jobId === jobId) collect(order)
  }

  async function failureOf(job: PlanAJobState, error: unknown): Promise<unknown> {
    const { request, inputs, currentPhase, failure, isCancelled } = job
    const isTold = error instanceof PlanASidecarError && error.diagnostic
    if (isTold) return error
    if (failure) return failure
    if (isCancelled) return cancelledError()
    if (lifecycle.aborted) return apiError(error, { dispatched: false })
    const ids = idsOf(request)
    const details = asRecord(error)
    const found = diagnostic({
      executionMode: modeOf(request),
      phase: currentPhase,
      failureClassification: 'confirmed_pre_submit_failure',
      ids: { ...ids, operationId: request.operationId, upstreamTaskId: asText(details.upstreamTaskId) || undefined },
      detail: error,
      inputs: Array.isArray(details.inputs) ? asList(details.inputs) : inputs,
      processOutcome: error,
    })
    await journal.recordDiagnostic(found)
    emit({ type: 'external-job', jobId: ids.jobId, state: 'failed', diagnostic: found })
    return apiError(error, { dispatched: false, diagnostic: found })
  }

  async function run(request: PlanAExternalJobRequest, executor: PlanAExecutor): Promise<PlanAOutboxResult> {
    const { jobId } = request.job
    if (active.has(jobId)) throw apiError('External job is already running', { dispatched: false })
    const release = journal.reserveOutboxEntry()
    stopCollecting(jobId, new PlanAAbort('out-of-touch', 'The job runs again'))
    const job: PlanAJobState = {
      request,
      executionAbortController: new AbortController(),
      inputs: [],
      currentPhase: 'claim',
      isCancelled: false,
      isCommitted: false,
    }
    active.set(jobId, job)
    job.lease = holdLease(job)
    try {
      const entry = await produce(job, executor)
      release()
      return await outbox.processOutbox(entry, request)
    } catch (error) {
      if (isWaiting(error)) job.executionAbortController.abort(new PlanAAbort('out-of-touch', OUTPUT_WAITS))
      throw await failureOf(job, error)
    } finally {
      job.lease.stopHeartbeat()
      active.delete(jobId)
      release()
      await leaveOrder(job)
    }
  }

  return {
    collect,
    find: (jobId: string): PlanAJobState | undefined => active.get(jobId),
    run(request: PlanAExternalJobRequest, executor: PlanAExecutor): Promise<PlanAOutboxResult> {
      const running = run(request, executor).finally(() => runs.delete(running))
      runs.add(running)
      return running
    },
    cancel(job: PlanAJobState): void {
      job.isCancelled = true
      job.lease?.stopHeartbeat()
      job.executionAbortController.abort(new PlanAAbort('cancelled', 'External job was cancelled'))
    },
    /** For a closing studio. Resolves when every job has let go of its files. */
    async stop(reason: PlanAAbort): Promise<void> {
      const leases = [...active.values()].map(({ lease, executionAbortController }) => {
        lease?.stopHeartbeat()
        executionAbortController.abort(reason)
        return lease?.settled()
      })
      for (const jobId of collecting.keys()) stopCollecting(jobId, reason)
      await Promise.allSettled([...runs, ...leases])
    },
  }
}
