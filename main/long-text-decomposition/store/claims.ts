// The store decides which unit runs next. In an asset job most units are gathered under a coordinator, which starts them.
import type { LongTextAssignment, LongTextClaim, LongTextRetryFeedback } from '@shared/long-text-decomposition/records'
import { isTansyWorkflow, type LongTextPhase } from '@shared/long-text-decomposition/vocabulary'
import { clamp, dropUndefined, nowIso } from '@shared/values'
import { shortHash } from '../hash'
import type { LongTextStoreInput } from './api'
import { newId } from './checks'
import type { Store } from './context'
import { readsInBatches } from './reading-plan'
import { attemptRecord, summary, unitRecord } from './records'
import { shareReading } from './reuse'
import {
  childrenOf,
  fence,
  findJob,
  findSessionJob,
  findUnit,
  hasAttemptsLeft,
  IS_ACTIVE,
  MANAGER,
  modelsOf,
  SELECT_ATTEMPTS,
  SELECT_UNITS,
  specOf,
} from './rows'
import type { JobRow, UnitRow } from './schema'
import { insertUnits, specJson } from './units'

const MINUTE = 60_000
const MAX_DISPATCHED = 20
const COORDINATOR_LABELS: Partial<Record<LongTextPhase, string>> = { reading: '通读', registry: '名册' }

const WAITS_FOR_OTHERS = `EXISTS (
  SELECT 1 FROM ltd_dependencies d CROSS JOIN ltd_units o ON o.job_id = d.job_id AND o.id = d.dependency_id
  WHERE d.job_id = u.job_id AND d.unit_id = u.id AND o.status != 'done')`

/** The units of an asset job that run without a coordinator. */
const RUNS_ALONE = `(u.kind IN ('coordinator', 'coverage') OR u.id = 'registry'
  OR u.spec_json ->> '$.input.assetBatch.mode' IS 'collect')`

/** A coordinator waits only when it has work to do, so its attempts are not counted here. */
function readyUnits(store: Store, job: JobRow, condition: string, count: number): UnitRow[] {
  return store.all(
    `${SELECT_UNITS} INDEXED BY ltd_units_by_status
    WHERE u.job_id = ? AND u.status = 'pending' AND ${MANAGER} IS NULL AND ${condition}
      AND (u.kind = 'coordinator' OR spent_attempts < ?) AND NOT ${WAITS_FOR_OTHERS}
    ORDER BY u.priority, u.rowid LIMIT ?`,
    job.id,
    job.max_attempts,
    count,
  )
}

/** A resume leaves no unit interrupted, so one in a running job was turned away by the cloud, as the next would be. */
function mayStartUnits(store: Store, job: JobRow): boolean {
  const sql = `SELECT 1 FROM ltd_units WHERE job_id = ? AND status = 'interrupted'`
  return job.status === 'running' && !store.has(sql, job.id)
}

function assignmentOf(unit: UnitRow): LongTextAssignment {
  if (unit.kind === 'reading') return { id: unit.id, role: 'reader' }
  if (unit.kind === 'registry') return { id: unit.id, role: 'registrar' }
  return { id: unit.id, role: specOf(unit).input?.topic || 'archivist' }
}

function retryFeedbackOf(store: Store, unit: UnitRow): LongTextRetryFeedback | undefined {
  const diagnostic = store.one<{ payload_json: string }>(
    `SELECT d.payload_json FROM ltd_attempts a JOIN ltd_attempt_diagnostics d ON d.attempt_id = a.id
    WHERE a.job_id = ? AND a.unit_id = ? AND a.state = 'failed' ORDER BY a.number DESC LIMIT 1`,
    unit.job_id,
    unit.id,
  )
  if (!diagnostic) return undefined
  const { phase, code, message, details }: LongTextRetryFeedback = JSON.parse(diagnostic.payload_json)
  return { phase, code, message, details }
}

function claimUnit(store: Store, job: JobRow, row: UnitRow, leaseMs = 10 * MINUTE): LongTextClaim {
  const attemptId = newId('attempt')
  const number = row.attempt_count + 1
  const now = nowIso()
  const leaseUntil = Date.parse(now) + Math.floor(clamp(leaseMs, 1000, 60 * MINUTE))
  store.run(
    `UPDATE ltd_units SET status = 'running', active_attempt_id = ?, attempt_count = ?, lease_until = ?, error = NULL,
      updated_at = ?
    WHERE job_id = ? AND id = ?`,
    attemptId,
    number,
    leaseUntil,
    now,
    job.id,
    row.id,
  )
  store.run(
    `INSERT INTO ltd_attempts VALUES (?, ?, ?, ?, ?, 'running', ?, NULL, NULL, NULL, NULL, NULL, NULL)`,
    attemptId,
    job.id,
    row.id,
    job.generation,
    number,
    now,
  )
  store.event(job, 'unit.claimed', { number }, row.id, attemptId)

  const unit = unitRecord(store, job, findUnit(store, job, row.id))
  if (unit.kind === 'coordinator') {
    const waiting = childrenOf(store, row).filter(({ status }) => status === 'pending')
    unit.input = { ...unit.input, assignments: waiting.map(assignmentOf) }
  }
  return dropUndefined({
    job: summary(store, job),
    unit,
    attempt: attemptRecord(store.only(`${SELECT_ATTEMPTS} WHERE a.id = ?`, attemptId)),
    model: modelsOf(job)[row.role],
    retryFeedback: retryFeedbackOf(store, row),
  })
}

const MAX_SHARED = 20

function nextUnit(store: Store, job: JobRow): UnitRow | undefined {
  const configuration = store.configuration(job)
  if (isTansyWorkflow(configuration)) return readyUnits(store, job, RUNS_ALONE, 1)[0]
  const shares = configuration.reuseReadingResults !== false && !readsInBatches(modelsOf(job).reading, configuration)
  for (;;) {
    const ready = readyUnits(store, job, 'true', shares ? MAX_SHARED : 1)
    const [first] = ready
    if (!shares || first?.kind !== 'reading') return first
    const unit = shareReading(
      store,
      job,
      ready.filter(({ kind }) => kind === 'reading'),
    )
    if (unit) return unit
  }
}

export function claim(store: Store, input: LongTextStoreInput<'claim'>) {
  const job = findSessionJob(store, input)
  if (!mayStartUnits(store, job)) return null
  const unit = nextUnit(store, job)
  return unit ? claimUnit(store, job, unit, input.leaseMs) : null
}

function dispatchableUnits(store: Store, job: JobRow, limit: number): UnitRow[] {
  if (!mayStartUnits(store, job) || !isTansyWorkflow(store.configuration(job))) return []
  const sql = `SELECT 1 FROM ltd_units WHERE job_id = ? AND kind = 'coordinator' AND (status = 'pending' OR status ${IS_ACTIVE})`
  if (store.has(sql, job.id)) return []
  return readyUnits(store, job, `NOT ${RUNS_ALONE}`, clamp(Math.floor(limit), 1, MAX_DISPATCHED))
}

export function prepareDispatch(store: Store, input: LongTextStoreInput<'prepareDispatch'>) {
  const job = findJob(store, input)
  const children = dispatchableUnits(store, job, input.limit ?? MAX_DISPATCHED)
  if (!children.length) return summary(store, job)

  const childUnitIds = children.map(({ id }) => id)
  const id = `coordinator:${shortHash(childUnitIds)}`
  const title = `${COORDINATOR_LABELS[job.phase] ?? '资产整理'}主控 · ${children.length}项`
  const assignments = children.map(assignmentOf)
  insertUnits(store, job, [{ id, kind: 'coordinator', title, priority: -1, input: { assignments } }])
  for (const child of children) {
    // The input hash stays: who starts a unit does not change what it reads.
    const spec = specOf(child)
    const managed = specJson({ ...spec, input: { ...spec.input, managedBy: id } })
    const sql = 'UPDATE ltd_units SET spec_json = ?, updated_at = ? WHERE job_id = ? AND id = ?'
    store.run(sql, managed, nowIso(), job.id, child.id)
  }
  store.event(job, 'coordinator.prepared', { childUnitIds }, id)
  return summary(store, job)
}

export function claimDispatchedUnit(store: Store, input: LongTextStoreInput<'claimDispatchedUnit'>) {
  const { job, unit: coordinator } = fence(store, input)
  if (coordinator.kind !== 'coordinator') throw new Error('只有阶段主控可以分派单元')
  const child = findUnit(store, job, input.childId)
  if (specOf(child).input?.managedBy !== coordinator.id) throw new Error('子任务不属于当前工作包')
  if (child.status === 'done') return null
  if (child.status !== 'pending' || !hasAttemptsLeft(job, child)) {
    throw new Error('子任务当前不能派发；未知请求必须先人工核实')
  }
  if (
    store.has(`SELECT 1 FROM ltd_units u WHERE u.job_id = ? AND u.id = ? AND ${WAITS_FOR_OTHERS}`, job.id, child.id)
  ) {
    throw new Error('子任务依赖未完成')
  }
  if (!mayStartUnits(store, job)) throw new Error('云端没有接受请求，已经停下；继续任务后会重新执行')
  return claimUnit(store, job, child, 15 * MINUTE)
}
