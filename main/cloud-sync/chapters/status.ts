/*
 * Derives a chapter's sync status from the stored sync row and the open conflicts, while the
 * caller supplies what no table holds here: whether a run is under way and its last error. The
 * emitter and the list both go through the single reader, so the precedence of states is decided
 * in one place. Nothing is written to the database.
 */
import type { HostChannels } from '@main/channels/types'
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import type { CanonicalChapterSyncStatus, ListedCanonicalChapterSyncStatus } from '@shared/cloud-sync/chapter-status'
import { holdsTeamText } from '../state/binding'
import { readSyncRow } from '../state/dirty'

/**
 * Ends in an open comparison: one caller appends a bound `?`, the other the column `chapters.id`,
 * which ties the subquery to the outer row. The project id is bound before either.
 */
const OPEN_CONFLICT = `SELECT 1 FROM cloud_sync_conflicts AS conflict
  WHERE conflict.project_id = ? AND entity_type = 'chapter' AND status = 'open' AND entity_id =`

/** Only the text of a team can be in conflict. */
export const hasOpenChapterConflict = (db: SqliteDatabase, projectId: string, chapterId: string): boolean =>
  holdsTeamText(db, projectId) && statement(db, `${OPEN_CONFLICT} ?`).get(projectId, chapterId) !== undefined

export function readCanonicalChapterSyncStatus(
  db: SqliteDatabase,
  projectId: string,
  chapterId: string,
  { syncing = false, error = '' } = {},
): CanonicalChapterSyncStatus {
  const row = readSyncRow(db, projectId, { entityType: 'chapter', entityId: chapterId })
  // A chapter without a sync row reports revision 0 and an empty time. An empty `error` leaves the
  // key out altogether.
  const common = {
    projectId,
    chapterId,
    localSaved: true,
    cloudRevision: row?.cloudRevision ?? 0,
    lastSyncedAt: row?.lastSyncedAt ?? '',
    ...(error && { error }),
  } as const
  // The order sets the precedence: syncing hides a conflict, and a conflict hides an error in
  // `state`, though the error text still travels along.
  if (syncing) return { ...common, state: 'syncing' }
  if (hasOpenChapterConflict(db, projectId, chapterId)) return { ...common, state: 'conflict' }
  return { ...common, state: error ? 'error' : 'synced' }
}

/** Tells the pages too. */
export function emitCanonicalChapterSyncStatus(
  channels: Pick<HostChannels, 'broadcast'>,
  ...query: Parameters<typeof readCanonicalChapterSyncStatus>
): CanonicalChapterSyncStatus {
  const status = readCanonicalChapterSyncStatus(...query)
  channels.broadcast('onCanonicalChapterSyncStatus', status)
  return status
}

/** The chapters that wait for a decision, in the order of the book. */
export function readCanonicalChapterSyncStatuses(
  db: SqliteDatabase,
  projectId: string,
): ListedCanonicalChapterSyncStatus[] {
  if (!holdsTeamText(db, projectId)) return []
  // Takes the project id twice, for the outer query and for the subquery. `rowid` settles chapters
  // of equal `sort_order`.
  const sql = `SELECT id, title FROM chapters WHERE project_id = ? AND EXISTS (${OPEN_CONFLICT} chapters.id)
    ORDER BY sort_order, rowid`
  return statement(db, sql)
    .all(projectId, projectId)
    .map((row) => ({
      ...readCanonicalChapterSyncStatus(db, projectId, cellText(row.id)),
      title: cellText(row.title) || '未命名章节',
    }))
}
