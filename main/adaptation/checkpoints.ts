/*
 * Keeps intermediate results of an adaptation run in SQLite, one row for each combination of run,
 * stage and chunk index. A save cleans its input, makes sure the run exists, turns the payload
 * into JSON and upserts it. Listing parses that JSON back, and deleting clears a run's rows in one
 * go.
 */
import type { SqliteDatabase } from '@main/support/sqlite'
import { statement } from '@main/workspace/rows/statements'
import type { AdaptationCheckpoint } from '@shared/adaptation/run-types'
import { asText, finiteNumber, nowIso, parseJson } from '@shared/values'
import { checkedKey } from './keys'

const MAX_PAYLOAD_BYTES = 16 * 1024 * 1024
const RUN_ID = '运行标识'

/**
 * `created_at` is absent from the update part, so saving the same run, stage and chunk again keeps
 * the first time. RETURNING reads that kept time back.
 */
const UPSERT = `
  INSERT INTO adaptation_deconstruction_checkpoints
    (run_id, stage, chunk_index, source_content_hash, payload_json, created_at, updated_at)
  VALUES (@runId, @stage, @chunkIndex, @sourceContentHash, @json, @now, @now)
  ON CONFLICT (run_id, stage, chunk_index) DO UPDATE SET
    source_content_hash = @sourceContentHash, payload_json = @json, updated_at = @now
  RETURNING created_at`

interface CheckpointInput {
  runId: string
  stage: string
  chunkIndex?: unknown
  sourceContentHash?: unknown
  payload: unknown
}

function serialized(payload: unknown): string {
  // JSON.stringify gives undefined for a bare undefined or function and throws on a cycle or a
  // BigInt. Both end in this one error.
  const fault = new Error('检查点内容无法序列化')
  try {
    const json: string | undefined = JSON.stringify(payload)
    if (json === undefined) throw fault
    return json
  } catch {
    throw fault
  }
}

export function listAdaptationCheckpoints(db: SqliteDatabase, runId: string): AdaptationCheckpoint[] {
  return statement(
    db,
    'SELECT * FROM adaptation_deconstruction_checkpoints WHERE run_id = ? ORDER BY updated_at, stage, chunk_index',
  )
    .all(checkedKey(runId, RUN_ID))
    .map((row) => ({
      runId: asText(row.run_id),
      stage: asText(row.stage),
      chunkIndex: finiteNumber(row.chunk_index) ?? 0,
      sourceContentHash: asText(row.source_content_hash),
      payload: parseJson(row.payload_json),
      createdAt: asText(row.created_at),
      updatedAt: asText(row.updated_at),
    }))
}

export function saveAdaptationCheckpoint(db: SqliteDatabase, input: CheckpointInput): AdaptationCheckpoint {
  const runId = checkedKey(input.runId, RUN_ID)
  const run = statement(db, 'SELECT 1 FROM adaptation_deconstruction_runs WHERE id = ?').get(runId)
  if (!run) throw new Error('改编拆书运行记录不存在')
  const stage = checkedKey(input.stage, '阶段')
  // Rounds first, then clamps: 2.6 is stored as 3, -4 as 0, and a missing index as 0.
  const chunkIndex = Math.max(0, Math.round(finiteNumber(input.chunkIndex) ?? 0))
  const sourceContentHash = asText(input.sourceContentHash)
  const json = serialized(input.payload)
  // The limit counts UTF-8 bytes: six million Chinese characters take about 18 million bytes and
  // are refused.
  if (Buffer.byteLength(json) > MAX_PAYLOAD_BYTES) throw new Error('检查点超过本地保存上限')
  const now = nowIso()
  const row = statement(db, UPSERT).get({ runId, stage, chunkIndex, sourceContentHash, json, now })
  const createdAt = asText(row?.created_at)
  return { runId, stage, chunkIndex, sourceContentHash, payload: input.payload, createdAt, updatedAt: now }
}

export function deleteAdaptationCheckpoints(db: SqliteDatabase, runId: string): number {
  return statement(db, 'DELETE FROM adaptation_deconstruction_checkpoints WHERE run_id = ?').run(runId).changes
}
