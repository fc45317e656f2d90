// The report of each review run.

import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { statement } from '@main/workspace/rows/statements'
import { isShortDramaReviewBatchReport, normalizeShortDramaReviewBatchReport } from '@shared/review/guards'
import { undecidedAmong, unfinishedAmong } from '@shared/review/resume'
import type { ShortDramaReviewBatchReport as Report, ShortDramaReviewDiagnostic } from '@shared/review/types'
import { SHORT_DRAMA_REVIEW_DIAGNOSTIC_STATUSES } from '@shared/review/vocabulary'
import {
  asText,
  dropUndefined,
  isOneOf,
  isRecord,
  nowIso,
  parseJson,
  timeAfter,
  trimmedList,
  trimmedText,
  type UnknownRecord,
} from '@shared/values'
import { assertProjectExists } from './ownership'
import { mergeConcurrentBatchReport, reportJsonWithinLimit } from './report-merge'

/**
 * Reads look a run up by both ids, but the table's conflict key is the batch id alone.
 */
export interface BatchKey {
  projectId: string
  batchId: string
}

/**
 * SQLite raises an error when ->> meets malformed JSON, which would fail the whole query. With the
 * json_valid test a damaged report yields NULL instead and simply does not match the mode.
 */
const member = (name: 'mode' | 'specialty') => `iif(json_valid(report_json), report_json ->> '$.${name}', NULL)`
const NEWEST = 'ORDER BY updated_at DESC, rowid DESC LIMIT 1'

/**
 * No row answers null, while a row that does not hold a valid report throws, so callers can tell
 * "nothing stored" from "damaged". A caller may pass its own wording for the second case.
 */
function reportOfRow(row: UnknownRecord | undefined, damaged = '本地审阅批次报告已损坏，请重新审阅'): Report | null {
  if (!row) return null
  const report = parseJson(row.report_json)
  if (!isShortDramaReviewBatchReport(report)) throw new Error(damaged)
  return normalizeShortDramaReviewBatchReport(report)
}

export function assertBatchKey({ projectId, batchId }: BatchKey): void {
  if (!projectId || !batchId) throw new Error('项目或审阅批次标识不能为空')
}

export function getLocalChapterReviewBatch(db: SqliteDatabase, key: BatchKey, damaged?: string): Report | null {
  assertBatchKey(key)
  const sql = 'SELECT report_json FROM chapter_review_batches WHERE project_id = ? AND batch_id = ?'
  return reportOfRow(statement(db, sql).get(key.projectId, key.batchId), damaged)
}

/**
 * Takes runs of every mode. If the newest report is damaged this throws; it does not fall back to
 * an older one.
 */
export function getLatestLocalChapterReviewBatch(db: SqliteDatabase, projectId: string): Report | null {
  assertProjectExists(db, projectId)
  const sql = `SELECT report_json FROM chapter_review_batches WHERE project_id = ? ${NEWEST}`
  return reportOfRow(statement(db, sql).get(projectId))
}

/**
 * Deep runs without a specialty, newest first. The text has to end with its ORDER BY, since one
 * reader appends a LIMIT to it.
 */
const DEEP_REPORTS = `SELECT report_json FROM chapter_review_batches
  WHERE project_id = ? AND ${member('mode')} = 'deep' AND coalesce(${member('specialty')}, '') = ''
  ORDER BY updated_at DESC, rowid DESC`

export function getLatestLocalDeepChapterReviewBatch(db: SqliteDatabase, projectId: string): Report | null {
  assertProjectExists(db, projectId)
  const row = statement(db, `${DEEP_REPORTS} LIMIT 1`).get(projectId)
  return reportOfRow(row, '本地深度审阅批次报告已损坏，请重新深度审阅')
}

/**
 * Builds a getter that loads all the deep reports and lets `choose` pick one, because the choice
 * depends on the content of whole reports. Invalid reports are filtered out here, whereas the
 * getter for the latest deep report throws on one.
 */
const deepReportChosenBy = (choose: typeof unfinishedAmong) =>
  function getDeepReport(db: SqliteDatabase, projectId: string): Report | null {
    assertProjectExists(db, projectId)
    const stored = statement(db, DEEP_REPORTS).all(projectId)
    const chosen = choose(stored.map((row) => parseJson(row.report_json)).filter(isShortDramaReviewBatchReport))
    return chosen ? normalizeShortDramaReviewBatchReport(chosen) : null
  }

export const getUnfinishedLocalDeepChapterReviewBatch = deepReportChosenBy(unfinishedAmong)
export const getUndecidedLocalDeepChapterReviewBatch = deepReportChosenBy(undecidedAmong)

/** Answers what was stored, which may lack the oldest audit events. */
function writeReport(db: SqliteDatabase, report: Report): Report {
  // The text is made first, so a report that cannot be brought under the limit throws before the
  // row is touched. On a conflict the created_at column keeps its first value, as it is missing
  // from the update list.
  const json = reportJsonWithinLimit(report)
  statement(
    db,
    `INSERT INTO chapter_review_batches (batch_id, project_id, state, created_at, updated_at, report_json)
    VALUES (?, ?, ?, ?, ?, ?)
    ON CONFLICT (batch_id) DO UPDATE
    SET project_id = excluded.project_id, state = excluded.state, updated_at = excluded.updated_at,
      report_json = excluded.report_json`,
  ).run(report.batchId, report.projectId, report.state, report.createdAt, report.updatedAt, json)
  return JSON.parse(json)
}

/**
 * The report comes in untyped, so its shape and its project are checked before a transaction is
 * opened. Reading the stored report, merging and writing then happen in one transaction, which
 * keeps another save from slipping in between and being lost.
 */
export function saveLocalChapterReviewBatch(
  db: SqliteDatabase,
  projectId: string,
  report: unknown,
  stateBefore?: unknown,
): Report {
  if (!report) throw new Error('缺少审阅批次报告')
  if (!projectId) throw new Error('项目标识不能为空')
  if (!isShortDramaReviewBatchReport(report)) throw new Error('审阅批次报告结构无效')
  if (report.projectId !== projectId) throw new Error('审阅批次报告与目标项目不匹配')
  return inTransaction(db, () => {
    assertProjectExists(db, projectId)
    // The report itself serves as the key, since it carries both ids. A damaged stored report
    // throws here and so is not overwritten.
    const stored = getLocalChapterReviewBatch(db, report)
    return writeReport(
      db,
      mergeConcurrentBatchReport(stored, normalizeShortDramaReviewBatchReport(report), stateBefore),
    )
  })
}

function readDisposition(status: string, value: unknown): ShortDramaReviewDiagnostic['disposition'] {
  const disposition = isRecord(value)
    ? { reason: asText(value.reason), comment: asText(value.comment), updatedAt: asText(value.updatedAt) || nowIso() }
    : undefined
  // Only a dismissal must be justified. For other statuses the disposition may be undefined, and
  // it then displaces the earlier one when the diagnostic is rebuilt.
  if (status !== 'dismissed') return disposition
  if (!disposition?.reason) throw new Error('判定不是问题时必须选择理由')
  if (disposition.reason === 'other' && !disposition.comment.trim()) throw new Error('选择其他理由时必须填写说明')
  return disposition
}

/**
 * Records the author's decision on one diagnostic. Status and disposition are checked before the
 * database is read, and a missing report or diagnostic throws inside the transaction, before
 * anything is written.
 */
export function updateLocalChapterReviewDiagnostic(db: SqliteDatabase, key: BatchKey, update: UnknownRecord): Report {
  const { status, convertedFindingIds } = update
  if (!status) throw new Error('缺少诊断处理状态')
  if (!isOneOf(status, SHORT_DRAMA_REVIEW_DIAGNOSTIC_STATUSES)) throw new Error('诊断处理状态无效')
  const disposition = readDisposition(status, update.disposition)

  return inTransaction(db, () => {
    const report = getLocalChapterReviewBatch(db, key)
    if (!report) throw new Error('找不到审阅批次报告')
    const before = report.diagnostics.find(({ id }) => id === trimmedText(update.diagnosticId))
    if (!before) throw new Error('找不到要处理的跨集问题')
    // The status time is derived from the diagnostic's previous one, because keepLaterDecision
    // later weighs two decisions by exactly this time. Converted finding ids change only when the
    // update brings a list; otherwise the earlier ones stay.
    const after = dropUndefined({
      ...before,
      status,
      statusUpdatedAt: timeAfter(before.statusUpdatedAt),
      disposition,
      ...(Array.isArray(convertedFindingIds) && { convertedFindingIds: trimmedList(convertedFindingIds) }),
    })
    const diagnostics = report.diagnostics.map((diagnostic) => (diagnostic === before ? after : diagnostic))
    // No merge is needed here, since the report was read in this same transaction.
    return writeReport(db, { ...report, diagnostics, updatedAt: after.statusUpdatedAt })
  })
}

/**
 * Keeps running reports, those that a review names, the latest deep one, the deep one that still asks the author
 * something, and the latest of all and the deep one that can be continued: no review names a run that was stopped before
 * its first episode. Checkpoints go with their report.
 */
export function pruneBatches(db: SqliteDatabase, projectId: string): void {
  // These two are picked in code because the choosers judge whole reports. The fallback must not
  // be null: NOT IN with a null in its list is not true for any row, so nothing would be deleted.
  const unfinishedId = getUnfinishedLocalDeepChapterReviewBatch(db, projectId)?.batchId ?? ''
  const undecidedId = getUndecidedLocalDeepChapterReviewBatch(db, projectId)?.batchId ?? ''
  // IS NOT is used because a subquery without rows gives NULL: a comparison with <> would then be
  // NULL too and delete nothing. Being the newest of all protects only a run that is not
  // completed. A completed run that is newest, not deep and named by no review goes, while a
  // stopped one in its place stays.
  statement(
    db,
    `DELETE FROM chapter_review_batches
    WHERE project_id = @projectId AND state <> 'running' AND batch_id NOT IN (@unfinishedId, @undecidedId)
      AND batch_id NOT IN (SELECT review_batch_id FROM chapter_review_sessions WHERE project_id = @projectId)
      AND (state = 'completed' OR batch_id IS NOT (
        SELECT batch_id FROM chapter_review_batches WHERE project_id = @projectId ${NEWEST}
      ))
      AND batch_id IS NOT (
        SELECT batch_id FROM chapter_review_batches WHERE project_id = @projectId AND ${member('mode')} = 'deep' ${NEWEST}
      )`,
  ).run({ projectId, unfinishedId, undecidedId })
}
