// What an earlier job of the same account has read or judged with the same input is not paid for again.
import { json } from '@shared/long-text-decomposition/encoding'
import { evidenceId } from '@shared/long-text-decomposition/reading/quotes'
import type { LongTextChunk, LongTextJobSummary } from '@shared/long-text-decomposition/records'
import { isTansyWorkflow } from '@shared/long-text-decomposition/vocabulary'
import { asRecord, isOneOf, nowIso, type UnknownRecord } from '@shared/values'
import { z } from 'zod'
import type { LongTextStoreInput } from './api'
import { isSameAccount, newId } from './checks'
import type { Store } from './context'
import { sourceOf } from './records'
import { saveWithoutRequest } from './results'
import { findJob, SELECT_JOBS, SELECT_UNITS, SKIPPED, specOf } from './rows'
import type { JobRow, ResultRow, UnitRow } from './schema'
import { findChunk } from './source'

const evidenceSchema = z.array(z.looseObject({ id: z.string(), quote: z.string(), start: z.int(), end: z.int() }))
const CITATIONS = ['evidenceIds', 'dialogueEvidenceIds']

/** Undefined when a citation names no evidence of the card. */
function withNewCitations(card: UnknownRecord, newIds: ReadonlyMap<unknown, string>): UnknownRecord | undefined {
  let isWhole = true
  const text = JSON.stringify(card, (key, value: unknown) => {
    if (!CITATIONS.includes(key)) return value
    if (Array.isArray(value) && value.every((id) => newIds.has(id))) return value.map((id) => newIds.get(id))
    isWhole = false
    return value
  })
  return isWhole ? JSON.parse(text) : undefined
}

/** The card as one of the new source, in which the same chunk may stand among other chapters. */
function rebindCard(card: UnknownRecord, chunk: LongTextChunk, job: JobRow, source: LongTextJobSummary['source']) {
  const { chapterId, chapterTitle, chapterOrder, start, end } = chunk
  const expected = { schemaVersion: 1, complete: true, chunkId: chunk.id, chunkHash: chunk.hash, chapterId, start, end }
  const { data: quotes } = evidenceSchema.safeParse(card.evidence)
  if (!quotes || Object.entries(expected).some(([key, value]) => card[key] !== value)) return undefined
  const standsInChunk = (item: (typeof quotes)[number]) =>
    item.start >= start && item.end <= end && chunk.text.slice(item.start - start, item.end - start) === item.quote
  if (!quotes.every(standsInChunk)) return undefined

  const sourceHash = source.hash
  const newIds = new Map(
    quotes.map((item) => [item.id, evidenceId(job.project_id, sourceHash, chapterId, item.start, item.end)]),
  )
  const evidence = quotes.map((item) => ({ ...item, id: newIds.get(item.id), sourceHash, chapterId, chapterTitle }))
  const place = { chapterTitle, chapterOrder, chapterNumber: chapterOrder + 1 }
  return withNewCitations({ ...card, ...place, sourceHash, sourceRevision: source.revision, evidence }, newIds)
}

/** An asset job takes readings as they are, so it takes them only from its twins. */
function lendingJobs(store: Store, job: JobRow): Set<string> {
  const isTwin = (other: JobRow) =>
    store.has(
      `SELECT 1 FROM ltd_jobs a, ltd_jobs b, ltd_sources s, ltd_sources t
      WHERE a.id = ? AND b.id = ? AND s.id = a.source_id AND t.id = b.source_id AND s.hash = t.hash
        AND a.models_json = b.models_json AND a.config_json = b.config_json`,
      job.id,
      other.id,
    )
  const needsTwin = isTansyWorkflow(store.configuration(job))
  const lenders = store
    .all<JobRow>(`${SELECT_JOBS} WHERE project_id = ? AND id != ?`, job.project_id, job.id)
    .filter((other) => isSameAccount(other.scope_json, job.scope_json) && (!needsTwin || isTwin(other)))
  return new Set(lenders.map(({ id }) => id))
}

function reusableData(store: Store, job: JobRow, unit: UnitRow, earlier: ResultRow): string | undefined {
  const data = asRecord(JSON.parse(earlier.data_json))
  if (isTansyWorkflow(store.configuration(job))) {
    return isOneOf(data.type, ['reading-batch', 'reading-block']) ? earlier.data_json : undefined
  }
  if (data.type !== 'reading-card') return earlier.data_json
  const chunk = findChunk(store, job.source_id, specOf(unit).chunkIds[0] ?? '')
  const card = chunk && rebindCard(data, chunk, job, sourceOf(store, job))
  return card && json(card)
}

export function reuseReadingResults(store: Store, job: JobRow): void {
  const lenders = lendingJobs(store, job)
  if (!lenders.size) return
  for (const unit of store.all<UnitRow>(`${SELECT_UNITS} WHERE u.job_id = ? ORDER BY u.rowid`, job.id)) {
    const sql = `SELECT id, job_id FROM ltd_results WHERE input_hash = ? AND kind = 'reading'
      AND attempt_id NOT LIKE '${SKIPPED}%' ORDER BY rowid`
    const found = store.all<Pick<ResultRow, 'id' | 'job_id'>>(sql, unit.input_hash).find((r) => lenders.has(r.job_id))
    const data = found && reusableData(store, job, unit, store.only('SELECT * FROM ltd_results WHERE id = ?', found.id))
    if (!found || !data) continue
    const attempt = { id: newId('reuse'), number: 0, requestId: null }
    const { id: resultId } = saveWithoutRequest(store, job, unit, attempt, data)
    store.insert('ltd_reuse_receipts', job.id, unit.id, found.job_id, found.id, nowIso())
    store.event(job, 'unit.reused', { resultId, fromJobId: found.job_id, fromResultId: found.id }, unit.id, attempt.id)
  }
}

export function getLentRegistry(store: Store, input: LongTextStoreInput<'getLentRegistry'>): unknown {
  const job = findJob(store, input)
  if (store.configuration(job).reuseReadingResults === false) return null
  const sql = `SELECT r.id, j.scope_json FROM ltd_jobs j, ltd_sources s, ltd_sources own, ltd_results r
    WHERE j.project_id = ? AND j.id != ? AND j.models_json = ? AND j.goals_json = ?
      AND s.id = j.source_id AND own.id = ? AND s.hash = own.hash AND r.job_id = j.id AND r.kind = 'registry'
    ORDER BY r.rowid DESC`
  const found = store
    .all<Pick<ResultRow, 'id'> & Pick<JobRow, 'scope_json'>>(
      sql,
      job.project_id,
      job.id,
      job.models_json,
      job.goals_json,
      job.source_id,
    )
    .find(({ scope_json }) => isSameAccount(scope_json, job.scope_json))
  return found ? JSON.parse(store.only<ResultRow>('SELECT * FROM ltd_results WHERE id = ?', found.id).data_json) : null
}
