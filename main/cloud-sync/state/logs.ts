/*
 * Keeps the sync history of a project and reads it back as one list. The two record functions
 * insert a row and then trim their own table through newestOnly, while outbox rows are only read
 * here. For reading, SOURCES gives for each table the column to order by and a mapping to the
 * common entry shape; the merged entries are sorted by time before the limit applies. Run rows
 * with the status 'conflict' hold replaced text, so they escape both the trimming and the limit.
 */
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { insertRow, statement } from '@main/workspace/rows/statements'
import type { WorkspaceCloudSyncLogEntry } from '@shared/cloud-sync/log'
import { asList, clamp, nowIso, parseJson } from '@shared/values'

const KEPT_PER_PROJECT = 200

/** Deletes a project's rows beyond the newest 200 of those that match `filter`. */
export function newestOnly(db: SqliteDatabase, table: string, projectId: unknown, time: string, filter = ''): void {
  // SQLite takes OFFSET only after a LIMIT, and -1 means no limit: of 203 matching rows the three
  // oldest go. The rowid decides between equal times. Since the filter stands in the inner query,
  // rows that it leaves out are neither counted nor deleted. Table, column and filter become part
  // of the SQL, so pass fixed text only.
  const sql = `DELETE FROM ${table} WHERE rowid IN (SELECT rowid FROM ${table} WHERE project_id = ? ${filter}
    ORDER BY ${time} DESC, rowid DESC LIMIT -1 OFFSET ${KEPT_PER_PROJECT})`
  statement(db, sql).run(projectId)
}

const logId = (kind: string) => `${kind}-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`
/**
 * Missing, NaN and negative counts become 0, and fractions are cut: 2.9 is stored as 2.
 */
const count = (value: number | undefined) => Math.max(0, Math.trunc(value || 0))

export function recordWorkspaceSyncRunLog(
  db: SqliteDatabase,
  run: {
    projectId: string
    phase: string
    status?: string
    error?: string
    changeCount?: number
    revision?: number
  },
): void {
  const now = nowIso()
  const status = run.status || 'failed'
  insertRow(
    db,
    { name: 'cloud_sync_run_log', key: ['id'] },
    {
      id: logId('run'),
      project_id: run.projectId,
      phase: run.phase.slice(0, 120),
      status,
      error: (run.error ?? '').slice(0, 2000),
      change_count: count(run.changeCount),
      revision: count(run.revision),
      created_at: now,
      updated_at: now,
    },
  )
  // Texts that were replaced stand nowhere else.
  newestOnly(db, 'cloud_sync_run_log', run.projectId, 'updated_at', "AND status <> 'conflict'")
}

export function recordPatchLog(
  db: SqliteDatabase,
  patch: {
    projectId: string
    cloudProjectId?: string
    direction: string
    changeCount: number
    conflictCount?: number
    revision?: number
  },
): void {
  insertRow(
    db,
    { name: 'cloud_sync_patch_log', key: ['id'] },
    {
      id: logId('patch'),
      project_id: patch.projectId,
      cloud_project_id: patch.cloudProjectId ?? '',
      direction: patch.direction,
      change_count: count(patch.changeCount),
      conflict_count: count(patch.conflictCount),
      revision: count(patch.revision),
      created_at: nowIso(),
    },
  )
  newestOnly(db, 'cloud_sync_patch_log', patch.projectId, 'created_at')
}

/**
 * The first match wins, so the order counts: 'push-baseline' is a pull, because 'baseline' is
 * tested before 'push'. A phase that matches neither, such as 'cloud-authoritative-reset', becomes
 * 'resolve'.
 */
const DIRECTION_OF_PHASE: [RegExp, WorkspaceCloudSyncLogEntry['direction']][] = [
  [/pull|baseline|snapshot/i, 'pull'],
  [/push|publication/i, 'push'],
]

const commonOf = (row: Row) => ({
  id: cellText(row.id),
  projectId: cellText(row.project_id),
  operationId: cellText(row.operation_id),
  changeCount: Number(row.change_count ?? 0),
  conflictCount: Number(row.conflict_count ?? 0),
  revision: Number(row.revision ?? 0),
  attemptCount: Number(row.attempt_count ?? 0),
  createdAt: cellText(row.created_at),
  updatedAt: cellText(row.updated_at ?? row.created_at),
})

const SOURCES: { table: string; time: string; entryOf(row: Row): WorkspaceCloudSyncLogEntry }[] = [
  {
    table: 'cloud_sync_patch_log',
    time: 'created_at',
    entryOf: (row) => ({
      ...commonOf(row),
      direction: cellText(row.direction) as WorkspaceCloudSyncLogEntry['direction'],
      status: 'done',
      error: '',
    }),
  },
  {
    table: 'cloud_sync_outbox',
    time: 'updated_at',
    entryOf: (row) => ({
      ...commonOf(row),
      direction: 'push',
      status: cellText(row.status),
      changeCount: asList(parseJson(row.changes_json)).length,
      conflictCount: row.status === 'conflict' ? 1 : 0,
      error: cellText(row.last_error),
    }),
  },
  {
    table: 'cloud_sync_run_log',
    time: 'updated_at',
    // Only run entries carry a phase, even an empty one, and holdsText tells them apart by that.
    entryOf: (row) => {
      const phase = cellText(row.phase)
      const direction = DIRECTION_OF_PHASE.find(([pattern]) => pattern.test(phase))?.[1] ?? 'resolve'
      return { ...commonOf(row), direction, status: cellText(row.status), error: cellText(row.error), phase }
    },
  },
]

/** It tells what the author had written in a place that the cloud's version has taken. */
const holdsText = ({ status, phase }: WorkspaceCloudSyncLogEntry) => phase !== undefined && status === 'conflict'

/** Patches, pushes and runs of a project in one history, newest first. No text that stands nowhere else is left out. */
export function readWorkspaceCloudSyncLogs(
  db: SqliteDatabase,
  projectId: string,
  requested?: number,
): WorkspaceCloudSyncLogEntry[] {
  // 0, NaN or no number gives 100; 1000 gives 500 and -5 gives 1.
  const limit = clamp(Math.floor(requested || 100), 1, 500)
  // Read without a LIMIT, since a replaced text may lie behind any number of newer rows and must
  // still be found.
  const entries = SOURCES.flatMap(({ table, time, entryOf }) =>
    statement(db, `SELECT * FROM ${table} WHERE project_id = ? ORDER BY ${time} DESC, rowid DESC`)
      .all(projectId)
      .map(entryOf),
  )
  // The sort is stable: entries of equal time keep the order of SOURCES and, within a table, the
  // later row first.
  const newestFirst = entries.sort((a, b) => Date.parse(b.updatedAt) - Date.parse(a.updatedAt))
  return newestFirst.filter((entry, at) => at < limit || holdsText(entry))
}
