// How units enter a job. A unit's id stands for its input: new input needs a new id.
import { json } from '@shared/long-text-decomposition/encoding'
import type { LongTextUnitSpec, StoredUnitSpec } from '@shared/long-text-decomposition/records'
import {
  isTansyWorkflow,
  LONG_TEXT_MODEL_ROLES,
  LONG_TEXT_UNIT_KINDS,
} from '@shared/long-text-decomposition/vocabulary'
import { groupBy, isOneOf, nowIso } from '@shared/values'
import { hash } from '../hash'
import type { LongTextStoreInput } from './api'
import { text } from './checks'
import type { Store } from './context'
import { summary } from './records'
import { findJob, hasEnded, lookUpUnit, modelsOf } from './rows'
import type { JobRow, UnitRow } from './schema'
import { findChunkPlace } from './source'

const MAX_LIST_LENGTH = 10_000
const MAX_SPEC_BYTES = 256 * 1024

const distinct = (ids: readonly string[] = []) => [...new Set(ids)]

/** The lists of units and results are limited by their length: the last units of a long novel name thousands. */
export function specJson(spec: StoredUnitSpec): string {
  json({ ...spec, dependsOn: [], resultIds: [] }, MAX_SPEC_BYTES)
  return json(spec)
}

function unitInputHash(store: Store, job: JobRow, spec: StoredUnitSpec): string {
  const configuration = store.configuration(job)
  const chunkOf = (id: string) =>
    store.only(
      'SELECT hash, chapter_id, start_offset, end_offset FROM ltd_chunks WHERE source_id = ? AND id = ?',
      job.source_id,
      id,
    )
  return hash({
    source: spec.kind === 'reading' ? spec.chunkIds.map(chunkOf) : job.source_id,
    spec: { ...spec, priority: undefined, supersededBy: undefined },
    model: modelsOf(job)[spec.modelRole],
    ...(isTansyWorkflow(configuration) && { workflowVersion: configuration.workflowVersion, configuration }),
  })
}

function checkedSpec(store: Store, job: JobRow, given: LongTextUnitSpec, listed: ReadonlySet<string>): StoredUnitSpec {
  if (!isOneOf(given.kind, LONG_TEXT_UNIT_KINDS)) throw new Error('工作单元类型无效')
  text(given.title, '单元标题', 2048)
  const spec = {
    ...given,
    dependsOn: distinct(given.dependsOn),
    chunkIds: distinct(given.chunkIds),
    resultIds: distinct(given.resultIds),
    modelRole: given.modelRole ?? (given.kind === 'reading' ? 'reading' : 'integration'),
    priority: given.priority ?? 0,
  }
  const { dependsOn, chunkIds, resultIds } = spec
  const isTooLong = [dependsOn, chunkIds, resultIds].some(({ length }) => length > MAX_LIST_LENGTH)
  if (isTooLong || !isOneOf(spec.modelRole, LONG_TEXT_MODEL_ROLES) || !Number.isSafeInteger(spec.priority)) {
    throw new Error('单元配置无效')
  }
  const isUnit = (id: string) =>
    listed.has(id) || store.has('SELECT 1 FROM ltd_units WHERE job_id = ? AND id = ?', job.id, id)
  const isResult = (id: string) => store.has('SELECT 1 FROM ltd_results WHERE id = ? AND job_id = ?', id, job.id)
  if (dependsOn.includes(spec.id) || !dependsOn.every(isUnit)) throw new Error('依赖不存在或自循环')
  if (!chunkIds.every((id) => findChunkPlace(store, job.source_id, id))) throw new Error('来源片段不属于该任务')
  if (!resultIds.every(isResult)) throw new Error('成果引用不属于该任务')
  return spec
}

function insertDependencies(store: Store, job: JobRow, spec: StoredUnitSpec): void {
  for (const id of spec.dependsOn)
    store.run('INSERT OR IGNORE INTO ltd_dependencies VALUES (?, ?, ?)', job.id, spec.id, id)
}

/** Stored units never gain a dependency here, so a circle can only lie among the new ones. */
function refuseCircles(specs: readonly StoredUnitSpec[]): void {
  const listed = new Set(specs.map(({ id }) => id))
  const edges = specs.flatMap(({ id, dependsOn }) => dependsOn.filter((on) => listed.has(on)).map((on) => ({ id, on })))
  const dependents = groupBy(edges, ({ on }) => on)
  const waitsFor = new Map([...groupBy(edges, ({ id }) => id)].map(([id, { length }]) => [id, length]))
  const free = [...listed].filter((id) => !waitsFor.has(id))
  for (const freed of free) {
    for (const { id } of dependents.get(freed) ?? []) {
      const left = (waitsFor.get(id) ?? 0) - 1
      waitsFor.set(id, left)
      if (!left) free.push(id)
    }
  }
  if (free.length < listed.size) throw new Error('工作单元依赖成环')
}

export function insertUnits(store: Store, job: JobRow, given: readonly LongTextUnitSpec[]): void {
  if (given.length > MAX_LIST_LENGTH) throw new Error('单批工作单元过多')
  const listed = new Set(given.map(({ id }) => text(id, '单元')))
  if (listed.size < given.length) throw new Error('工作单元 ID 重复')
  const specs = given.map((spec) => checkedSpec(store, job, spec, listed))
  for (const spec of specs) {
    const encoded = specJson(spec)
    const inputHash = unitInputHash(store, job, spec)
    const stored = lookUpUnit(store, job, spec.id)
    if (stored?.input_hash === inputHash) continue
    if (stored) throw new Error('同一单元 ID 的输入不能变化；请创建新版本')
    store.run(
      `INSERT INTO ltd_units VALUES (?, ?, ?, ?, ?, 'pending', ?, ?, 0, NULL, NULL, NULL, ?, ?, NULL)`,
      job.id,
      spec.id,
      spec.kind,
      spec.title,
      spec.modelRole,
      inputHash,
      encoded,
      nowIso(),
      spec.priority,
    )
    insertDependencies(store, job, spec)
  }
  refuseCircles(specs)
}

/** Gives a unit that has no result yet a new input, and so a new result id. */
export function rewriteUnit(store: Store, job: JobRow, spec: StoredUnitSpec): void {
  store.run(
    'UPDATE ltd_units SET spec_json = ?, input_hash = ?, updated_at = ? WHERE job_id = ? AND id = ?',
    specJson(spec),
    unitInputHash(store, job, spec),
    nowIso(),
    job.id,
    spec.id,
  )
  store.run('DELETE FROM ltd_dependencies WHERE job_id = ? AND unit_id = ?', job.id, spec.id)
  insertDependencies(store, job, spec)
}

/** No attempt holds the unit any more. */
export function releaseUnit(store: Store, unit: UnitRow, status: UnitRow['status'], error: string | null = null): void {
  store.run(
    `UPDATE ltd_units SET status = ?, error = ?, active_attempt_id = NULL, lease_until = NULL, updated_at = ?
    WHERE job_id = ? AND id = ?`,
    status,
    error,
    nowIso(),
    unit.job_id,
    unit.id,
  )
}

export function addUnits(store: Store, input: LongTextStoreInput<'addUnits'>) {
  const job = findJob(store, input)
  if (hasEnded(job) || job.status === 'pausing') throw new Error('当前任务状态不能添加工作单元')
  insertUnits(store, job, input.units)
  const phase = text(input.phase ?? job.phase, '阶段', 128)
  store.run('UPDATE ltd_jobs SET phase = ? WHERE id = ?', phase, job.id)
  store.event(job, 'units.added', { count: input.units.length, phase })
  return summary(store, job)
}
