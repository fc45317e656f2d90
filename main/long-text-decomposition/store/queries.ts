// The operations that only read.
import { withLineFeeds } from '@shared/adaptation/chapter-index'
import { isOfText, sourceMarkOf } from '@shared/chapters/source-mark'
import { buildAssetExtractionRecord } from '@shared/extraction/state'
import { utf8Bytes } from '@shared/long-text-decomposition/encoding'
import type { LongTextSourceIndex } from '@shared/long-text-decomposition/records'
import type { LongTextSourceChapter } from '@shared/long-text-decomposition/source-chapter'
import { locateTargetedAssetSource } from '@shared/long-text-decomposition/targeted-asset'
import { dropUndefined } from '@shared/values'
import { hash } from '../hash'
import type { LongTextStoreInput, LongTextUnitSource } from './api'
import { page, text } from './checks'
import type { Store } from './context'
import { attemptRecord, resultRecord, resultRef, sourceOf, summary, unitRecord } from './records'
import { findResult, lookUpResult } from './results'
import {
  findAccountJob,
  findJob,
  findSessionJob,
  findUnit,
  IS_UNFINISHED,
  lookUpAttempt,
  MANAGER,
  SELECT_ATTEMPTS,
  SELECT_JOBS,
  SELECT_UNITS,
  specOf,
} from './rows'
import type { AttemptRow, EventRow, JobRow, ResultRow, UnitRow } from './schema'
import { skippedChapters } from './skip'
import { checkChapters, findChunk, readChapters } from './source'

const MAX_UNIT_INPUT_BYTES = 16 * 1024 * 1024

type Paged<Row> = Row & { cursor: number }

export function getSummary(store: Store, input: LongTextStoreInput<'getSummary'>) {
  return summary(store, findJob(store, input))
}

export function authorize(store: Store, input: LongTextStoreInput<'authorize'>) {
  return summary(store, input.readOnly ? findAccountJob(store, input) : findSessionJob(store, input))
}

export function listJobs(store: Store, input: LongTextStoreInput<'listJobs'>) {
  const projectId = text(input.projectId, '项目')
  const sql = `${SELECT_JOBS} WHERE project_id = ? AND rowid > ? ORDER BY rowid LIMIT ?`
  const read = (after: number, count: number) => store.all<Paged<JobRow>>(sql, projectId, after, count)
  return page(input, read, (job) => summary(store, job))
}

export function getSourceIndex(store: Store, input: LongTextStoreInput<'getSourceIndex'>): LongTextSourceIndex {
  const job = findJob(store, input)
  const source = sourceOf(store, job)
  const targeted = store.configuration(job).targetedAsset ? true : undefined
  const chapters = store.all<LongTextSourceIndex['chapters'][number]>(
    `SELECT id, title, ordinal + 1 AS number, reach - utf16_length - 2 AS startOffset, reach - 2 AS endOffset, hash
    FROM (SELECT id, title, ordinal, hash, utf16_length, sum(utf16_length + 2) OVER (ORDER BY ordinal) AS reach
      FROM ltd_chapters WHERE source_id = ?)
    ORDER BY ordinal`,
    source.id,
  )
  const sql = `SELECT 1 FROM ltd_units WHERE job_id = ? AND kind = 'reading' AND status ${IS_UNFINISHED}`
  function extractedChapters() {
    if (targeted) return []
    const skipped = skippedChapters(store, job)
    return readChapters(store, source.id).filter(({ id }) => !skipped.has(id))
  }
  return dropUndefined({
    revision: source.revision,
    hash: source.hash,
    offsetBasis: 'chapters-joined-with-two-newlines',
    targeted,
    chapters,
    assetExtractionRecords: store.has(sql, job.id)
      ? undefined
      : extractedChapters().map((chapter) => buildAssetExtractionRecord(chapter)),
  })
}

/** What its chapters are called by now, and where they stand, is no other text: the job goes on with its own. */
function tellTheSame(read: readonly LongTextSourceChapter[], now: readonly LongTextSourceChapter[]): boolean {
  const texts = new Map(read.map(({ id, text }) => [id, text]))
  return now.length === texts.size && now.every(({ id, text }) => isOfText(sourceMarkOf(texts.get(id) ?? ''), text))
}

export function validateSource(store: Store, { chapters, ...access }: LongTextStoreInput<'validateSource'>) {
  const job = findJob(store, access)
  checkChapters(chapters, { repeated: '来源章节无效或重复', malformed: '来源章节无效或重复' })
  const [expectedHash, current] = [sourceOf(store, job).hash, hash(chapters)]
  const matches = current === expectedHash || tellTheSame(readChapters(store, job.source_id), chapters)
  return { matches, hash: current, expectedHash }
}

export function isReadFrom(store: Store, { text, ...access }: LongTextStoreInput<'isReadFrom'>): boolean {
  const job = findJob(store, access)
  const read = readChapters(store, job.source_id).map((chapter) => chapter.text)
  // Older adaptations begin at the first heading.
  const start = store.configuration(job).legacySource?.chapters[0]?.startOffset
  return withLineFeeds(text.trim()).slice(start).trim() === withLineFeeds(read.join('')).trim()
}

export function locateAssets(_store: Store, { chapters, request }: LongTextStoreInput<'locateAssets'>) {
  return locateTargetedAssetSource(chapters, request)
}

export function getUnit(store: Store, input: LongTextStoreInput<'getUnit'>) {
  const job = findJob(store, input)
  return unitRecord(store, job, findUnit(store, job, input.unitId))
}

export function listUnits(store: Store, input: LongTextStoreInput<'listUnits'>) {
  const job = findJob(store, input)
  const manager = typeof input.managedBy === 'string' ? [input.managedBy] : []
  const sql = `${SELECT_UNITS} WHERE u.job_id = ? ${manager.length ? `AND ${MANAGER} = ?` : ''}
    AND u.rowid > ? ORDER BY u.rowid LIMIT ?`
  const read = (after: number, count: number) => store.all<UnitRow>(sql, job.id, ...manager, after, count)
  return page(input, read, (unit) => unitRecord(store, job, unit))
}

export function getUnitInput(store: Store, input: LongTextStoreInput<'getUnitInput'>): LongTextUnitSource {
  const job = findJob(store, input)
  const spec = specOf(findUnit(store, job, input.unitId))
  let bytes = 0
  function count(read: string): void {
    bytes += utf8Bytes(read)
    if (bytes > MAX_UNIT_INPUT_BYTES) throw new Error('资料包超过有界读取预算，请按专题／实体拆分引用后重试')
  }

  const chunks = spec.chunkIds.map((id) => {
    const chunk = findChunk(store, job.source_id, id)
    if (!chunk) throw new Error('来源片段不属于该任务')
    count(chunk.text)
    return chunk
  })
  const resultIds = input.omitResults
    ? []
    : [...spec.resultIds, ...spec.dependsOn.flatMap((id) => findUnit(store, job, id).result_id ?? [])]
  const results = [...new Set(resultIds)].map((id) => {
    const result = lookUpResult(store, job, id)
    if (!result) throw new Error('依赖成果不存在')
    count(result.data_json)
    return resultRecord(store, result)
  })
  return { chunks, results, input: spec.input ?? null }
}

export function listAttempts(store: Store, input: LongTextStoreInput<'listAttempts'>) {
  const job = findJob(store, input)
  const unit = input.unitId ? [String(input.unitId)] : []
  const sql = `${SELECT_ATTEMPTS} WHERE a.job_id = ? ${unit.length ? 'AND a.unit_id = ?' : ''}
    AND a.rowid > ? ORDER BY a.rowid LIMIT ?`
  return page(input, (after, count) => store.all<AttemptRow>(sql, job.id, ...unit, after, count), attemptRecord)
}

export function getAttemptDiagnostic(store: Store, input: LongTextStoreInput<'getAttemptDiagnostic'>) {
  const attempt = lookUpAttempt(store, findJob(store, input), text(input.attemptId, '尝试'))
  if (!attempt) throw new Error('尝试不存在或不属于当前任务')
  const sql = 'SELECT payload_json FROM ltd_attempt_diagnostics WHERE attempt_id = ?'
  return JSON.parse(store.one<{ payload_json: string }>(sql, attempt.id)?.payload_json ?? 'null')
}

export function getResult(store: Store, input: LongTextStoreInput<'getResult'>) {
  return resultRecord(store, findResult(store, findJob(store, input), input.resultId))
}

export function listResults(store: Store, input: LongTextStoreInput<'listResults'>) {
  const job = findJob(store, input)
  const sql = `SELECT rowid AS cursor, id, job_id, unit_id, attempt_id, input_hash, kind, usage_json, created_at, publication_id
    FROM ltd_results WHERE job_id = ? AND rowid > ? ORDER BY rowid LIMIT ?`
  const read = (after: number, count: number) =>
    store.all<Paged<Omit<ResultRow, 'data_json'>>>(sql, job.id, after, count)
  return page(input, read, (result) => resultRef(store, result))
}

export function listEvents(store: Store, input: LongTextStoreInput<'listEvents'>) {
  const job = findJob(store, input)
  const sql = 'SELECT sequence AS cursor, * FROM ltd_events WHERE job_id = ? AND sequence > ? ORDER BY sequence LIMIT ?'
  const read = (after: number, count: number) => store.all<Paged<EventRow>>(sql, job.id, after, count)
  return page({ cursor: input.afterSequence, limit: input.limit }, read, (event) =>
    dropUndefined({
      jobId: job.id,
      projectId: job.project_id,
      sequence: event.sequence,
      kind: event.kind,
      at: event.at,
      unitId: event.unit_id ?? undefined,
      attemptId: event.attempt_id ?? undefined,
      data: JSON.parse(event.data_json),
    }),
  )
}
