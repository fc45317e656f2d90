// Units are claimed into work packages under an attempt, and given back. The caller holds the transaction.
import { decompositionFailure } from '@shared/decomposition/failure'
import type { DecompositionUnit, JobPhase, PackageFailure } from '@shared/decomposition/types'
import { DECOMPOSITION_MAX_ATTEMPTS, isActive, isSettled } from '@shared/decomposition/units'
import { clamp, nowIso, uniqueId } from '@shared/values'
import type { DecompositionStore } from './job-store'

const MAX_ERROR_LENGTH = 4000
const RELEASED = { attemptId: undefined, lastError: undefined }

const hasAttemptsLeft = ({ attempts }: DecompositionUnit) => attempts < DECOMPOSITION_MAX_ATTEMPTS

/** Ends the attempt that holds the unit, if one does. */
export function endAttempt(
  store: DecompositionStore,
  { id, attemptId }: DecompositionUnit,
  state: 'done' | 'failed' | 'interrupted',
  error = '',
): void {
  const sql = 'UPDATE decomp_attempts SET state = ?, ended_at = ?, error = ? WHERE id = ?'
  if (attemptId) store.run(sql, state, nowIso(), error, `${attemptId}:${id}`)
}

export function readyUnits(store: DecompositionStore, jobId: string, phase: JobPhase, limit: number) {
  return store.documents<DecompositionUnit>(
    `SELECT unit_json FROM decomp_units AS unit
    WHERE job_id = ? AND phase = ? AND status = 'pending' AND attempts < ?
      AND coalesce(unit_json ->> 'managedBy', '') = ''
      AND NOT EXISTS (
        SELECT 1 FROM decomp_dependencies AS link
        JOIN decomp_units AS needed ON needed.job_id = link.job_id AND needed.id = link.dependency_id
        WHERE link.job_id = unit.job_id AND link.unit_id = unit.id AND needed.status NOT IN ('done', 'skipped'))
    ORDER BY rowid LIMIT ?`,
    ...[jobId, phase, DECOMPOSITION_MAX_ATTEMPTS, clamp(Math.floor(limit), 1, 20)],
  )
}

function claimableUnit(store: DecompositionStore, jobId: string, phase: JobPhase, unitId: string): DecompositionUnit {
  const refusal = (reason: string) => new Error(`单元 ${unitId} ${reason}`)
  const unit = store.findUnit(jobId, unitId)
  if (!unit) throw refusal('不属于此任务')
  if (unit.status !== 'pending') throw refusal('不在待运行状态')
  if (unit.phase !== phase) throw refusal('不属于当前阶段')
  if (!hasAttemptsLeft(unit)) throw refusal('已超过重试上限')
  for (const dependency of unit.dependencies) {
    const needed = store.findUnit(jobId, dependency)
    if (needed && !isSettled(needed)) throw refusal(`的依赖 ${dependency} 尚未完成`)
  }
  return unit
}

/** Claims the units in the job's current phase, and answers the id of the new attempt. */
export function openPackage(store: DecompositionStore, jobId: string, unitIds: readonly string[]): string {
  const { status, phase } = store.head(jobId)
  if (status === 'completed') throw new Error('任务已完成')
  if (status === 'stopped' || status === 'failed') throw new Error('任务已停止，请先恢复后再运行')
  const attemptId = uniqueId('attempt')
  for (const unitId of unitIds) {
    const unit = claimableUnit(store, jobId, phase, unitId)
    const attempts = unit.attempts + 1
    store.writeUnit(jobId, unit, {
      status: 'running',
      attempts,
      attemptId,
      startedAt: undefined,
      finishedAt: undefined,
    })
    store.run(
      "INSERT INTO decomp_attempts VALUES (?, ?, ?, ?, 'running', ?, '', '')",
      ...[`${attemptId}:${unitId}`, jobId, unitId, attempts, nowIso()],
    )
  }
  store.updateJob(jobId, {
    status: 'running',
    activeAttemptId: attemptId,
    lastError: undefined,
  })
  store.emit(jobId, 'package.opened', { unitIds, attemptId })
  return attemptId
}

/** A late or repeated call changes nothing. */
export function finishPackage(store: DecompositionStore, jobId: string, attemptId: string, failure?: PackageFailure) {
  const job = store.head(jobId)
  if (job.activeAttemptId !== attemptId) return
  for (const unit of store.units(jobId)) {
    if (unit.attemptId !== attemptId || !isActive(unit)) continue
    const error = failure?.unitErrors?.[unit.id] || failure?.error || '本单元未取得持久化回执'
    const mayRetry = hasAttemptsLeft(unit) && decompositionFailure(error).retryable
    const status = mayRetry ? 'pending' : 'failed'
    const lastError = error.slice(0, MAX_ERROR_LENGTH)
    store.writeUnit(jobId, unit, { ...RELEASED, status, lastError, finishedAt: nowIso() })
    endAttempt(store, unit, 'failed', lastError)
  }

  const ofPhase = store.units(jobId).filter(({ phase, managedBy }) => phase === job.phase && !managedBy)
  const failed = ofPhase.find(({ status }) => status === 'failed')
  const hasWorkLeft = ofPhase.some((unit) => unit.status === 'pending' && hasAttemptsLeft(unit))
  const status = failed && !hasWorkLeft ? 'failed' : 'idle'
  store.updateJob(jobId, {
    status: job.status === 'stopped' ? 'stopped' : status,
    activeAttemptId: undefined,
    lastError: failure?.error || failed?.lastError,
  })
  store.emit(jobId, 'package.finished', { attemptId, failed: failure !== undefined })
}

/** After a crash or a stop: what was claimed goes back to the queue, and the job is stopped. */
export function recover(store: DecompositionStore, jobId: string): void {
  const active = store.units(jobId).filter(isActive)
  if (active.length === 0) return
  for (const unit of active) {
    const [status, lastError] = hasAttemptsLeft(unit)
      ? (['pending', '进程中断，已回到队列'] as const)
      : (['failed', '进程中断且已达三次尝试上限，请重试此项'] as const)
    store.writeUnit(jobId, unit, { ...RELEASED, status, lastError, startedAt: undefined })
    endAttempt(store, unit, 'interrupted', lastError)
  }
  store.updateJob(jobId, { status: 'stopped', activeAttemptId: undefined })
  store.emit(jobId, 'job.recovered')
}

export function retryUnit(store: DecompositionStore, jobId: string, unitId: string): void {
  const unit = store.unit(jobId, unitId)
  if (!['failed', 'writing'].includes(unit.status)) throw new Error('只有失败、冲突或中断单元可以重试')
  store.writeUnit(jobId, unit, { ...RELEASED, status: 'pending', attempts: 0 })
  if (store.head(jobId).status === 'failed') store.updateJob(jobId, { status: 'idle', lastError: undefined })
  store.emit(jobId, 'unit.retried', { unitId })
}
