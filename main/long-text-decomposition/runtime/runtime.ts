// Drives the jobs of one process. Every decision is taken from the store, so another process can go on at any point.
import { createGate } from '@shared/async/gate'
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import type { LongTextAccess, LongTextJobSummary, LongTextScope } from '@shared/long-text-decomposition/records'
import { isOneOf } from '@shared/values'
import type { LongTextJobDefinition } from '../store/api'
import { accessOf, CONCURRENCY, isUnderWay, type RuntimeContext, type RuntimeSources } from './context'
import { replanBlockedAssetIntegrations } from './planning'
import { type Pump, startPump } from './pump'
import { allUnits } from './saved'

const REPORT_INTERVAL_MS = 250

interface Quiet {
  status: LongTextJobSummary['status']
  timer: NodeJS.Timeout
  waiting?: LongTextJobSummary
}

/** A summary may be megabytes, so each job is told of four times a second at most; a new status goes at once. */
function createReporter(emit: (job: LongTextJobSummary) => void) {
  const quiet = new Map<string, Quiet>()

  function endQuiet(jobId: string): void {
    const waiting = quiet.get(jobId)?.waiting
    quiet.delete(jobId)
    if (waiting) report(waiting)
  }

  function report(job: LongTextJobSummary): void {
    const current = quiet.get(job.id)
    if (current?.status === job.status) {
      current.waiting = job
      return
    }
    clearTimeout(current?.timer)
    quiet.set(job.id, { status: job.status, timer: setTimeout(endQuiet, REPORT_INTERVAL_MS, job.id).unref() })
    emit(job)
  }

  return report
}

type Summary = LongTextJobSummary

export function createLongTextRuntime({ emit, ...sources }: RuntimeSources & { emit(job: Summary): void }) {
  const { store } = sources
  const context: RuntimeContext = { ...sources, slots: createGate(CONCURRENCY), report: createReporter(emit) }
  const pumps = new Map<string, Pump>()
  const turns = createKeyedSerialQueue()
  let isClosing = false

  function reported(job: Summary): Summary {
    context.report(job)
    return job
  }

  /** The commands of one job take turns, and each finds it recovered if an ended process left it running. */
  function control(access: LongTextAccess, command: (job: Summary) => Promise<Summary>): Promise<Summary> {
    return turns.run(access.jobId, async () => {
      const isDriven = pumps.has(access.jobId)
      const job = await store('getSummary', access)
      return command(isUnderWay(job) && !isDriven ? reported(await store('recover', access)) : job)
    })
  }

  async function drive(access: LongTextAccess, scope: LongTextScope, retryUnknown = false): Promise<Summary> {
    if (isClosing) throw new Error('长文任务后台正在退出')
    const before = await store('authorize', { ...access, scope, readOnly: true })
    if (!isUnderWay(before)) await pumps.get(access.jobId)?.ended
    await replanBlockedAssetIntegrations(context, before)
    const job = reported(await store('resume', { ...access, scope, retryUnknown }))
    const running = pumps.get(job.id)
    if (running) running.wake()
    else
      pumps.set(
        job.id,
        startPump(context, access, scope, () => pumps.delete(job.id)),
      )
    return job
  }

  async function create(definition: LongTextJobDefinition): Promise<Summary> {
    const job = await store('createJob', definition)
    const access = accessOf(job)
    return turns.run(job.id, async () => {
      const expected = job.configuration.expectedSourceHash
      if (!expected || expected === job.source.hash) return drive(access, definition.scope)
      reported(await store('block', { ...access, error: '来源正文已变化，请保留旧成果并重新建立改编任务' }))
      throw new Error('来源正文已变化，请重新拆解；本次没有发起模型调用')
    })
  }

  /** The pump is told first: the store revokes its attempts, and their refused writes are no failures. */
  async function halt(access: LongTextAccess, change: () => Promise<Summary>): Promise<Summary> {
    const pump = pumps.get(access.jobId)
    pump?.stop()
    return change().finally(() => pump?.ended)
  }

  const pause = (access: LongTextAccess) =>
    control(access, async () => {
      const job = await halt(access, () => store('pause', access))
      if (job.status !== 'pausing') return reported(job)
      for (const { id, status } of await allUnits(store, access)) {
        if (status === 'saving') await store('retryCommit', { ...access, unitId: id })
      }
      return reported(await store('finishPause', access))
    })

  const cancel = (access: LongTextAccess) =>
    control(access, async () => reported(await halt(access, () => store('cancel', access))))

  async function stopAll(stop: typeof pause, projectId?: string): Promise<void> {
    await turns.settled()
    const driven = [...pumps.values()].filter(({ access }) => projectId === undefined || access.projectId === projectId)
    await Promise.allSettled(driven.map(({ access }) => stop(access)))
  }

  return {
    create,
    pause,
    cancel,
    recover: (access: LongTextAccess) => control(access, async (job) => job),
    block: (access: LongTextAccess, error: string) =>
      control(access, async () => reported(await halt(access, () => store('block', { ...access, error })))),
    resume: (access: LongTextAccess, scope: LongTextScope, retryUnknown = false) =>
      control(access, () => drive(access, scope, retryUnknown)),
    /** The consent to pay a second time holds for this one unit. */
    retry: (access: LongTextAccess, unitId: string, scope: LongTextScope, allowUnknownRetry = false, skips = false) =>
      control(access, async () => {
        const job = await store('retryUnit', { ...access, unitId, scope, allowUnknownRetry, skips })
        return isOneOf(job.status, ['cancelled', 'completed', 'awaiting_review']) ? job : drive(access, scope)
      }),
    stopProject: (projectId: string, how: 'pause' | 'cancel') => stopAll(how === 'pause' ? pause : cancel, projectId),
    async close(): Promise<void> {
      isClosing = true
      await stopAll(pause)
    },
  }
}
