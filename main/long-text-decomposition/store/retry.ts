// How a unit that has stopped runs again. One whose output ran out is made smaller, never repeated unchanged.
import { assetExtractionTypes } from '@shared/extraction/types'
import type { LongTextChunk, LongTextUnitSpec } from '@shared/long-text-decomposition/records'
import { OUTPUT_BUDGET_EXHAUSTED } from '@shared/long-text-decomposition/vocabulary'
import { beforePair } from '@shared/text/pieces'
import { isOneOf } from '@shared/values'
import { shortHash } from '../hash'
import type { LongTextStoreInput } from './api'
import type { Store } from './context'
import { summary } from './records'
import {
  findAccountJob,
  findJob,
  findUnit,
  hasAttemptsLeft,
  hasEnded,
  hasStagedResult,
  lastFailureCode,
  latestAttempt,
  SELECT_UNITS,
  specOf,
} from './rows'
import type { JobRow, UnitRow } from './schema'
import { skipReading } from './skip'
import { chaptersOfChunks, chunkAt, findChunk, storeChunk } from './source'
import { insertUnits, releaseUnit, rewriteUnit, specJson } from './units'

const MIN_HALVED_CHARACTERS = 1000
const DEFAULT_ASSETS_PER_PART = 12

/** Puts `units` into the job, and `successorIds` of them in the place of `unit`, whose history stays. */
function supersede(
  store: Store,
  job: JobRow,
  unit: UnitRow,
  { units, successorIds, refusal }: { units: readonly LongTextUnitSpec[]; successorIds: string[]; refusal: string },
): void {
  const dependents = store.all<UnitRow>(
    `${SELECT_UNITS} JOIN ltd_dependencies d ON d.job_id = u.job_id AND d.unit_id = u.id
    WHERE d.job_id = ? AND d.dependency_id = ?`,
    job.id,
    unit.id,
  )
  if (dependents.some(({ status, attempt_count }) => status !== 'pending' || attempt_count)) throw new Error(refusal)
  insertUnits(store, job, units)
  for (const spec of dependents.map(specOf)) {
    const dependsOn = [...new Set(spec.dependsOn.flatMap((id) => (id === unit.id ? successorIds : id)))]
    rewriteUnit(store, job, { ...spec, dependsOn })
  }
  const spec = specJson({ ...specOf(unit), supersededBy: successorIds })
  store.run('UPDATE ltd_units SET spec_json = ? WHERE job_id = ? AND id = ?', spec, job.id, unit.id)
  releaseUnit(store, unit, 'superseded', unit.error)
}

/** Behind the line break nearest the middle, unless that would leave a half nearly as long as the whole. */
function middleOf(text: string): number {
  const middle = Math.floor(text.length / 2)
  const distance = (at: number) => Math.abs(at - middle)
  const [nearest] = [text.lastIndexOf('\n', middle - 1) + 1, text.indexOf('\n', middle) + 1]
    .filter((at) => distance(at) < text.length * 0.4)
    .sort((a, b) => distance(a) - distance(b))
  return nearest ?? beforePair(text, middle)
}

function halvesOf(chunk: LongTextChunk): LongTextChunk[] {
  const { text, start } = chunk
  if (text.length < MIN_HALVED_CHARACTERS) {
    throw new Error('该单元输出预算耗尽且已是单片；不会原样重试，请使用更小来源范围创建新版本')
  }
  const cut = middleOf(text)
  return [
    chunkAt({ ...chunk, end: start + cut }, text.slice(0, cut)),
    chunkAt({ ...chunk, start: start + cut }, text.slice(cut)),
  ]
}

/** Answers the units that read the text of this one from now on. */
export function splitReading(store: Store, job: JobRow, unit: UnitRow): UnitRow[] {
  if (unit.kind !== 'reading') throw new Error('该专题输出预算耗尽；不会原样重试，请调整专题范围后创建新版本')
  const spec = specOf(unit)
  const whole = spec.chunkIds.map((id) => {
    const chunk = findChunk(store, job.source_id, id)
    if (!chunk) throw new Error('待拆分来源片段不存在，未改变任务')
    return chunk
  })
  const chunks = whole.length > 1 ? whole : whole.flatMap(halvesOf)
  if (unit.result_id || hasStagedResult(store, unit)) throw new Error('已有保存或暂存成果的单元不能被拆分替代')
  for (const chunk of chunks) storeChunk(store, job.source_id, chunk)

  const units = chunks.map((chunk) => ({
    ...spec,
    id: `reading:split_${shortHash({ parent: unit.id, chunkId: chunk.id })}`,
    title: `拆分共读 · 第${chunk.chapterOrder + 1}章 · ${chunk.chapterTitle.slice(0, 240)}（${chunk.start + 1}–${chunk.end}）`,
    chunkIds: [chunk.id],
    replacesUnitId: unit.id,
    input: { ...spec.input, sourceChapters: chaptersOfChunks([chunk]) },
  }))
  const childUnitIds = units.map(({ id }) => id)
  const refusal = '依赖单元已有执行历史，不能改变其来源；请创建新版本'
  supersede(store, job, unit, { units, successorIds: childUnitIds, refusal })
  store.event(
    job,
    'unit.split_after_output_exhaustion',
    {
      code: OUTPUT_BUDGET_EXHAUSTED,
      childUnitIds,
      chunkCount: chunks.length,
      preservedAttemptCount: unit.attempt_count,
    },
    unit.id,
    latestAttempt(store, unit)?.id,
  )
  return childUnitIds.map((id) => findUnit(store, job, id))
}

/** The block hands in less at a time; its saved chapters and staged parts stay. */
function reduceSubmissions(store: Store, job: JobRow, block: UnitRow): void {
  if (!hasAttemptsLeft(job, block)) throw new Error('已达到单元尝试上限，已暂存资料保留')
  const spec = specOf(block)
  const maxAssetsPerPart = Math.max(1, Math.floor((spec.input?.maxAssetsPerPart ?? DEFAULT_ASSETS_PER_PART) / 2))
  const reduced = { chaptersPerSubmission: 1, maxAssetsPerPart }
  rewriteUnit(store, job, { ...spec, input: { ...spec.input, ...reduced } })
  releaseUnit(store, block, 'pending')
  store.event(job, 'unit.output_batch_reduced', reduced, block.id)
}

/** The limit is for what the studio repeats by itself. The unit reads the same as before, so its input hash stays. */
function allowOneMore(store: Store, job: JobRow, unit: UnitRow): void {
  const spec = specOf(unit)
  const allowedAnew = (spec.input?.allowedAnew ?? 0) + 1
  const changed = specJson({ ...spec, input: { ...spec.input, allowedAnew } })
  store.run('UPDATE ltd_units SET spec_json = ? WHERE job_id = ? AND id = ?', changed, job.id, unit.id)
}

export function retryUnit(store: Store, input: LongTextStoreInput<'retryUnit'>) {
  const job = findAccountJob(store, input)
  const unit = findUnit(store, job, input.unitId)
  if (unit.status === 'superseded') return summary(store, job)
  const hasStopped = isOneOf(unit.status, ['failed', 'interrupted', 'submission_unknown'])
  if (!hasStopped || hasEnded(job) || job.status === 'pausing') throw new Error('当前状态不能重试该单元')
  if (input.skips) {
    skipReading(store, job, unit)
    return summary(store, job)
  }
  if (unit.status === 'submission_unknown' && input.allowUnknownRetry !== true) {
    throw new Error('上次请求是否受理不明，重试需显式计入可能重复费用')
  }
  // A coordinator has no input that could be made smaller, and no limit: see `resume`.
  const isCoordinator = unit.kind === 'coordinator'
  if (!isCoordinator && lastFailureCode(store, unit) === OUTPUT_BUDGET_EXHAUSTED) {
    if (specOf(unit).input?.tansyBlock) reduceSubmissions(store, job, unit)
    else splitReading(store, job, unit)
    return summary(store, job)
  }
  if (!isCoordinator && !hasAttemptsLeft(job, unit)) allowOneMore(store, job, unit)
  releaseUnit(store, unit, 'pending')
  store.event(job, 'unit.retry_queued', { previousState: unit.status }, unit.id)
  return summary(store, job)
}

/** For a topic that was too large to be sent. A request that has left the machine is never planned anew. */
export function replaceUnsentIntegration(store: Store, input: LongTextStoreInput<'replaceUnsentIntegration'>) {
  const { units, replacementUnitId } = input
  const job = findJob(store, input)
  const unit = findUnit(store, job, input.unitId)
  if (unit.status === 'superseded') return summary(store, job)
  const mayBeReplaced =
    isOneOf(job.status, ['paused', 'blocked', 'failed']) &&
    isOneOf(unit.status, ['interrupted', 'failed', 'pending']) &&
    isOneOf(unit.kind, assetExtractionTypes) &&
    !hasStagedResult(store, unit) &&
    !store.has('SELECT 1 FROM ltd_attempts WHERE job_id = ? AND unit_id = ? AND sent_at IS NOT NULL', job.id, unit.id)
  if (!mayBeReplaced) throw new Error('只能替换未发送请求的本地失败专题')
  const replacement = units.find(({ id }) => id === replacementUnitId)
  if (replacement?.kind !== unit.kind || units.some(({ id }) => id === unit.id)) throw new Error('替代专题不匹配')
  const refusal = '后续单元已有执行历史，不能替换来源'
  supersede(store, job, unit, { units, successorIds: [replacementUnitId], refusal })
  store.event(job, 'unit.replanned_before_submission', { replacementUnitId }, unit.id)
  return summary(store, job)
}
