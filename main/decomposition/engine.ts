// A page drives a job step by step. A step advances the job's phase or runs exactly one work package.
import { lacksToolCalls } from '@main/ai/model/tool-agent/required-output'
import { tellsOfLine } from '@shared/ai/fate'
import { isRefusal } from '@shared/ai/refusal'
import { delay } from '@shared/async/waits'
import { PAYER_CHANGED } from '@shared/cloud/scope'
import { decompositionFailure, decompositionRetryDelay } from '@shared/decomposition/failure'
import type { DecompositionJob, DecompositionStepResult, JobControl, JobHead } from '@shared/decomposition/types'
import { isActive, isFinished, isRepairing, unitsOf } from '@shared/decomposition/units'
import { whenDiskAllows } from '@shared/workspace/patient-writes'
import type { CoreCall } from './core/core'
import { DISK_PAUSE_MS, type RunningPackage } from './package-runner'

const MAX_PACKAGE_UNITS = 5
/** In a row. The next ones would use up the attempts of the whole book, and may each be paid for. */
const MAX_BROKEN_PACKAGES = 3
const DONE = { ran: false, done: true } as const
const STANDING = { ran: false, advanced: false } as const

const withoutStop = (sentence: string) => sentence.replace(/。$/, '')

export function createEngine(core: CoreCall, startPackage: (job: JobHead, unitIds: string[]) => RunningPackage) {
  const packages = new Map<string, RunningPackage>()
  const steps = new Map<string, Promise<DecompositionStepResult>>()
  /** By job id how many packages the line has broken off since one was finished. */
  const brokenOff = new Map<string, number>()
  /** By job id why its step waits for the disk. */
  const hindrances = new Map<string, string>()

  /** A stop marks the job first, so that nothing is accepted from the process that it then ends. */
  async function control(jobId: string, command: JobControl): Promise<DecompositionJob> {
    const isStop = command.action === 'stop' || command.action === 'pause'
    // The disk that a step waits for does not take the stop either.
    if (isStop) hindrances.delete(jobId)
    const job = await core('control', jobId, command)
    if (isStop) packages.get(jobId)?.kill()
    return job
  }

  async function advanceWithoutWork(job: DecompositionJob): Promise<DecompositionStepResult> {
    const failed = unitsOf(job, job.phase).filter(({ status }) => status === 'failed')
    if (failed[0]) {
      const { title, lastError } = failed[0]
      const reason = withoutStop(lastError || '已达尝试上限')
      throw new Error(`有 ${failed.length} 项未完成，已保留其他成果。${title}：${reason}；请重试失败项。`)
    }
    const next = await control(job.id, { action: 'advance' })
    return { ran: false, advanced: next.phase !== job.phase || unitsOf(next).length !== unitsOf(job).length }
  }

  async function afterFailure(
    before: DecompositionJob,
    unitIds: string[],
    error: string,
  ): Promise<DecompositionStepResult> {
    const { id, status, activeAttemptId } = await core('head', before.id)
    if (status === 'stopped') {
      await core('recover', id)
      return STANDING
    }
    if (error === PAYER_CHANGED) {
      await control(id, { action: 'stop' })
      await core('recover', id)
      throw new Error(error)
    }
    if (activeAttemptId) await core('finishPackage', id, activeAttemptId, { error })
    const units = unitsOf(await core('get', id)).filter((unit) => unitIds.includes(unit.id))
    if (units.every((unit) => unit.status === 'done')) return { ran: true, result: { recoveredReceipts: true } }

    const { retryable, action } = decompositionFailure(error)
    const reason = withoutStop(error)
    const isRefused = isRefusal(error)
    if (!retryable && !isRefused) {
      await control(id, { action: 'stop' })
      throw new Error(`${reason}。${action}`)
    }
    const isTalk = lacksToolCalls(error)
    const broken = isTalk || tellsOfLine(new Error(error)) ? (brokenOff.get(id) ?? 0) + 1 : 0
    brokenOff.set(id, broken % MAX_BROKEN_PACKAGES)
    if (broken === MAX_BROKEN_PACKAGES) {
      await control(id, { action: 'stop' })
      throw new Error(
        isTalk
          ? '模型连续多次没有调用工具，任务已暂停。已保存成果保留，请换用支持工具调用的模型。'
          : `线路连续中断，任务已暂停：${reason}。已保存成果保留，请在线路恢复后继续未完成项。`,
      )
    }
    if (units.every((unit) => unit.attempts <= (before.units[unit.id]?.attempts ?? 0))) {
      throw new Error(`工作包未开始：${reason}。已保存成果保留，请继续运行。`)
    }
    if ((await core('readyUnits', id, MAX_PACKAGE_UNITS)).length === 0) {
      if (isRefused) return advanceWithoutWork(await core('get', id))
      throw new Error(`未完成项已达到尝试上限，已保留其他成果。${reason}；请重试失败项。`)
    }
    const delayMs = decompositionRetryDelay(Math.max(...units.map(({ attempts }) => attempts)))
    return {
      ran: true,
      retrying: { message: `${reason}；已保存成果保留，正在继续未完成项（最多三次尝试）。`, delayMs },
    }
  }

  async function runPackage(job: DecompositionJob, unitIds: string[]): Promise<DecompositionStepResult> {
    const running = startPackage(job, unitIds)
    packages.set(job.id, running)
    try {
      // A stop that came while the package was chosen has found nothing to end.
      if ((await core('head', job.id)).status === 'stopped') running.kill()
      const outcome = await running.outcome
      if (!outcome.ok) return await afterFailure(job, unitIds, outcome.error)
      brokenOff.delete(job.id)
      return { ran: true, result: outcome.result }
    } finally {
      running.kill()
      packages.delete(job.id)
    }
  }

  async function step(jobId: string): Promise<DecompositionStepResult> {
    let job = await core('get', jobId)
    if (isFinished(job)) return DONE
    if (job.status === 'stopped') return STANDING
    if (unitsOf(job).some(isActive)) job = await core('recoverAndResume', jobId)

    const { phase } = job
    if (phase === 'review' || phase === 'finalize' || isRepairing(job)) {
      job = await control(jobId, { action: 'advance' })
      if (isFinished(job)) return DONE
      if (job.phase !== phase) return { ran: false, advanced: true }
    }
    if (phase === 'registry_review' && !job.autoContinue) return { ran: false, awaitingReview: true }
    const unitIds = (await core('readyUnits', jobId, MAX_PACKAGE_UNITS)).map(({ id }) => id)
    return unitIds.length > 0 ? runPackage(job, unitIds) : advanceWithoutWork(job)
  }

  /** A step is taken from the saved state, so one that the disk has broken off is simply taken again. */
  const patientStep = (jobId: string) =>
    whenDiskAllows(
      () => step(jobId),
      async (reason) => {
        hindrances.set(jobId, reason)
        await delay(DISK_PAUSE_MS)
        if (!hindrances.delete(jobId)) throw new Error(reason)
      },
    )

  /** A second call joins the step that is under way. */
  function runNextPackage(jobId: string): Promise<DecompositionStepResult> {
    const pending = steps.get(jobId) ?? patientStep(jobId).finally(() => steps.delete(jobId))
    steps.set(jobId, pending)
    return pending
  }

  /** Stops the job and waits until nothing works on it any more. Never fails, since the job may be gone. */
  async function halt(jobId: string): Promise<void> {
    await control(jobId, { action: 'stop' }).catch(() => packages.get(jobId)?.kill())
    await steps.get(jobId)?.catch(() => {})
  }

  return {
    control,
    runNextPackage,
    refusalOf: (jobId: string) => packages.get(jobId)?.refusal() || hindrances.get(jobId),
    halt,
    haltAll: () => Promise.all([...steps.keys()].map(halt)),
    killAll(): void {
      hindrances.clear()
      for (const running of packages.values()) running.kill()
    },
  }
}
