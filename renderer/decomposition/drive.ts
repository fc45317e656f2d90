import { delay } from '@shared/async/waits'
import type { DecompositionJob } from '@shared/decomposition/types'
import { isFinished } from '@shared/decomposition/units'
import type { SendCommand } from './client'

const MAX_STEPS = 400

type DriveOutcome = 'done' | 'awaiting-review' | 'stalled'

interface DriveOptions {
  send: SendCommand
  jobId: string
  signal: AbortSignal
  onJob(job: DecompositionJob): void
  onRecovery(text: string): void
  /** Before each step that may write cards into the project. A failure ends the drive. */
  beforeDelivery(): Promise<void>
}

/** Steps a job until it is done, waits for the author, or gets no further. Fails when the job does. */
export async function driveDecomposition(options: DriveOptions): Promise<DriveOutcome> {
  const { send, jobId, signal } = options
  const { status } = await send({ operation: 'get', jobId })
  if (status === 'stopped' && !signal.aborted) await send({ operation: 'control', jobId, action: 'resume' })

  for (let steps = 0; steps < MAX_STEPS && !signal.aborted; steps++) {
    const job = await send({ operation: 'get', jobId })
    options.onJob(job)
    if (isFinished(job)) return 'done'
    if (job.status === 'failed') throw new Error(job.lastError || '资产拆解失败')
    if (job.status === 'stopped') return 'stalled'
    if (job.phase === 'registry_review' && !job.autoContinue) return 'awaiting-review'
    if (job.phase === 'finalize') await options.beforeDelivery()

    const step = await send({ operation: 'run', jobId })
    options.onRecovery(step.retrying?.message ?? '')
    if (step.retrying) await delay(step.retrying.delayMs, signal).catch(() => {})
    if (step.awaitingReview) return 'awaiting-review'
    if (step.done) return 'done'
    if (!step.ran && !step.advanced) return 'stalled'
  }
  return 'stalled'
}
