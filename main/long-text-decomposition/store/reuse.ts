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
import { splitReading } from './retry'
import { findJob, modelsOf, SELECT_JOBS, SELECT_UNITS, SKIPPED, specOf } from './rows'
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

/**
 * An adaptation is a row of jobs over one book, which its author must not pay for again with every step, whatever he has
 * set since. What one step has left out is left out in the next.
 */
function isLaterStep(store: Store, job: JobRow): boolean {
  const configuration = store.configuration(job)
  return !!configuration.expectedSourceHash && !isTansyWorkflow(configuration)
}

/**
 * An asset job takes readings as they are, so it takes them only from its twins. What else is read is taken from jobs that
 * ask the same of the same model, whatever else was set for it, and a step takes it from every model.
 */
function lendingJobs(store: Store, job: JobRow): Set<string> {
  const isTwin = (other: JobRow) =>
    store.has(
      `SELECT 1 FROM ltd_jobs a, ltd_jobs b, ltd_sources s, ltd_sources t
      WHERE a.id = ? AND b.id = ? AND s.id = a.source_id AND t.id = b.source_id AND s.hash = t.hash
        AND a.models_json = b.models_json AND a.config_json = b.config_json`,
      job.id,
      other.id,
    )
  const { reading } = modelsOf(job)
  const isStep = isLaterStep(store, job)
  function isSameReader(other: JobRow): boolean {
    const { model, promptVersion, schemaVersion } = modelsOf(other).reading
    const isSameMethod = promptVersion === reading.promptVersion && schemaVersion === reading.schemaVersion
    return isSameMethod && (isStep || model === reading.model)
  }
  const mayLend = isTansyWorkflow(store.configuration(job)) ? isTwin : isSameReader
  const lenders = store
    .all<JobRow>(`${SELECT_JOBS} WHERE project_id = ? AND id != ?`, job.project_id, job.id)
    .filter((other) => isSameAccount(other.scope_json, job.scope_json) && mayLend(other))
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

type Loan = Pick<ResultRow, 'id' | 'job_id' | 'attempt_id'>

const isSkip = ({ attempt_id }: Loan) => attempt_id.startsWith(SKIPPED)

function findSameInput(store: Store, { input_hash }: UnitRow, lenders: ReadonlySet<string>): Loan | undefined {
  const sql = `SELECT id, job_id, attempt_id FROM ltd_results WHERE input_hash = ? AND kind = 'reading' ORDER BY rowid`
  return store.all<Loan>(sql, input_hash).find((loan) => lenders.has(loan.job_id) && !isSkip(loan))
}

/** The id of a unit that reads one piece stands for the text of that piece. */
function findSameText(store: Store, { id }: UnitRow, lenders: ReadonlySet<string>, takesSkips: boolean) {
  const sql = `SELECT r.id, r.job_id, r.attempt_id FROM ltd_units u JOIN ltd_results r ON r.id = u.result_id
    WHERE u.job_id = ? AND u.id = ?`
  const loans = [...lenders].flatMap((jobId) => store.one<Loan>(sql, jobId, id) ?? [])
  return loans.find((loan) => !isSkip(loan)) ?? (takesSkips ? loans[0] : undefined)
}

function wasHalved(store: Store, { id }: UnitRow, lenders: ReadonlySet<string>): boolean {
  const sql = `SELECT 1 FROM ltd_units WHERE job_id = ? AND id = ? AND status = 'superseded'`
  return [...lenders].some((jobId) => store.has(sql, jobId, id))
}

export function reuseReadingResults(store: Store, job: JobRow): void {
  const lenders = lendingJobs(store, job)
  if (!lenders.size) return
  const isTansy = isTansyWorkflow(store.configuration(job))
  const isStep = isLaterStep(store, job)
  const units = store.all<UnitRow>(`${SELECT_UNITS} WHERE u.job_id = ? ORDER BY u.rowid`, job.id)
  for (const unit of units) {
    const found = isTansy ? findSameInput(store, unit, lenders) : findSameText(store, unit, lenders, isStep)
    const data = found && reusableData(store, job, unit, store.only('SELECT * FROM ltd_results WHERE id = ?', found.id))
    if (!found || !data) {
      if (!isTansy && wasHalved(store, unit, lenders)) units.push(...splitReading(store, job, unit))
      continue
    }
    const attempt = { id: newId(isSkip(found) ? SKIPPED : 'reuse'), number: 0, requestId: null }
    const { id: resultId } = saveWithoutRequest(store, job, unit, attempt, data)
    store.insert('ltd_reuse_receipts', job.id, unit.id, found.job_id, found.id, nowIso())
    store.event(job, 'unit.reused', { resultId, fromJobId: found.job_id, fromResultId: found.id }, unit.id, attempt.id)
  }
}

export function getLentRegistry(store: Store, input: LongTextStoreInput<'getLentRegistry'>): unknown {
  const job = findJob(store, input)
  if (store.configuration(job).reuseReadingResults === false) return null
  const sql = `SELECT r.id, j.scope_json FROM ltd_jobs j, ltd_sources s, ltd_sources own, ltd_results r
    WHERE j.project_id = ? AND j.id != ? AND (? OR j.models_json = ?) AND j.goals_json = ?
      AND s.id = j.source_id AND own.id = ? AND s.hash = own.hash AND r.job_id = j.id AND r.kind = 'registry'
    ORDER BY r.rowid DESC`
  const found = store
    .all<Pick<ResultRow, 'id'> & Pick<JobRow, 'scope_json'>>(
      sql,
      job.project_id,
      job.id,
      Number(isLaterStep(store, job)),
      job.models_json,
      job.goals_json,
      job.source_id,
    )
    .find(({ scope_json }) => isSameAccount(scope_json, job.scope_json))
  return found ? JSON.parse(store.only<ResultRow>('SELECT * FROM ltd_results WHERE id = ?', found.id).data_json) : null
}
