// The long-text jobs that ended long ago, with the texts that they have read. Whatever may still be of use stays: a later
// job over the same text takes its readings from the earlier ones.
import { join } from 'node:path'
import { WORKSPACE_DATABASE_KEY } from '@main/backups/layout'
import { readTableCatalog } from '@main/projects/table-catalog'
import { isMissing } from '@main/support/missing'
import {
  emptyWriteAheadLog,
  inTransaction,
  openDatabase,
  quoteIdentifier as quoted,
  type SqliteDatabase,
} from '@main/support/sqlite'
import { LONG_TEXT_DATABASE_NAME } from '@shared/long-text-decomposition/vocabulary'
import { DAYS_BEFORE_CLEANUP, type StorageCleanupResult } from '@shared/storage/types'
import { errorMessage } from '@shared/values'
import { readCheckedDatabase } from './checks'
import { assertRoomToCompact, compactDatabase } from './compact'
import type { Inventory } from './inventory'

const KEPT_MS = DAYS_BEFORE_CLEANUP * 24 * 60 * 60 * 1000
const JOBS_KEY = `data/${LONG_TEXT_DATABASE_NAME}`

/** The adaptations that have yet to take over the result of a job. */
const AWAITED = `
  SELECT run_json ->> '$.longTextJobId' FROM adaptation_deconstruction_runs
  WHERE json_valid(run_json) AND run_json ->> '$.longTextJobId' <> '' AND run_json ->> '$.longTextAppliedResultId' IS NULL`

/** Of what the job was for, the project or the library lacks something. One that was cancelled may have brought nothing. */
const IS_WANTED = `EXISTS (
  SELECT 1 FROM json_each(j.goals_json) goal
  WHERE NOT CASE
      WHEN goal.value = 'adaptation' THEN j.id NOT IN (SELECT value FROM json_each(@awaited))
      WHEN goal.value = 'full-book' OR j.config_json ->> '$.referenceWorkId' <> ''
        THEN EXISTS (SELECT 1 FROM ltd_publications p WHERE p.job_id = j.id)
      ELSE ifnull(j.config_json ->> ('$.reviewAcknowledged.' || goal.value), '') <> ''
    END
    AND (j.status <> 'cancelled' OR EXISTS (
      SELECT 1 FROM ltd_results r
      WHERE r.job_id = j.id AND r.kind = iif(goal.value = 'full-book', 'integration', goal.value)
    ))
)`

/** The texts of which no job is of use. */
const ENDED = `
  SELECT id FROM ltd_sources WHERE id NOT IN (
    SELECT j.source_id FROM ltd_jobs j
    WHERE j.status NOT IN ('awaiting_review', 'completed', 'cancelled') OR j.updated_at >= @since OR ${IS_WANTED}
  )`

function readEnded(root: string, db: SqliteDatabase): string[] {
  const awaited = readCheckedDatabase(root, join(root, WORKSPACE_DATABASE_KEY), (workspace) =>
    workspace.prepare<[], string>(AWAITED).pluck().all(),
  )
  const since = new Date(Date.now() - KEPT_MS).toISOString()
  return db
    .prepare<object, string>(ENDED)
    .pluck()
    .all({ awaited: JSON.stringify(awaited), since })
}

/** Of all that is kept of these texts and their jobs. */
function bytesOf(db: SqliteDatabase, sourceIds: readonly string[]): number {
  const ofSource = 'source_id IN (SELECT value FROM json_each(?))'
  const sizes = readTableCatalog(db).map(({ name, columns }) => {
    const has = (column: string) => columns.some((one) => one.name === column)
    const owner = has('source_id') ? ofSource : has('job_id') && `job_id IN (SELECT id FROM ltd_jobs WHERE ${ofSource})`
    if (!owner) return 0
    const size = columns.map((column) => `total(octet_length(${quoted(column.name)}))`).join(' + ')
    const sql = `SELECT ${size} FROM ${quoted(name)} WHERE ${owner}`
    return db.prepare<string, number>(sql).pluck().get(JSON.stringify(sourceIds)) ?? 0
  })
  return sizes.reduce((sum, size) => sum + size, 0)
}

export function endedJobBytes({ root, warnings }: Inventory): number {
  try {
    return readCheckedDatabase(root, join(root, JOBS_KEY), (db) => bytesOf(db, readEnded(root, db)))
  } catch (error) {
    if (!isMissing(error)) warnings.add(`长文任务统计不完整：${errorMessage(error)}`)
    return 0
  }
}

export async function cleanEndedJobs(root: string): Promise<StorageCleanupResult> {
  assertRoomToCompact(root, JOBS_KEY)
  const db = openDatabase(join(root, JOBS_KEY), { fileMustExist: true })
  try {
    inTransaction(db, () => {
      // It could not save what it has paid for while the database is rebuilt.
      const isBusy = db.prepare("SELECT 1 FROM ltd_jobs WHERE status IN ('queued', 'running', 'pausing')").get()
      if (isBusy) throw new Error('有长文任务正在执行，请等它结束或先暂停，再清理')
      const remove = db.prepare('DELETE FROM ltd_sources WHERE id = ?')
      for (const id of readEnded(root, db)) remove.run(id)
    })
    // What is freed is told by the size of the file itself.
    await emptyWriteAheadLog(db)
  } finally {
    db.close()
  }
  return compactDatabase(root, JOBS_KEY)
}
