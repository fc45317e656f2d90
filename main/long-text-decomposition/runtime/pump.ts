// The loop of one job: run what can run, and when nothing is left, plan the next phase or end.
import { logError } from '@main/support/log-error'
import { deferred, delay } from '@shared/async/waits'
import type {
  LongTextAccess,
  LongTextClaim,
  LongTextJobSummary,
  LongTextScope,
} from '@shared/long-text-decomposition/records'
import { ACTIVE_UNIT_STATUSES, isTansyWorkflow } from '@shared/long-text-decomposition/vocabulary'
import { isOneOf } from '@shared/values'
import { whenDiskAllows } from '@shared/workspace/patient-writes'
import type { LongTextStoreCall } from '../store/api'
import { type Attempt, createAttempt } from './attempt'
import { CONCURRENCY, type JobContext, type RuntimeContext } from './context'
import { failureMessage } from './failure'
import { planNext } from './planning'
import { allUnits } from './saved'
import { runCoordinator } from './units/coordinator'
import { runIntegration } from './units/integration'
import { runCoverage, runReading } from './units/reading'
import { runRegistry } from './units/registry'

function work(attempt: Attempt): Promise<void> {
  switch (attempt.unit.kind) {
    case 'coordinator':
      return runCoordinator(attempt, (child) => runUnit(attempt.context, child, attempt.signal))
    case 'reading':
      return runReading(attempt)
    case 'registry':
      return runRegistry(attempt)
    case 'coverage':
      return runCoverage(attempt)
    default:
      return runIntegration(attempt)
  }
}

/** Ends with the result committed or the failure recorded. Rejects only when the store took neither. */
function runUnit(context: JobContext, claim: LongTextClaim, signal: AbortSignal): Promise<void> {
  const attempt = createAttempt(context, claim, signal)
  return work(attempt).catch(attempt.fail)
}

const LEASE_MS = 15 * 60_000
const DISPATCH_LIMIT = 20
const DISK_PAUSE_MS = 1000
const MAX_DISK_PAUSES = 5
/** A single fault of the line breaks off all that are under way. Those after them show that it lasts. */
const MAX_BROKEN_OFF = CONCURRENCY + 1
const CUT_OFF = '线路连续中断多个请求，任务已停下，其余部分没有再发出。请在线路恢复后继续。'
const ONLY_TALKS = '模型连续多次没有调用工具，任务已停下，其余部分没有再发出。请换用支持工具调用的模型重新开始。'
const HAS_FAILED = '存在失败或请求状态不明的单元，请检查后重试失败项'

export interface Pump {
  access: LongTextAccess
  /** Never rejects. No attempt of the job is in flight any more. */
  ended: Promise<void>
  /** A unit may have become runnable. */
  wake(): void
  /** Aborts the attempts, and leaves the job's status to the caller. */
  stop(): void
}

/** Replies that are paid for wait with their job until the disk can take them, and the job tells so. */
function patientContext(shared: RuntimeContext, access: LongTextAccess, signal: AbortSignal): JobContext {
  let latest: LongTextJobSummary | undefined
  let brokenOff = 0
  let isTalk = false

  function report(job: LongTextJobSummary): void {
    latest = job
    shared.report(job)
  }
  const store = ((method, input) => {
    if (method === 'commitResult') brokenOff = 0
    return whenDiskAllows(
      () => shared.store(method, input),
      async (error, attempt) => {
        signal.throwIfAborted()
        // A full disk can be read, one that was pulled out cannot.
        const job = await shared.store('getSummary', access).catch(() => latest)
        if (job) shared.report({ ...job, error })
        await delay(DISK_PAUSE_MS * Math.min(attempt, MAX_DISK_PAUSES), signal)
      },
    )
  }) as LongTextStoreCall
  return {
    ...shared,
    store,
    report,
    noteBrokenOff(talks) {
      brokenOff++
      isTalk = talks
    },
    isCutOff: () => brokenOff >= MAX_BROKEN_OFF,
    whyCutOff: () => (isTalk ? ONLY_TALKS : CUT_OFF),
  }
}

export function startPump(
  shared: RuntimeContext,
  access: LongTextAccess,
  scope: LongTextScope,
  onEnd: () => void,
): Pump {
  const stopping = new AbortController()
  const { signal } = stopping
  const context = patientContext(shared, access, signal)
  const { store, slots, report } = context
  const attempts = new Set<Promise<void>>()
  let change = deferred()
  let changes = 0
  let fault: unknown

  function wake(): void {
    changes++
    change.resolve()
    change = deferred()
  }

  async function claimNext(): Promise<boolean> {
    const release = await slots.acquire(signal)
    // Those under way may still be answered, and then it goes on.
    if (context.isCutOff()) {
      release()
      return false
    }
    const claim = await store('claim', { ...access, scope, leaseMs: LEASE_MS }).catch((error) => {
      release()
      throw error
    })
    if (!claim) {
      release()
      return false
    }
    report(claim.job)
    const attempt = runUnit(context, claim, signal)
      .catch((error) => void (fault ??= error))
      .finally(() => {
        release()
        attempts.delete(attempt)
        wake()
      })
    attempts.add(attempt)
    return true
  }

  /** Nothing runs and nothing can be claimed. Answers the job when it has come to rest. */
  async function decide(job: LongTextJobSummary, isCurrent: () => boolean): Promise<LongTextJobSummary | undefined> {
    if (context.isCutOff()) return store('block', { ...access, error: context.whyCutOff() })
    const units = await allUnits(store, access)
    if (!isCurrent()) return undefined
    const some = (...statuses: string[]) => units.some(({ status }) => isOneOf(status, statuses))
    const stopped = units.filter(({ status }) => isOneOf(status, ['failed', 'submission_unknown', 'interrupted']))
    if (stopped.length) {
      // A coordinator mostly fails with those below it, and then says nothing of the cause.
      const below = stopped.filter(({ kind }) => kind !== 'coordinator')
      const cause = (below.length ? below : stopped).find(({ status, error }) => status === 'failed' && error)?.error
      return store('block', { ...access, error: cause ? `${HAS_FAILED}。原因：${cause}` : HAS_FAILED })
    }
    if (some(...ACTIVE_UNIT_STATUSES)) return store('recover', access)
    if (some('pending')) throw new Error('存在等待单元但依赖无法满足，任务已暂停')
    if (await planNext(context, job, units)) return undefined
    return store('finish', { ...access, status: 'awaiting_review' })
  }

  async function loop(): Promise<void> {
    while (!signal.aborted) {
      if (fault) throw fault
      const seen = changes
      const changed = change.promise
      const isCurrent = () => seen === changes && !signal.aborted
      const job = await store('getSummary', access)
      if (!isOneOf(job.status, ['running', 'queued'])) return
      if (isTansyWorkflow(job.configuration)) await store('prepareDispatch', { ...access, limit: DISPATCH_LIMIT })
      if ((await claimNext()) || !isCurrent()) continue
      if (attempts.size > 0) {
        await changed
        continue
      }
      const resting = await decide(job, isCurrent)
      if (resting) return report(resting)
    }
  }

  async function run(): Promise<void> {
    try {
      await loop()
    } catch (error) {
      if (signal.aborted) return
      stopping.abort()
      await store('block', { ...access, error: failureMessage(error) }).then(report, (failure) =>
        logError('[long-text] a job could not be blocked:', failure),
      )
    } finally {
      stopping.abort()
      if (attempts.size > 0) await Promise.all(attempts)
      onEnd()
    }
  }

  return { access, ended: run(), wake, stop: () => stopping.abort() }
}
