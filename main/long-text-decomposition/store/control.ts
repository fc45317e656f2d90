// Starting and stopping a whole job. Every stop raises its generation, which revokes all attempts in flight.
import { json } from '@shared/long-text-decomposition/encoding'
import { type LongTextJobStatus, OUTPUT_BUDGET_EXHAUSTED } from '@shared/long-text-decomposition/vocabulary'
import { isOneOf, nowIso } from '@shared/values'
import type { LongTextStoreInput } from './api'
import { failureText, scopeKey, text } from './checks'
import type { Store } from './context'
import { summary } from './records'
import { commitStaged, lookUpStaged, mayCommit } from './results'
import {
  canCoordinatorGoOn,
  findAccountJob,
  findJob,
  findUnit,
  hasAttemptsLeft,
  hasEnded,
  hasStagedResult,
  IS_ACTIVE,
  IS_UNFINISHED,
  isReadThrough,
  lastFailureCode,
  lookUpAttempt,
  modelsOf,
  SELECT_UNITS,
} from './rows'
import type { JobRow, ResultRow, UnitRow } from './schema'
import { releaseUnit } from './units'

function unitsWithStatus(store: Store, job: JobRow, test: string): UnitRow[] {
  return store.all(`${SELECT_UNITS} WHERE u.job_id = ? AND u.status ${test} ORDER BY +u.rowid`, job.id)
}

/** A unit with a staged result keeps its attempt, so that the result can still be committed. */
function stop(store: Store, job: JobRow, status: LongTextJobStatus, reason: string): void {
  store.run('UPDATE ltd_jobs SET status = ?, generation = generation + 1 WHERE id = ?', status, job.id)
  for (const unit of unitsWithStatus(store, job, IS_ACTIVE)) {
    if (lookUpStaged(store, unit.active_attempt_id)) continue
    const attempt = lookUpAttempt(store, job, unit.active_attempt_id)
    const isUnknown = attempt?.sent_at && unit.kind !== 'coordinator' && !isReadThrough(store, unit)
    const state = isUnknown ? 'submission_unknown' : 'interrupted'
    releaseUnit(store, unit, state, reason)
    const sql = 'UPDATE ltd_attempts SET state = ?, ended_at = ?, error = ? WHERE id = ?'
    store.run(sql, state, nowIso(), reason, unit.active_attempt_id)
    store.event(job, 'unit.interrupted', { state }, unit.id, attempt?.id)
  }
}

/** Nobody asks for a staged result again, so whoever takes the job up commits it. */
function commitStagedResults(store: Store, job: JobRow): void {
  for (const staged of store.all<ResultRow>('SELECT * FROM ltd_staged WHERE job_id = ? ORDER BY rowid', job.id)) {
    const unit = findUnit(store, job, staged.unit_id)
    if (mayCommit(unit, staged)) commitStaged(store, job, unit, staged)
  }
}

function requeueStoppedUnits(store: Store, job: JobRow, retryUnknown: boolean): void {
  const stopped = unitsWithStatus(store, job, `IN ('interrupted', 'failed', 'submission_unknown')`)
  for (const unit of stopped.filter(({ kind }) => kind !== 'coordinator')) {
    if (unit.status === 'submission_unknown' && !retryUnknown) continue
    if (!hasAttemptsLeft(job, unit) || hasStagedResult(store, unit)) continue
    if (lastFailureCode(store, unit) !== OUTPUT_BUDGET_EXHAUSTED) releaseUnit(store, unit, 'pending')
  }
  // Nobody else can start a coordinator's children, so it follows them whatever its own attempts came to.
  for (const unit of stopped.filter(({ kind }) => kind === 'coordinator')) {
    if (unit.status === 'interrupted' || canCoordinatorGoOn(store, unit)) releaseUnit(store, unit, 'pending')
  }
}

export function lowerModelLimits(store: Store, input: LongTextStoreInput<'lowerModelLimits'>): null {
  const job = findJob(store, input)
  const lowered = Object.entries(modelsOf(job)).map(([role, model]) => {
    const { contextWindow = input.contextWindow, maxOutputTokens = input.maxOutputTokens } = model
    const limits = {
      contextWindow: Math.min(contextWindow, input.contextWindow),
      maxOutputTokens: Math.min(maxOutputTokens, input.maxOutputTokens),
    }
    return [role, { ...model, ...limits }]
  })
  const models = json(Object.fromEntries(lowered))
  if (models !== job.models_json) store.run('UPDATE ltd_jobs SET models_json = ? WHERE id = ?', models, job.id)
  return null
}

export function resume(store: Store, input: LongTextStoreInput<'resume'>) {
  const job = findAccountJob(store, input, '恢复')
  if (hasEnded(job)) throw new Error('已终止或待审核的任务不能继续')
  if (job.status === 'pausing') throw new Error('正在安全暂停，请等待取消及保存确认')
  const owner = scopeKey(input.scope)
  if (owner !== job.scope_json) {
    if (job.status === 'running') throw new Error('新会话必须先安全暂停旧任务，再显式恢复')
    store.run('UPDATE ltd_jobs SET scope_json = ? WHERE id = ?', owner, job.id)
    store.event(job, 'job.session_rebound')
  }
  const retryUnknown = input.retryUnknown === true
  const configuration = store.configuration(job)
  if (configuration.targetedConsent === 'asked')
    store.writeConfiguration(job, { ...configuration, targetedConsent: retryUnknown ? 'given' : 'refused' })
  commitStagedResults(store, job)
  requeueStoppedUnits(store, job, retryUnknown)
  store.run(`UPDATE ltd_jobs SET status = 'running', error = NULL WHERE id = ?`, job.id)
  store.event(job, 'job.resumed', { retryUnknown })
  return summary(store, job)
}

export function pause(store: Store, input: LongTextStoreInput<'pause'>) {
  const job = findJob(store, input)
  if (hasEnded(job) || isOneOf(job.status, ['paused', 'pausing'])) return summary(store, job)
  stop(store, job, 'pausing', '任务暂停，提交资格已撤销')
  store.event(job, 'job.pausing')
  return summary(store, job)
}

export function finishPause(store: Store, input: LongTextStoreInput<'finishPause'>) {
  const job = findJob(store, input)
  if (job.status === 'paused') return summary(store, job)
  if (job.status !== 'pausing') throw new Error('任务没有正在暂停')
  if (unitsWithStatus(store, job, IS_ACTIVE).length) throw new Error('仍有暂存成果待提交，不能确认暂停')
  store.run(`UPDATE ltd_jobs SET status = 'paused' WHERE id = ?`, job.id)
  store.event(job, 'job.paused')
  return summary(store, job)
}

export function cancel(store: Store, input: LongTextStoreInput<'cancel'>) {
  const job = findJob(store, input)
  if (job.status === 'cancelled') return summary(store, job)
  if (job.status === 'completed') throw new Error('已完成任务不能取消')
  stop(store, job, 'cancelled', '任务已取消')
  store.run(
    `UPDATE ltd_units SET status = 'cancelled', active_attempt_id = NULL, lease_until = NULL, updated_at = ?
    WHERE job_id = ? AND status ${IS_UNFINISHED}`,
    nowIso(),
    job.id,
  )
  store.run(
    `UPDATE ltd_attempts SET state = 'cancelled', ended_at = ? WHERE job_id = ? AND state ${IS_ACTIVE}`,
    nowIso(),
    job.id,
  )
  store.event(job, 'job.cancelled')
  return summary(store, job)
}

/** For a job whose process has gone. */
export function recover(store: Store, input: LongTextStoreInput<'recover'>) {
  const job = findJob(store, input)
  if (hasEnded(job)) return summary(store, job)
  stop(store, job, 'paused', '进程中断；已持久成果保留')
  commitStagedResults(store, job)
  store.event(job, 'job.recovered')
  return summary(store, job)
}

export function block(store: Store, input: LongTextStoreInput<'block'>) {
  const job = findJob(store, input)
  if (hasEnded(job)) throw new Error('终态任务不能阻断')
  const error = failureText(input.error)
  stop(store, job, 'blocked', error)
  store.run('UPDATE ltd_jobs SET error = ? WHERE id = ?', error, job.id)
  // An event holds 8 KiB, and a character may take six bytes of JSON.
  store.event(job, 'job.blocked', { error: error.slice(0, 1300) })
  return summary(store, job)
}

export function finish(store: Store, input: LongTextStoreInput<'finish'>) {
  const job = findJob(store, input)
  const { status = 'awaiting_review' } = input
  if (!isOneOf(job.status, ['running', 'awaiting_review']) || !isOneOf(status, ['awaiting_review', 'completed'])) {
    throw new Error('任务状态不能完成')
  }
  if (unitsWithStatus(store, job, IS_UNFINISHED).length) throw new Error('存在未保存／失败单元，不能宣称完成')
  const phase = status === 'completed' ? 'done' : 'review'
  store.run('UPDATE ltd_jobs SET status = ?, phase = ? WHERE id = ?', status, phase, job.id)
  store.event(job, 'job.finished', { status })
  return summary(store, job)
}

/** Every other row hangs on a source. */
export function deleteProject(store: Store, { projectId }: LongTextStoreInput<'deleteProject'>) {
  store.run('DELETE FROM ltd_sources WHERE project_id = ?', text(projectId, '项目'))
  store.forgetDeleted()
  return null
}
