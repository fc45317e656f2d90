// Chapters, volumes and plot threads stand in an order that none of their records carries. It travels beside them.
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { TABLES, type Table } from '@main/workspace/rows/tables'
import { inListOrder } from '@shared/cloud-sync/list-order'
import type { CloudListOrder } from '@shared/cloud-sync/wire'
import { isSameValue, parseJson, uniqueTrimmedList } from '@shared/values'

const LISTS: Record<string, Table> = {
  chapters: TABLES.chapters,
  outlineVolumes: TABLES.outlineVolumes,
  plotThreads: TABLES.plotThreads,
}

function readIds(db: SqliteDatabase, projectId: string, table: Table): string[] {
  const sql = `SELECT id FROM ${table.name} WHERE project_id = ? ORDER BY sort_order, rowid`
  return statement(db, sql)
    .all(projectId)
    .map(({ id }) => cellText(id))
}

export function readListOrder(db: SqliteDatabase, projectId: string): CloudListOrder {
  return Object.fromEntries(Object.entries(LISTS).map(([name, table]) => [name, readIds(db, projectId, table)]))
}

/** Nothing while it is the one that the cloud has. */
export function readListOrderToSend(db: SqliteDatabase, projectId: string): CloudListOrder | undefined {
  const sql = 'SELECT list_order_json FROM cloud_sync_projects WHERE local_project_id = ?'
  const known = parseJson(statement(db, sql).get(projectId)?.list_order_json)
  const order = readListOrder(db, projectId)
  return isSameValue(order, known) ? undefined : order
}

/** The order that the cloud has now: one that it has accepted, or one that was applied here. */
export function noteListOrderOfCloud(db: SqliteDatabase, projectId: string, order: CloudListOrder): void {
  const sql = 'UPDATE cloud_sync_projects SET list_order_json = ? WHERE local_project_id = ?'
  statement(db, sql).run(JSON.stringify(order), projectId)
}

/** Sorts the lists of a project by an order from the cloud, once the records of the pull are written. */
export function applyListOrderOfCloud(db: SqliteDatabase, projectId: string, order: CloudListOrder): void {
  for (const [name, table] of Object.entries(LISTS)) {
    const place = statement(
      db,
      `UPDATE ${table.name} SET sort_order = ? WHERE project_id = ? AND id = ? AND sort_order <> ?`,
    )
    const ids = inListOrder(readIds(db, projectId, table), uniqueTrimmedList(order[name]))
    for (const [position, id] of ids.entries()) place.run(position, projectId, id, position)
  }
  noteListOrderOfCloud(db, projectId, order)
}
