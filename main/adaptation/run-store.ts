import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { statement } from '@main/workspace/rows/statements'
import { readableRun } from '@shared/adaptation/readable-run'
import { isAdaptationRun, normalizeAdaptationRun } from '@shared/adaptation/run'
import { withRunChange } from '@shared/adaptation/run-change'
import type { AdaptationRun, AdaptationRunSummary } from '@shared/adaptation/run-types'
import { asText, finiteNumber, parseJson, timeAfter, type UnknownRecord } from '@shared/values'
import { deleteAdaptationCheckpoints } from './checkpoints'
import { checkedKey } from './keys'

const MAX_RUN_BYTES = 32 * 1024 * 1024

const UPSERT = `
  INSERT INTO adaptation_deconstruction_runs (id, reference_work_id, status, run_json, created_at, updated_at)
  VALUES (@id, @referenceWorkId, @status, @json, @createdAt, @updatedAt)
  ON CONFLICT (id) DO UPDATE SET
    reference_work_id = @referenceWorkId, status = @status, run_json = @json, updated_at = @updatedAt`

/** Nothing for a row that was damaged: it must not keep the others from being read. */
function readRun({ run_json }: UnknownRecord): AdaptationRun | undefined {
  const run = parseJson(run_json)
  return isAdaptationRun(run) ? normalizeAdaptationRun(run) : undefined
}

/** The newest first; with a blank id those of all works. */
export function listAdaptationRuns(db: SqliteDatabase, referenceWorkId: string): AdaptationRun[] {
  return statement(
    db,
    `SELECT run_json FROM adaptation_deconstruction_runs WHERE @workId IN ('', reference_work_id)
    ORDER BY updated_at DESC, rowid DESC`,
  )
    .all({ workId: referenceWorkId.trim() })
    .flatMap((row) => readRun(row) ?? [])
}

const SUMMARIES = `
  SELECT reference_work_id, status, max(updated_at) AS updated_at,
    iif(json_valid(run_json), json_array_length(run_json, '$.plotCards'), 0) AS cards,
    iif(json_valid(run_json), json_array_length(run_json, '$.stages'), 0) AS stages
  FROM adaptation_deconstruction_runs GROUP BY reference_work_id`

export function listAdaptationRunSummaries(db: SqliteDatabase): AdaptationRunSummary[] {
  return statement(db, SUMMARIES)
    .all()
    .map((row) => ({
      referenceWorkId: asText(row.reference_work_id),
      status: asText(row.status),
      cardCount: finiteNumber(row.cards) ?? 0,
      stageCount: finiteNumber(row.stages) ?? 0,
      updatedAt: asText(row.updated_at),
    }))
}

export function getAdaptationRun(db: SqliteDatabase, runId: string): AdaptationRun | null {
  const row = statement(db, 'SELECT run_json FROM adaptation_deconstruction_runs WHERE id = ?').get(runId)
  return (row && readRun(row)) ?? null
}

/** With a `base`, what the given run has changed since is laid over what others have stored meanwhile. */
export function saveAdaptationRun(db: SqliteDatabase, given: unknown, base?: unknown): AdaptationRun {
  if (!isAdaptationRun(given)) throw new Error('改编拆书运行记录格式无效')
  const id = checkedKey(given.id, '运行标识')
  const own = normalizeAdaptationRun(given)
  return inTransaction(db, () => {
    const now = isAdaptationRun(base) && getAdaptationRun(db, id)
    // What a page has filled in while reading must not pass for a change that somebody else has made.
    const merged = now ? withRunChange(readableRun(now), { base: normalizeAdaptationRun(base), own }) : own
    // The run that was saved last counts, also when a wrong clock has dated another one ahead.
    const sql = 'SELECT max(updated_at) AS latest FROM adaptation_deconstruction_runs WHERE reference_work_id = ?'
    const { latest } = statement(db, sql).get(merged.referenceWorkId) ?? {}
    const run = { ...merged, id, updatedAt: timeAfter(asText(latest)) }
    const json = JSON.stringify(run)
    if (Buffer.byteLength(json) > MAX_RUN_BYTES) throw new Error('改编拆书运行记录超过本地保存上限')
    const { referenceWorkId, status, createdAt, updatedAt } = run
    statement(db, UPSERT).run({ id, referenceWorkId, status, json, createdAt, updatedAt })
    return run
  })
}

/** A fusion board reads its book's chapters from the run that it names. */
function isNamedByBoard(db: SqliteDatabase, runId: string): boolean {
  const board = `iif(json_valid(fusion_workspace_json), json_extract(fusion_workspace_json, '$.adaptationRunId'), '')`
  return statement(db, `SELECT 1 FROM project_workspace_settings WHERE ${board} = ?`).get(runId) !== undefined
}

/**
 * With its checkpoints. They go first: the table would take them along uncounted. A run that a work still needs stays.
 */
export function deleteAdaptationRun(db: SqliteDatabase, runId: string) {
  if (isNamedByBoard(db, runId)) return { deleted: false, deletedCheckpoints: 0 }
  return inTransaction(db, () => {
    const deletedCheckpoints = deleteAdaptationCheckpoints(db, runId)
    const { changes } = statement(db, 'DELETE FROM adaptation_deconstruction_runs WHERE id = ?').run(runId)
    return { deleted: changes > 0, deletedCheckpoints }
  })
}
