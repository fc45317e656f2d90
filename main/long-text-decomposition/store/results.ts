// A checked result is staged first and committed then. Once staged it is never lost, overwritten or asked for again.
import { json } from '@shared/long-text-decomposition/encoding'
import { nowIso } from '@shared/values'
import { hash } from '../hash'
import type { LongTextStoreInput } from './api'
import { usageJson } from './checks'
import type { Store } from './context'
import { resultRecord } from './records'
import { childrenOf, fence, findJob, findUnit } from './rows'
import type { JobRow, ResultRow, UnitRow } from './schema'

/** The registry and a topic's candidates cover the whole book: some 10 to 15 MiB for each thousand chapters. */
export const MAX_RESULT_BYTES = 128 * 1024 * 1024

export function lookUpResult(store: Store, job: JobRow, resultId: string): ResultRow | undefined {
  return store.one('SELECT * FROM ltd_results WHERE id = ? AND job_id = ?', String(resultId), job.id)
}

export function findResult(store: Store, job: JobRow, resultId: string): ResultRow {
  const result = lookUpResult(store, job, resultId)
  if (!result) throw new Error('成果不存在或不属于当前任务')
  return result
}

export function lookUpStaged(store: Store, attemptId: string | null): ResultRow | undefined {
  return store.one('SELECT * FROM ltd_staged WHERE attempt_id = ?', attemptId)
}

/** Its ids are fixed by the unit's input, whichever attempt produces it. */
function newResult(unit: UnitRow, attemptId: string, data: string, usage: string | null): ResultRow {
  const key = hash({ jobId: unit.job_id, unitId: unit.id, inputHash: unit.input_hash })
  return {
    id: `result_${key}`,
    job_id: unit.job_id,
    unit_id: unit.id,
    attempt_id: attemptId,
    input_hash: unit.input_hash,
    kind: unit.kind,
    data_json: data,
    usage_json: usage,
    created_at: nowIso(),
    publication_id: `publication_${key}`,
  }
}

function columnsOf(result: ResultRow) {
  const { id, job_id, unit_id, attempt_id, input_hash, kind, data_json, usage_json, created_at } = result
  return [id, job_id, unit_id, attempt_id, input_hash, kind, data_json, usage_json, created_at, result.publication_id]
}

function markDone(store: Store, result: ResultRow, attemptCount: number): void {
  store.run(
    `UPDATE ltd_units SET status = 'done', result_id = ?, active_attempt_id = ?, attempt_count = ?, lease_until = NULL,
      error = NULL, updated_at = ?
    WHERE job_id = ? AND id = ?`,
    result.id,
    result.attempt_id,
    attemptCount,
    nowIso(),
    result.job_id,
    result.unit_id,
  )
}

/** For a result that no request of the unit's own has produced: a reused one, or a chapter of a reading block. */
export function saveWithoutRequest(
  store: Store,
  job: JobRow,
  unit: UnitRow,
  attempt: { id: string; number: number; requestId: string | null },
  data: string,
): ResultRow {
  const result = newResult(unit, attempt.id, data, null)
  store.run(
    `INSERT INTO ltd_attempts VALUES (?, ?, ?, ?, ?, 'done', ?, ?, NULL, NULL, ?, NULL, NULL)`,
    attempt.id,
    job.id,
    unit.id,
    job.generation,
    attempt.number,
    result.created_at,
    attempt.requestId,
    result.created_at,
  )
  store.insert('ltd_results', ...columnsOf(result))
  markDone(store, result, attempt.number)
  return result
}

export function stageResult(store: Store, input: LongTextStoreInput<'stageResult'>) {
  const data = json(input.data, MAX_RESULT_BYTES)
  const usage = usageJson(input.usage)
  const { job, unit, attempt } = fence(store, input)
  let staged = lookUpStaged(store, attempt.id)
  if (staged && (staged.data_json !== data || staged.usage_json !== usage)) throw new Error('同一尝试不能暂存不同结果')
  if (!staged) {
    if (unit.kind === 'coordinator' && childrenOf(store, unit).some(({ status }) => status !== 'done')) {
      throw new Error('这一批还有步骤没有完成')
    }
    staged = newResult(unit, attempt.id, data, usage)
    store.insert('ltd_staged', ...columnsOf(staged), job.generation)
    store.run(
      `UPDATE ltd_units SET status = 'saving', updated_at = ? WHERE job_id = ? AND id = ?`,
      staged.created_at,
      job.id,
      unit.id,
    )
    store.run(
      `UPDATE ltd_attempts SET state = 'saving', usage_json = coalesce(?, usage_json) WHERE id = ?`,
      usage,
      attempt.id,
    )
    store.event(job, 'unit.staged', { resultId: staged.id }, unit.id, attempt.id)
  }
  return { resultId: staged.id, attemptId: attempt.id, stagedAt: staged.created_at }
}

/** The generation plays no part: a staged result outlives a pause and a crash. */
export function mayCommit(unit: UnitRow, staged: ResultRow): boolean {
  return staged.input_hash === unit.input_hash && staged.attempt_id === unit.active_attempt_id
}

export function commitStaged(store: Store, job: JobRow, unit: UnitRow, staged: ResultRow): ResultRow {
  if (!mayCommit(unit, staged) || job.status === 'cancelled') throw new Error('暂存结果的写入资格已撤销')
  const saved = lookUpResult(store, job, staged.id)
  if (!saved) store.insert('ltd_results', ...columnsOf(staged))
  else if (saved.attempt_id !== staged.attempt_id || saved.data_json !== staged.data_json) {
    throw new Error('已保存结果与暂存提交冲突')
  }
  markDone(store, staged, unit.attempt_count)
  store.run(
    `UPDATE ltd_attempts SET state = 'done', ended_at = ?, error = NULL WHERE id = ?`,
    nowIso(),
    staged.attempt_id,
  )
  store.run('DELETE FROM ltd_staged WHERE attempt_id = ?', staged.attempt_id)
  store.event(job, 'unit.saved', { resultId: staged.id }, unit.id, staged.attempt_id)
  return staged
}

export function commitResult(store: Store, input: LongTextStoreInput<'commitResult'>) {
  const job = findJob(store, input)
  const unit = findUnit(store, job, input.unitId)
  if (unit.result_id && unit.active_attempt_id === input.attemptId) {
    return resultRecord(store, findResult(store, job, unit.result_id))
  }
  const staged = lookUpStaged(store, fence(store, input).attempt.id)
  if (!staged) throw new Error('没有已验证的暂存结果')
  return resultRecord(store, commitStaged(store, job, unit, staged))
}

export function retryCommit(store: Store, input: LongTextStoreInput<'retryCommit'>) {
  const job = findJob(store, input)
  if (job.status === 'cancelled') throw new Error('已取消任务不能提交暂存结果')
  const unit = findUnit(store, job, input.unitId)
  if (unit.result_id) return resultRecord(store, findResult(store, job, unit.result_id))
  const staged = lookUpStaged(store, unit.active_attempt_id)
  if (!staged) throw new Error('没有可恢复的暂存结果，不会自动重新调用模型')
  return resultRecord(store, commitStaged(store, job, unit, staged))
}
