// Finds the rows that an operation is about, and refuses a caller who may not touch them.
import type {
  LongTextAccess,
  LongTextModels,
  LongTextScope,
  StoredUnitSpec,
} from '@shared/long-text-decomposition/records'
import { ACTIVE_UNIT_STATUSES } from '@shared/long-text-decomposition/vocabulary'
import { isOneOf } from '@shared/values'
import type { LongTextFence } from './api'
import { isSameAccount, scopeKey } from './checks'
import type { Store } from './context'
import type { AttemptRow, JobRow, UnitRow } from './schema'

export const IS_ACTIVE = `IN ('${ACTIVE_UNIT_STATUSES.join("', '")}')`
export const IS_UNFINISHED = `NOT IN ('done', 'superseded')`
export const MANAGER = `u.spec_json ->> '$.input.managedBy'`

export const SELECT_JOBS = `
  SELECT rowid AS cursor, id, project_id, source_id, title, status, phase, generation, revision, sequence, scope_json,
    models_json, goals_json, max_attempts, created_at, updated_at, error
  FROM ltd_jobs`

/** Begins the id of an attempt that ended a unit without its chapters. No other job may borrow its result. */
export const SKIPPED = 'skipped'

/** An attempt that a pause, a quit or the network ended says nothing against its unit. The author may allow more. */
export const SELECT_UNITS = `
  SELECT u.rowid AS cursor, u.*, u.attempt_count - coalesce(u.spec_json ->> '$.input.allowedAnew', 0) - (
    SELECT count(*) FROM ltd_attempts a
    WHERE a.job_id = u.job_id AND a.unit_id = u.id AND a.state IN ('interrupted', 'submission_unknown')
  ) AS spent_attempts
  FROM ltd_units u`

export const SELECT_ATTEMPTS = `
  SELECT a.rowid AS cursor, a.*,
    EXISTS (SELECT 1 FROM ltd_attempt_diagnostics d WHERE d.attempt_id = a.id) AS has_diagnostic
  FROM ltd_attempts a`

export const specOf = (unit: UnitRow): StoredUnitSpec => JSON.parse(unit.spec_json)
export const modelsOf = (job: JobRow): LongTextModels => JSON.parse(job.models_json)

export const hasEnded = ({ status }: JobRow) => isOneOf(status, ['cancelled', 'completed', 'awaiting_review'])
export const hasAttemptsLeft = (job: JobRow, unit: UnitRow) => unit.spent_attempts < job.max_attempts

export function findJob(store: Store, { projectId, jobId }: LongTextAccess): JobRow {
  const job = store.one<JobRow>(`${SELECT_JOBS} WHERE id = ? AND project_id = ?`, String(jobId), String(projectId))
  if (!job) throw new Error('任务不存在或不属于当前项目')
  return job
}

type Scoped = LongTextAccess & { scope: LongTextScope }

export function findAccountJob(store: Store, input: Scoped, purpose: '查看' | '恢复' = '查看'): JobRow {
  const job = findJob(store, input)
  if (!isSameAccount(job.scope_json, scopeKey(input.scope))) {
    throw new Error(`任务账号／组织／团队已变化，请回到原作用域${purpose}`)
  }
  return job
}

/** The job of a caller who holds the very login under which it last ran. */
export function findSessionJob(store: Store, input: Scoped): JobRow {
  const job = findAccountJob(store, input)
  if (job.scope_json !== scopeKey(input.scope)) throw new Error('登录会话已变化，请先恢复任务')
  return job
}

export function lookUpUnit(store: Store, job: JobRow, unitId: string): UnitRow | undefined {
  return store.one(`${SELECT_UNITS} WHERE u.job_id = ? AND u.id = ?`, job.id, String(unitId))
}

export function findUnit(store: Store, job: JobRow, unitId: string): UnitRow {
  const unit = lookUpUnit(store, job, unitId)
  if (!unit) throw new Error('任务里没有这一步，请重新打开任务')
  return unit
}

export function lookUpAttempt(store: Store, job: JobRow, attemptId: string | null): AttemptRow | undefined {
  return store.one(`${SELECT_ATTEMPTS} WHERE a.id = ? AND a.job_id = ?`, String(attemptId), job.id)
}

export function latestAttempt(store: Store, unit: UnitRow): AttemptRow | undefined {
  const sql = `${SELECT_ATTEMPTS} WHERE a.job_id = ? AND a.unit_id = ? ORDER BY a.number DESC LIMIT 1`
  return store.one(sql, unit.job_id, unit.id)
}

export function lastFailureCode(store: Store, unit: UnitRow): string | undefined {
  const attempt = latestAttempt(store, unit)
  if (attempt?.state !== 'failed') return undefined
  const sql = `SELECT data_json ->> '$.code' AS code FROM ltd_events WHERE kind = 'unit.failed' AND attempt_id = ?`
  return store.one<{ code: string }>(sql, attempt.id)?.code || undefined
}

export function hasStagedResult(store: Store, unit: UnitRow): boolean {
  return store.has('SELECT 1 FROM ltd_staged WHERE job_id = ? AND unit_id = ?', unit.job_id, unit.id)
}

/** The rows of an attempt that no pause, recovery, block or cancel has revoked. */
export function currentAttempt(store: Store, input: LongTextFence) {
  const job = findJob(store, input)
  const unit = findUnit(store, job, input.unitId)
  const attempt = lookUpAttempt(store, job, input.attemptId)
  if (!attempt || unit.active_attempt_id !== attempt.id) return undefined
  const isCurrent = job.generation === input.generation && attempt.generation === input.generation
  return isCurrent ? { job, unit, attempt } : undefined
}

/** Every write on behalf of a running attempt passes this first. */
export function fence(store: Store, input: LongTextFence) {
  const rows = currentAttempt(store, input)
  if (!rows || !isOneOf(rows.unit.status, ACTIVE_UNIT_STATUSES) || !isOneOf(rows.job.status, ['running', 'queued'])) {
    throw new Error('过期或已撤销的尝试不能提交')
  }
  return rows
}

export function childrenOf(store: Store, coordinator: UnitRow): UnitRow[] {
  const sql = `${SELECT_UNITS} WHERE u.job_id = ? AND ${MANAGER} = ? AND +u.status != 'superseded' ORDER BY +u.priority, u.rowid`
  return store.all(sql, coordinator.job_id, coordinator.id)
}

/** All chapters of the block are saved. Running it again sends no request, so nothing has to be agreed to. */
export function isReadThrough(store: Store, unit: UnitRow): boolean {
  const chapters = unit.kind === 'reading' ? childrenOf(store, unit) : []
  return chapters.length > 0 && chapters.every(({ status }) => status === 'done')
}

/** Another run of the coordinator would start a child, or find them all done. */
export function canCoordinatorGoOn(store: Store, coordinator: UnitRow): boolean {
  const statuses = childrenOf(store, coordinator).map(({ status }) => status)
  return statuses.includes('pending') || statuses.every((status) => status === 'done')
}
