// What an earlier job of the same account has read or judged with the same input is not paid for again.
import { withLineFeeds } from '@shared/adaptation/chapter-index'
import { json } from '@shared/long-text-decomposition/encoding'
import { evidenceId } from '@shared/long-text-decomposition/reading/quotes'
import type { LongTextChunk, LongTextJobSummary, StoredUnitSpec } from '@shared/long-text-decomposition/records'
import { isTansyWorkflow } from '@shared/long-text-decomposition/vocabulary'
import { asRecord, isOneOf, nowIso, type UnknownRecord } from '@shared/values'
import { z } from 'zod'
import { hash } from '../hash'
import type { LongTextStoreInput } from './api'
import { isSameAccount, newId } from './checks'
import type { Store } from './context'
import { sourceOf } from './records'
import { saveWithoutRequest } from './results'
import { splitReading } from './retry'
import { findJob, IS_ACTIVE, modelsOf, SELECT_JOBS, SELECT_UNITS, SKIPPED, specOf } from './rows'
import type { JobRow, ResultRow, UnitRow } from './schema'
import { findChunk } from './source'

const evidenceSchema = z.array(z.looseObject({ id: z.string(), quote: z.string(), start: z.int(), end: z.int() }))
type Source = LongTextJobSummary['source']

const bareText = (text: string) => withLineFeeds(text).trim()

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

/**
 * The card as one of the new chunk, which has the text of the old one but for blank lines at its ends, wherever it
 * stands in its book.
 */
function rebindCard(card: UnknownRecord, from: LongTextChunk, chunk: LongTextChunk, job: JobRow, source: Source) {
  const { chapterId, chapterTitle, chapterOrder, start, end } = chunk
  const { data: quotes } = evidenceSchema.safeParse(card.evidence)
  if (!quotes || card.schemaVersion !== 1 || !card.complete || card.chunkHash !== from.hash) return undefined
  const gap = chunk.text.length - chunk.text.trimStart().length
  function placeOf(offset: number): number {
    const before = from.text.slice(0, offset - from.start)
    return start + (from.hash === chunk.hash ? before.length : gap + withLineFeeds(before).trimStart().length)
  }

  const sourceHash = source.hash
  const newIds = new Map<unknown, string>()
  const evidence = quotes.map((item) => {
    const place = { start: placeOf(item.start), end: Math.min(placeOf(item.end), end) }
    const quote = chunk.text.slice(place.start - start, place.end - start)
    const id = evidenceId(job.project_id, sourceHash, chapterId, place.start, place.end)
    newIds.set(item.id, id)
    return { ...item, ...place, id, quote, sourceHash, chapterId, chapterTitle }
  })
  if (!evidence.every(({ quote }, at) => bareText(quote) === bareText(quotes[at]?.quote ?? ''))) return undefined
  const place = { chunkId: chunk.id, chunkHash: chunk.hash, chapterId, chapterTitle, chapterOrder, start, end }
  const inSource = { chapterNumber: chapterOrder + 1, sourceHash, sourceRevision: source.revision }
  return withNewCitations({ ...card, ...place, ...inSource, evidence }, newIds)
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
  const lender = store.only<JobRow>(`${SELECT_JOBS} WHERE id = ?`, earlier.job_id)
  const from = findChunk(store, lender.source_id, `${data.chunkId}`)
  const card = chunk && from && rebindCard(data, from, chunk, job, sourceOf(store, job))
  return card && json(card)
}

type Loan = Pick<ResultRow, 'id' | 'job_id' | 'attempt_id'>

const isSkip = ({ attempt_id }: Loan) => attempt_id.startsWith(SKIPPED)

function findSameInput(store: Store, { input_hash }: UnitRow, lenders: ReadonlySet<string>): Loan | undefined {
  const sql = `SELECT id, job_id, attempt_id FROM ltd_results WHERE input_hash = ? AND kind = 'reading' ORDER BY rowid`
  return store.all<Loan>(sql, input_hash).find((loan) => lenders.has(loan.job_id) && !isSkip(loan))
}

interface ReadPiece {
  wasHalved: boolean
  loan?: Loan
}

/** What other jobs have made of each piece of text. How its chapter is called, and where it stands, changes nothing. */
function readPieces(store: Store, lenders: ReadonlySet<string>) {
  const keys = new Map<string, string>()
  const pieces = new Map<string, ReadPiece[]>()
  const keyOf = (text: string) => hash(bareText(text))

  function keyOfChunk(sourceId: string, chunkId: string): string {
    const place = `${sourceId} ${chunkId}`
    const key = keys.get(place) ?? keyOf(findChunk(store, sourceId, chunkId)?.text ?? '')
    keys.set(place, key)
    return key
  }

  const sql = `SELECT u.status, u.spec_json, j.source_id, r.id, r.job_id, r.attempt_id
    FROM ltd_units u JOIN ltd_jobs j ON j.id = u.job_id LEFT JOIN ltd_results r ON r.id = u.result_id
    WHERE u.job_id = ? AND u.kind = 'reading' AND (r.id IS NOT NULL OR u.status = 'superseded') ORDER BY u.rowid`
  type Row = Pick<UnitRow, 'status' | 'spec_json'> &
    Pick<JobRow, 'source_id'> & { [Key in keyof Loan]: Loan[Key] | null }
  for (const jobId of lenders) {
    for (const { status, spec_json, source_id, id, job_id, attempt_id } of store.all<Row>(sql, jobId)) {
      const { chunkIds } = JSON.parse(spec_json) as StoredUnitSpec
      if (chunkIds.length !== 1) continue
      const key = keyOfChunk(source_id, chunkIds[0] ?? '')
      const loan = id && job_id && attempt_id ? { id, job_id, attempt_id } : undefined
      pieces.set(key, [...(pieces.get(key) ?? []), { wasHalved: status === 'superseded', loan }])
    }
  }
  return (job: JobRow, unit: UnitRow) => pieces.get(keyOfChunk(job.source_id, specOf(unit).chunkIds[0] ?? '')) ?? []
}

/** Answers whether the unit is done with what another job was given for it. */
function borrow(store: Store, job: JobRow, unit: UnitRow, found: Loan | undefined): boolean {
  const data = found && reusableData(store, job, unit, store.only('SELECT * FROM ltd_results WHERE id = ?', found.id))
  if (!found || !data) return false
  const attempt = { id: newId(isSkip(found) ? SKIPPED : 'reuse'), number: 0, requestId: null }
  const { id: resultId } = saveWithoutRequest(store, job, unit, attempt, data)
  store.insert('ltd_reuse_receipts', job.id, unit.id, found.job_id, found.id, nowIso())
  store.event(job, 'unit.reused', { resultId, fromJobId: found.job_id, fromResultId: found.id }, unit.id, attempt.id)
  return true
}

/**
 * Two jobs may read one book at the same time. Each takes over what the other has read since, and goes on with what the
 * other does not read at the moment. Answers the unit to read, or nothing when some were taken over and others are next.
 */
export function shareReading(store: Store, job: JobRow, ready: readonly UnitRow[]): UnitRow | undefined {
  const lenders = [...lendingJobs(store, job)]
  const sql = `SELECT u.status ${IS_ACTIVE} AS isActive, r.id, r.job_id, r.attempt_id
    FROM ltd_units u LEFT JOIN ltd_results r ON r.id = u.result_id WHERE u.job_id = ? AND u.id = ?`
  type Twin = { isActive: number } & { [Key in keyof Loan]: Loan[Key] | null }
  const twinsOf = ({ id }: UnitRow) => lenders.flatMap((jobId) => store.one<Twin>(sql, jobId, id) ?? [])
  const isLoan = (twin: Twin): twin is Twin & Loan => twin.id !== null
  const left = ready.filter((unit) => {
    const found = twinsOf(unit).filter(isLoan)
    return !borrow(
      store,
      job,
      unit,
      found.find((loan) => !isSkip(loan)),
    )
  })
  if (left.length < ready.length) return undefined
  return left.find((unit) => !twinsOf(unit).some(({ isActive }) => isActive)) ?? left[0]
}

export function reuseReadingResults(store: Store, job: JobRow): void {
  const lenders = lendingJobs(store, job)
  if (!lenders.size) return
  const isTansy = isTansyWorkflow(store.configuration(job))
  const takesSkips = isLaterStep(store, job)
  const readingsOf = isTansy ? () => [] : readPieces(store, lenders)
  const units = store.all<UnitRow>(`${SELECT_UNITS} WHERE u.job_id = ? ORDER BY u.rowid`, job.id)
  for (const unit of units) {
    const readings = readingsOf(job, unit)
    const loans = readings.flatMap(({ loan }) => loan ?? [])
    const read = loans.find((loan) => !isSkip(loan)) ?? (takesSkips ? loans[0] : undefined)
    const found = isTansy ? findSameInput(store, unit, lenders) : read
    if (borrow(store, job, unit, found)) continue
    if (readings.some(({ wasHalved }) => wasHalved)) units.push(...splitReading(store, job, unit))
  }
}

/** Of a job over the same text, or one whose readings this job has taken over. Its ids may be others. */
export function getLentRegistry(store: Store, input: LongTextStoreInput<'getLentRegistry'>): unknown {
  const job = findJob(store, input)
  if (store.configuration(job).reuseReadingResults === false) return null
  const sql = `SELECT r.id, j.scope_json FROM ltd_jobs j, ltd_sources s, ltd_sources own, ltd_results r
    WHERE j.project_id = ? AND j.id != ? AND (? OR j.models_json = ?)
      AND s.id = j.source_id AND own.id = ? AND r.job_id = j.id AND r.kind = 'registry'
      AND (s.hash = own.hash OR j.id IN (SELECT source_job_id FROM ltd_reuse_receipts WHERE job_id = ?))
    ORDER BY j.goals_json = ? DESC, r.rowid DESC`
  const found = store
    .all<Pick<ResultRow, 'id'> & Pick<JobRow, 'scope_json'>>(
      sql,
      job.project_id,
      job.id,
      Number(isLaterStep(store, job)),
      job.models_json,
      job.source_id,
      job.id,
      job.goals_json,
    )
    .find(({ scope_json }) => isSameAccount(scope_json, job.scope_json))
  return found ? JSON.parse(store.only<ResultRow>('SELECT * FROM ltd_results WHERE id = ?', found.id).data_json) : null
}
