// The review of each episode: its cards and scores.
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { statement } from '@main/workspace/rows/statements'
import type { ChapterAddress } from '@shared/chapters/chapter-key'
import { isChapterReviewSession } from '@shared/review/guards'
import { REVIEW_DAMAGED, REVIEW_OUTDATED } from '@shared/review/sessions'
import type { ChapterReviewSession } from '@shared/review/types'
import { MAX_SHORT_DRAMA_REVIEW_BYTES } from '@shared/review/vocabulary'
import { asText, parseJson } from '@shared/values'
import { pruneBatches } from './batches'
import { assertChapterOwnership } from './ownership'

/**
 * Reads the raw row without any ownership check, which is left to the callers.
 */
const readSession = (db: SqliteDatabase, key: ChapterAddress) =>
  statement(db, 'SELECT review_json FROM chapter_review_sessions WHERE project_id = ? AND chapter_id = ?').get(
    key.projectId,
    key.chapterId,
  )

/** A damaged record is none: only a new review can replace it. */
function assertReplaces(db: SqliteDatabase, key: ChapterAddress, replaces: unknown): void {
  // The check is optional: without a text in `replaces` the save goes ahead whatever is stored.
  if (typeof replaces !== 'string') return
  const stored = parseJson(readSession(db, key)?.review_json)
  // The caller names the update time of the review it believes it is replacing. If it says 10:00
  // and the stored one is from 10:05, somebody else has saved since and the save is refused. The
  // error's code sets this case apart from other failures.
  if ((isChapterReviewSession(stored) ? stored.updatedAt : '') === replaces) return
  throw Object.assign(new Error('审阅记录已在别处更新'), { code: REVIEW_OUTDATED })
}

/**
 * Null means that the episode has no review yet. A stored one that cannot be read throws with a
 * code of its own, so the two are not confused.
 */
export function getLocalChapterReview(db: SqliteDatabase, key: ChapterAddress): ChapterReviewSession | null {
  assertChapterOwnership(db, key.projectId, key.chapterId)
  const row = readSession(db, key)
  if (!row) return null
  const session = parseJson(row.review_json)
  if (!isChapterReviewSession(session)) {
    throw Object.assign(new Error('本地审阅记录已损坏，请重新审阅'), { code: REVIEW_DAMAGED })
  }
  return session
}

export function saveLocalChapterReview(
  db: SqliteDatabase,
  key: ChapterAddress,
  session: unknown,
  replaces?: unknown,
): ChapterReviewSession {
  const { projectId, chapterId } = key
  if (!session) throw new Error('缺少审阅记录')
  // The comparison with the stored review and the write share one transaction; otherwise another
  // save could come in between.
  return inTransaction(db, () => {
    assertChapterOwnership(db, projectId, chapterId)
    if (!isChapterReviewSession(session)) throw new Error('审阅记录结构无效')
    // The columns are filled from the key and the JSON from the session, so differing ids would
    // leave a row that contradicts itself.
    if (session.projectId !== projectId || session.chapterId !== chapterId) {
      throw new Error('审阅记录与目标项目或分集不匹配')
    }
    assertReplaces(db, key, replaces)
    const json = JSON.stringify(session)
    // Unlike a batch report, a review that is too large is not shortened but refused.
    if (Buffer.byteLength(json) > MAX_SHORT_DRAMA_REVIEW_BYTES) throw new Error('审阅记录超过本地保存上限')

    const batchId = asText(session.reviewBatchId)
    // An episode has one row, so a new review takes the place of the old one, and the created_at
    // column keeps its first value.
    statement(
      db,
      `INSERT INTO chapter_review_sessions
        (chapter_id, project_id, review_batch_id, source_content_hash, created_at, updated_at, review_json)
      VALUES (?, ?, ?, ?, ?, ?, ?)
      ON CONFLICT (chapter_id) DO UPDATE
      SET project_id = excluded.project_id, review_batch_id = excluded.review_batch_id,
        source_content_hash = excluded.source_content_hash, updated_at = excluded.updated_at,
        review_json = excluded.review_json`,
    ).run(chapterId, projectId, batchId, session.sourceContentHash, session.createdAt, session.updatedAt, json)
    // Must follow the write, because pruneBatches keeps the runs that stored reviews name. Run
    // earlier, it would go by the old review and could delete the run this one names. If pruning
    // fails, the save is rolled back with it.
    if (batchId) pruneBatches(db, projectId)
    return session
  })
}

/**
 * Removes the review alone. The run it names stays until a later save prunes.
 */
export function deleteLocalChapterReview(db: SqliteDatabase, { projectId, chapterId }: ChapterAddress): boolean {
  assertChapterOwnership(db, projectId, chapterId)
  const sql = 'DELETE FROM chapter_review_sessions WHERE project_id = ? AND chapter_id = ?'
  return statement(db, sql).run(projectId, chapterId).changes > 0
}
