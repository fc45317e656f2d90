// The finished stages of a run, from which it can be resumed.
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { statement } from '@main/workspace/rows/statements'
import { isEpisodeStage, isShortDramaReviewCheckpointStage } from '@shared/review/checks'
import type { ShortDramaReviewCheckpoint as Checkpoint, ReviewCheckpointStage } from '@shared/review/types'
import { MAX_SHORT_DRAMA_REVIEW_CHECKPOINT_BYTES } from '@shared/review/vocabulary'
import { asText, nowIso, type UnknownRecord } from '@shared/values'
import { assertBatchKey, type BatchKey, getLocalChapterReviewBatch } from './batches'
import { assertChapterOwnership } from './ownership'

interface EpisodeKey extends BatchKey {
  /** Empty for the batch as a whole. */
  chapterId: string
}

/**
 * The stage arrives unchecked, and checkedKey narrows it before it reaches a statement.
 */
interface CheckpointKey extends EpisodeKey {
  stage: unknown
}

/**
 * One text for both cases, as the lookup binds project and batch together and cannot tell which of
 * them failed.
 */
const NO_BATCH = '审阅批次不存在或不属于当前项目'
/**
 * These fragments follow either SELECT or DELETE. Their placeholders are positional, in the order
 * project, batch, episode, stage, so a change of order here must also be made in checkedKey.
 */
const OF_BATCH = 'FROM chapter_review_checkpoints WHERE project_id = ? AND batch_id = ?'
const OF_KEY = `${OF_BATCH} AND chapter_id = ? AND stage = ?`

/**
 * Asks only whether the row is there and does not parse the report, so listing or clearing a run's
 * checkpoints still works when its report is damaged.
 */
function assertBatchExists(db: SqliteDatabase, key: BatchKey): void {
  assertBatchKey(key)
  const sql = 'SELECT 1 FROM chapter_review_batches WHERE project_id = ? AND batch_id = ?'
  if (!statement(db, sql).get(key.projectId, key.batchId)) throw new Error(NO_BATCH)
}

/**
 * Loads the report because the run's list of episodes is kept in it. An episode must belong to the
 * project and also be in that list; a key for the whole batch needs only the report.
 */
function assertCheckpointOwnership(db: SqliteDatabase, key: EpisodeKey): void {
  const report = getLocalChapterReviewBatch(db, key, '本地审阅批次报告已损坏')
  if (!report) throw new Error(NO_BATCH)
  if (!key.chapterId) return
  assertChapterOwnership(db, key.projectId, key.chapterId)
  if (!report.chapterIds.includes(key.chapterId)) throw new Error('分集不属于当前审阅批次')
}

/** The key's four values, in the order of the statements. */
function checkedKey(db: SqliteDatabase, key: CheckpointKey): [string, string, string, ReviewCheckpointStage] {
  const { projectId, batchId, chapterId, stage } = key
  assertBatchKey(key)
  if (!isShortDramaReviewCheckpointStage(stage)) throw new Error('审阅检查点阶段无效')
  // Together with the next check this gives each stage a single form of key: an episode stage
  // without an episode is refused, and so is a batch-wide stage with one.
  if (isEpisodeStage(stage) && !chapterId) throw new Error('逐集检查点必须指定分集')
  if (!isEpisodeStage(stage) && chapterId) throw new Error('范围检查点不能指定分集')
  assertCheckpointOwnership(db, key)
  return [projectId, batchId, chapterId, stage]
}

/**
 * An unknown stage or unreadable payload throws, so one damaged row makes the whole list fail.
 */
function checkpointFromRow(row: UnknownRecord): Checkpoint {
  if (!isShortDramaReviewCheckpointStage(row.stage)) throw new Error('本地审阅检查点阶段已损坏')
  return {
    projectId: asText(row.project_id),
    batchId: asText(row.batch_id),
    chapterId: asText(row.chapter_id),
    stage: row.stage,
    sourceContentHash: asText(row.source_content_hash),
    payload: JSON.parse(asText(row.payload_json)),
    createdAt: asText(row.created_at),
    updatedAt: asText(row.updated_at),
  }
}

/**
 * The ownership checks run in the same transaction as the write, so the run cannot be deleted
 * between the two.
 */
export function saveLocalChapterReviewCheckpoint(
  db: SqliteDatabase,
  key: CheckpointKey,
  sourceContentHash: string,
  payload: unknown,
): Checkpoint {
  return inTransaction(db, () => {
    const [projectId, batchId, chapterId, stage] = checkedKey(db, key)
    // JSON.stringify answers undefined for undefined or a function, although its declared type
    // says string. The annotation makes the check below possible.
    const json: string | undefined = JSON.stringify(payload)
    if (json === undefined) throw new Error('审阅检查点内容无法序列化')
    // The limit counts UTF-8 bytes, not characters: 1,000 Chinese characters have a length of
    // 1,000 but usually take 3,000 bytes.
    if (Buffer.byteLength(json) > MAX_SHORT_DRAMA_REVIEW_CHECKPOINT_BYTES) throw new Error('审阅检查点超过本地保存上限')
    const updatedAt = nowIso()
    // Both times are bound to now, but a conflict leaves created_at alone, and RETURNING brings
    // back the one that stands. Saved at 10:00 and again at 10:05, a checkpoint answers created
    // 10:00 and updated 10:05.
    const row = statement(
      db,
      `INSERT INTO chapter_review_checkpoints
        (project_id, batch_id, chapter_id, stage, source_content_hash, created_at, updated_at, payload_json)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?)
      ON CONFLICT (batch_id, chapter_id, stage) DO UPDATE
      SET project_id = excluded.project_id, source_content_hash = excluded.source_content_hash,
        updated_at = excluded.updated_at, payload_json = excluded.payload_json
      RETURNING created_at`,
    ).get(projectId, batchId, chapterId, stage, sourceContentHash, updatedAt, updatedAt, json)
    const createdAt = asText(row?.created_at)
    return { projectId, batchId, chapterId, stage, sourceContentHash, payload, createdAt, updatedAt }
  })
}

export function getLocalChapterReviewCheckpoint(db: SqliteDatabase, key: CheckpointKey): Checkpoint | null {
  const row = statement(db, `SELECT * ${OF_KEY}`).get(checkedKey(db, key))
  return row ? checkpointFromRow(row) : null
}

/**
 * Runs from the oldest change to the newest; episode and stage settle equal times, so the order is
 * stable.
 */
export function listLocalChapterReviewCheckpoints(db: SqliteDatabase, key: BatchKey): Checkpoint[] {
  assertBatchExists(db, key)
  const sql = `SELECT * ${OF_BATCH} ORDER BY updated_at, chapter_id, stage`
  return statement(db, sql).all(key.projectId, key.batchId).map(checkpointFromRow)
}

/**
 * False means that the key is valid but nothing was stored under it. An unknown run or a wrong
 * stage throws instead.
 */
export function deleteLocalChapterReviewCheckpoint(db: SqliteDatabase, key: CheckpointKey): boolean {
  return statement(db, `DELETE ${OF_KEY}`).run(checkedKey(db, key)).changes > 0
}

export function deleteCheckpointsOfBatch(db: SqliteDatabase, key: BatchKey): number {
  assertBatchExists(db, key)
  return statement(db, `DELETE ${OF_BATCH}`).run(key.projectId, key.batchId).changes
}

export function deleteCheckpointsOfEpisode(db: SqliteDatabase, key: EpisodeKey): number {
  // This test cannot be left to assertCheckpointOwnership, which accepts an empty episode as the
  // batch as a whole. The delete below would then remove the batch-wide checkpoints.
  if (!key.chapterId) throw new Error('删除分集的检查点时必须指定分集')
  assertCheckpointOwnership(db, key)
  return statement(db, `DELETE ${OF_BATCH} AND chapter_id = ?`).run(key.projectId, key.batchId, key.chapterId).changes
}
