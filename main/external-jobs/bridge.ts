import { rm } from 'node:fs/promises'
import { logError } from '@main/support/log-error'
import { relativeManagedPath } from '@main/support/managed-path'
import { EXECUTION_MODES, type PlanABridgeEvent, type PlanAExecutors } from '@shared/external-jobs/types'
import { asRecord, trimmedText, type UnknownRecord } from '@shared/values'
import { diagnostic } from './diagnostic'
import { apiError } from './errors'
import { streamingSha256, writeJournalInWorker } from './file-workers'
import { modeOf, parseJobRequest } from './job-request'
import { createJobs, idsOf } from './jobs'
import { createOutboxJournal, type PlanAOutboxJournal } from './journal'
import { MAX_PLAN_A_LOCAL_OUTPUT_BYTES } from './limits'
import { probeMediaWithFfprobe, resolveBundledFfprobePath } from './media-probe'
import { createOutbox } from './outbox'
import { publicOutboxEntry } from './outbox-entry'
import type { ServiceFetch } from './service-fetch'
import { normalizeServiceBaseUrl } from './service-origin'
import { createServiceRequests, extractResult, JOBS_PATH } from './service-requests'
import {
  PlanAAbort,
  type PlanACollectorTable,
  type PlanAExecutorTable,
  type PlanASidecarBridge,
  type PreparePlanAInputs,
} from './types'
import { createUpload } from './upload'
import { verifyOutput } from './verify-output'

const TERMINAL_LIMIT = 200

interface PlanASidecarBridgeOptions {
  /** The web backend. */
  baseUrl: string
  allowLoopbackHttp: boolean
  /** The journal of the outbox. */
  outboxPath: string
  /** Where executors put their outputs. Those in it are deleted when the backend has them; others stay. */
  outputsFolder: string
  /** Where those lie that were paid for. A job that runs again finds them there, until the backend has committed them. */
  paidOutputsFolder: string
  prepareInputs: PreparePlanAInputs
  executors: PlanAExecutorTable
  collectors?: PlanACollectorTable
  onEvent?(event: PlanABridgeEvent): void
  fetchImpl: ServiceFetch
  /** Asked for every request: `origin` and `x-vq-csrf-token`. */
  headers(): Promise<Record<string, string>>
  /** Names the canvas component, whose ffprobe looks at the outputs. */
  env: NodeJS.ProcessEnv
  /** Looks at an output in place of that. */
  ffprobe?(path: string): Promise<UnknownRecord>
  /** In place of the worker threads. */
  files?: {
    sha256(path: string): Promise<string>
    writeJournal(outboxPath: string, journal: PlanAOutboxJournal): Promise<void>
  }
}

/** Runs the jobs that the web edition has leased to this machine, and keeps each output until the backend has it. */
export function createPlanASidecarBridge(options: PlanASidecarBridgeOptions): PlanASidecarBridge {
  const { executors, collectors = {}, onEvent, outputsFolder, env } = options
  const { sha256, writeJournal } = options.files ?? { sha256: streamingSha256, writeJournal: writeJournalInWorker }
  const baseUrl = normalizeServiceBaseUrl(options.baseUrl, options.allowLoopbackHttp)
  const listeners = new Set<(event: PlanABridgeEvent) => void>()
  const closing = new AbortController()
  const lifecycle = closing.signal

  function emit(event: PlanABridgeEvent): void {
    onEvent?.(event)
    for (const listener of listeners) listener(event)
  }

  async function discardFrom(folder: string, path: string): Promise<void> {
    if (!relativeManagedPath(folder, path)) return
    await rm(path, { force: true }).catch((error) => logError('[plan-a] 任务输出清理失败：', error))
  }
  const discardOutput = (path: string) => discardFrom(outputsFolder, path)

  const journal = createOutboxJournal({
    outboxPath: options.outboxPath,
    terminalLimit: TERMINAL_LIMIT,
    writeJournal,
    emit,
    discardOutput,
  })
  const service = createServiceRequests({ ...options, baseUrl })
  const upload = createUpload({ service, baseUrl, sha256 })
  const outbox = createOutbox({
    journal,
    service,
    upload,
    emit,
    lifecycle,
    discardOutput,
    onCommitted(jobId) {
      const job = jobs.find(jobId)
      if (job) job.isCommitted = true
    },
    discardPaidOutput: (path) => discardFrom(options.paidOutputsFolder, path),
  })
  const ffprobe =
    options.ffprobe ??
    (async (path) => probeMediaWithFfprobe(path, { ffprobePath: await resolveBundledFfprobePath(env) }))
  const checks = { maxOutputBytes: MAX_PLAN_A_LOCAL_OUTPUT_BYTES, ffprobe, sha256 }
  const jobs = createJobs({
    ...{ collectors, journal, outbox, service, emit, lifecycle, discardOutput },
    prepareInputs: options.prepareInputs,
    verifyOutput: (path) => verifyOutput(path, checks),
  })

  async function cancelExternalJob(given: unknown): Promise<unknown> {
    await journal.initialize()
    const jobId = trimmedText(given)
    if (!jobId) throw apiError('jobId must be a non-empty string', { dispatched: false })
    const job = jobs.find(jobId)
    if (job?.isCommitted) return { cancelled: false, jobId, state: 'committed' }
    if (outbox.isCommitting(jobId)) return { cancelled: false, jobId, state: 'commit_pending' }

    if (job) jobs.cancel(job)
    const entry = await outbox.cancelEntriesOf(jobId)
    const ids = job ? idsOf(job.request) : entry
    if (!ids) return { cancelled: false, jobId }
    const { projectId, nodeId, fencingToken } = ids
    const body = { action: 'cancel', projectId, nodeId, jobId, fencingToken }
    const reply = await service.postJson(JOBS_PATH, body, { scope: { projectId }, signal: lifecycle })
    const result = extractResult(reply.data)
    const state = asRecord(result).cancelled === false ? 'cancel_rejected' : 'cancelled'
    const found = diagnostic({
      executionMode: job ? modeOf(job.request) : (entry?.executionMode ?? 'jimeng_local'),
      phase: job?.currentPhase ?? 'claim',
      failureClassification: 'none',
      ids: { projectId, nodeId, jobId, fencingToken },
      detail: 'Cancelled',
      inputs: entry?.inputs ?? job?.inputs,
      processOutcome: entry?.processOutcome,
      terminalState: state,
    })
    await journal.recordDiagnostic(found)
    emit({ type: 'external-job', jobId, state, result, diagnostic: found })
    return result
  }

  return {
    async executeExternalJob(given) {
      const request = parseJobRequest(given)
      const mode = modeOf(request)
      const executor = executors[mode]
      if (!executor) throw apiError(`No local executor for ${mode}`, { dispatched: false })
      await journal.initialize()
      // Without it the output could not be looked at, after it was paid for.
      if (!options.ffprobe) {
        await resolveBundledFfprobePath(env).catch((error) => {
          throw apiError(error, { dispatched: false })
        })
      }
      outbox.assertOpen()
      return jobs.run(request, executor)
    },
    cancelExternalJob,
    async listUploadOutbox() {
      await journal.initialize()
      return journal.entries().map(publicOutboxEntry)
    },
    retryUploadOutbox: outbox.retryUploadOutbox,
    async collectOrders() {
      await journal.initialize()
      for (const order of journal.orders()) jobs.collect(order)
    },
    getCapabilities: () =>
      Object.fromEntries(EXECUTION_MODES.map((mode) => [mode, Boolean(executors[mode])])) as PlanAExecutors,
    onExternalJobEvent(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    async dispose() {
      const reason = new PlanAAbort('closing', 'The external job bridge is closing')
      closing.abort(reason)
      listeners.clear()
      await Promise.all([jobs.stop(reason), outbox.stop()])
      await journal.settled()
    },
  }
}
