// What an attempt has paid for is kept while it runs, so that no pause and no failure makes the next one ask again: the
// chapters of a reading block, a long one in parts, and the progress of a unit that takes many requests.
import { json, MAX_JSON_BYTES, utf8Bytes } from '@shared/long-text-decomposition/encoding'
import { isOneOf, nowIso } from '@shared/values'
import type { LongTextReadingPart, LongTextStoreInput } from './api'
import { newId, text } from './checks'
import type { Store } from './context'
import { resultRecord } from './records'
import { findResult, MAX_RESULT_BYTES, saveWithoutRequest } from './results'
import { fence, findJob, findUnit, specOf } from './rows'
import type { UnitRow } from './schema'

function isCheckpointOf(block: UnitRow, chapter: UnitRow): boolean {
  const { tansyBlock, checkpoints = [] } = specOf(block).input ?? {}
  return tansyBlock === true && checkpoints.includes(chapter.id) && specOf(chapter).input?.managedBy === block.id
}

function storedParts(store: Store, chapter: UnitRow) {
  const sql = 'SELECT part_id, data_json FROM ltd_reading_parts WHERE job_id = ? AND unit_id = ? ORDER BY rowid'
  return store.all<{ part_id: string; data_json: string }>(sql, chapter.job_id, chapter.id)
}

export function getReadingParts(store: Store, input: LongTextStoreInput<'getReadingParts'>): LongTextReadingPart[] {
  const chapter = findUnit(store, findJob(store, input), input.checkpointId)
  return storedParts(store, chapter).map((part) => ({ ...JSON.parse(part.data_json), stagedPartId: part.part_id }))
}

export function stageReadingPart(store: Store, input: LongTextStoreInput<'stageReadingPart'>) {
  const { job, unit: block, attempt } = fence(store, input)
  const chapter = findUnit(store, job, input.checkpointId)
  if (!isCheckpointOf(block, chapter) || chapter.status === 'done') throw new Error('章节分段不属于当前未完成阅读块')
  const partId = text(input.partId, '分段编号', 120)
  const data = json(input.data)
  const parts = storedParts(store, chapter)
  const stored = parts.find(({ part_id }) => part_id === partId)
  if (stored && stored.data_json !== data) throw new Error('已暂存分段不可覆盖，请用新编号补交')
  if (!stored) {
    if (parts.reduce((bytes, part) => bytes + utf8Bytes(part.data_json), utf8Bytes(data)) > MAX_JSON_BYTES) {
      throw new Error('单章暂存资料超过保存预算，已保存分段保留')
    }
    store.insert('ltd_reading_parts', job.id, chapter.id, partId, data, nowIso())
    store.event(job, 'chapter.part_staged', { partId, parentUnitId: block.id }, chapter.id, attempt.id)
  }
  return getReadingParts(store, input)
}

export function saveReadingCheckpoint(store: Store, input: LongTextStoreInput<'saveReadingCheckpoint'>) {
  const data = json(input.data)
  const { job, unit: block, attempt: blockAttempt } = fence(store, input)
  const chapter = findUnit(store, job, input.checkpointId)
  if (!isCheckpointOf(block, chapter) || chapter.kind !== 'reading') throw new Error('章节检查点不属于当前授权阅读块')
  if (chapter.result_id) {
    const saved = findResult(store, job, chapter.result_id)
    if (saved.data_json !== data) throw new Error('已保存章节不能被另一份提交覆盖')
    return resultRecord(store, saved)
  }
  if (!isOneOf(chapter.status, ['pending', 'interrupted', 'failed'])) throw new Error('章节检查点当前不能提交')
  const attempt = { id: newId('checkpoint'), number: chapter.attempt_count + 1, requestId: blockAttempt.id }
  const result = saveWithoutRequest(store, job, chapter, attempt, data)
  store.event(job, 'unit.saved', { resultId: result.id, parentUnitId: block.id }, chapter.id, attempt.id)
  return resultRecord(store, result)
}

/** The unit's one part, replaced as it grows. */
export function keepProgress(store: Store, input: LongTextStoreInput<'keepProgress'>) {
  const data = json(input.data, MAX_RESULT_BYTES)
  const { job, unit } = fence(store, input)
  const sql = 'INSERT OR REPLACE INTO ltd_reading_parts VALUES (?, ?, ?, ?, ?)'
  store.run(sql, job.id, unit.id, 'progress', data, nowIso())
  return null
}
