// Turns rows into the records that the store answers.
import type {
  LongTextAttemptRecord,
  LongTextCounts,
  LongTextJobSummary,
  LongTextResultRecord,
  LongTextResultRef,
  LongTextUnitRecord,
  LongTextUsage,
} from '@shared/long-text-decomposition/records'
import { LONG_TEXT_ENGINE_VERSION, type LongTextUnitStatus } from '@shared/long-text-decomposition/vocabulary'
import { dropUndefined, isOneOf } from '@shared/values'
import type { Store } from './context'
import { lastFailureCode, modelsOf, SELECT_JOBS, SKIPPED, specOf } from './rows'
import type { AttemptRow, JobRow, ResultRow, UnitRow } from './schema'
import { chaptersOfChunks, findChunkPlace } from './source'

const COUNTED_AS: Record<Exclude<LongTextUnitStatus, 'superseded'>, keyof LongTextCounts> = {
  pending: 'pending',
  running: 'active',
  receiving: 'active',
  validating: 'active',
  saving: 'active',
  done: 'saved',
  failed: 'failed',
  interrupted: 'interrupted',
  submission_unknown: 'unknown',
  cancelled: 'cancelled',
}

function countUnits(store: Store, jobId: string): LongTextCounts {
  const counts = { total: 0, pending: 0, active: 0, saved: 0, failed: 0, interrupted: 0, unknown: 0, cancelled: 0 }
  const sql = 'SELECT status, count(*) AS units FROM ltd_units WHERE job_id = ? GROUP BY status'
  for (const { status, units } of store.all<{ status: LongTextUnitStatus; units: number }>(sql, jobId)) {
    if (status === 'superseded') continue
    counts[COUNTED_AS[status]] += units
    counts.total += units
  }
  return counts
}

function sumUsage(store: Store, jobId: string): LongTextUsage {
  const sums = store.only<Record<keyof LongTextUsage, unknown>>(
    `SELECT sum(usage_json ->> 'inputTokens') AS inputTokens,
      sum(usage_json ->> 'cachedInputTokens') AS cachedInputTokens,
      sum(usage_json ->> 'outputTokens') AS outputTokens,
      sum(usage_json ->> 'reasoningTokens') AS reasoningTokens,
      sum(usage_json ->> 'cost') AS cost,
      iif(count(DISTINCT usage_json ->> 'currency') > 1, 'mixed', max(usage_json ->> 'currency')) AS currency
    FROM ltd_attempts WHERE job_id = ? AND usage_json IS NOT NULL`,
    jobId,
  )
  return Object.fromEntries(Object.entries(sums).filter(([, sum]) => sum !== null))
}

export function sourceOf(store: Store, job: JobRow): LongTextJobSummary['source'] {
  return store.only(
    'SELECT id, revision, hash, chapter_count AS chapterCount, character_count AS characterCount FROM ltd_sources WHERE id = ?',
    job.source_id,
  )
}

/** The job as it is now, whatever has happened since its row was read. */
export function summary(store: Store, { id }: JobRow): LongTextJobSummary {
  const job = store.only<JobRow>(`${SELECT_JOBS} WHERE id = ?`, id)
  return dropUndefined({
    id,
    projectId: job.project_id,
    title: job.title,
    engineVersion: LONG_TEXT_ENGINE_VERSION,
    status: job.status,
    phase: job.phase,
    generation: job.generation,
    revision: job.revision,
    source: sourceOf(store, job),
    goals: JSON.parse(job.goals_json),
    models: modelsOf(job),
    configuration: store.configuration(job),
    maxAttempts: job.max_attempts,
    counts: countUnits(store, id),
    usage: sumUsage(store, id),
    lastSequence: job.sequence,
    createdAt: job.created_at,
    updatedAt: job.updated_at,
    error: job.error || undefined,
  })
}

export function unitRecord(store: Store, job: JobRow, unit: UnitRow): LongTextUnitRecord {
  const spec = specOf(unit)
  // The stored spec is hashed, so the chapters of a unit that was planned without them are only added here.
  if (spec.kind === 'reading' && !spec.input?.sourceChapters && !spec.input?.tansyBlock) {
    const places = spec.chunkIds.flatMap((id) => findChunkPlace(store, job.source_id, id) ?? [])
    spec.input = { ...spec.input, sourceChapters: chaptersOfChunks(places) }
  }
  return dropUndefined({
    ...spec,
    jobId: job.id,
    status: unit.status,
    inputHash: unit.input_hash,
    attemptCount: unit.spent_attempts,
    updatedAt: unit.updated_at,
    activeAttemptId: unit.active_attempt_id ?? undefined,
    resultId: unit.result_id ?? undefined,
    error: unit.error ?? undefined,
    isSkipped: unit.active_attempt_id?.startsWith(SKIPPED) || undefined,
    errorCode: isOneOf(unit.status, ['failed', 'superseded']) ? lastFailureCode(store, unit) : undefined,
  })
}

const usageOf = (row: { usage_json: string | null }): LongTextUsage | undefined =>
  row.usage_json ? JSON.parse(row.usage_json) : undefined

export function attemptRecord(attempt: AttemptRow): LongTextAttemptRecord {
  return dropUndefined({
    id: attempt.id,
    jobId: attempt.job_id,
    unitId: attempt.unit_id,
    generation: attempt.generation,
    number: attempt.number,
    state: attempt.state,
    startedAt: attempt.started_at,
    requestId: attempt.request_id ?? undefined,
    requestSentAt: attempt.sent_at ?? undefined,
    firstTokenAt: attempt.first_token_at ?? undefined,
    endedAt: attempt.ended_at ?? undefined,
    usage: usageOf(attempt),
    error: attempt.error ?? undefined,
    hasDiagnostic: attempt.has_diagnostic ? true : undefined,
  })
}

export function resultRef(store: Store, result: Omit<ResultRow, 'data_json'>): LongTextResultRef {
  return dropUndefined({
    id: result.id,
    jobId: result.job_id,
    unitId: result.unit_id,
    attemptId: result.attempt_id,
    inputHash: result.input_hash,
    kind: result.kind,
    createdAt: result.created_at,
    publicationId: result.publication_id,
    reusedFrom: store.one<{ jobId: string; resultId: string }>(
      'SELECT source_job_id AS jobId, source_result_id AS resultId FROM ltd_reuse_receipts WHERE job_id = ? AND unit_id = ?',
      result.job_id,
      result.unit_id,
    ),
    usage: usageOf(result),
  })
}

export function resultRecord(store: Store, result: ResultRow): LongTextResultRecord {
  return { ...resultRef(store, result), data: JSON.parse(result.data_json) }
}
