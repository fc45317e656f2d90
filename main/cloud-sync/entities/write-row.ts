/*
 * Puts one encoded record into its table: it updates the row of that project and id, and inserts
 * one only if there was none. Callers encode first and may adjust the row, but the ids come from
 * the change itself.
 */
import type { SqliteDatabase } from '@main/support/sqlite'
import type { Row } from '@main/workspace/rows/codec'
import { insertFreeRow, statement, updateRow, upsertRow } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import { withDerivedColumns } from '@main/workspace/snapshot/plan'
import type { WorkspaceEntityChange } from '@shared/cloud-sync/entities'
import type { UnknownRecord } from '@shared/values'
import type { StoredKind } from './tables'

/** A record from the cloud, localized. */
export interface Incoming extends WorkspaceEntityChange {
  db: SqliteDatabase
  payload: UnknownRecord
}

export function writeSettings(db: SqliteDatabase, projectId: string, row: Row, updatedAt: string): boolean {
  upsertRow(db, TABLES.workspaceSettings, { id: projectId, ...row, updated_at: updatedAt })
  return true
}

/** The end of every list of the table: no list is longer than the table has rows. */
function lastPlace(db: SqliteDatabase, table: string): Row {
  // With a highest rowid of 41 the new place is 42, perhaps leaving a gap. In an empty table
  // max(rowid) is null, and the place is 0.
  return { sort_order: Number(statement(db, `SELECT max(rowid) + 1 AS next FROM ${table}`).get()?.next ?? 0) }
}

export function writeRow(
  { db, projectId, entityId, payload }: Incoming,
  { table, target }: StoredKind,
  encoded: Row,
): boolean {
  const { sort_order, ...values } = encoded
  // The codec may fill in a place that nobody sent, so the payload has to hold an integer too.
  // Otherwise the column is left out, and an update keeps the row where it stands.
  const hasOwnPlace = sort_order !== undefined && Number.isSafeInteger(payload.sortOrder)
  const row = { ...values, ...(hasOwnPlace && { sort_order }), id: entityId, project_id: projectId }
  if (updateRow(db, target, withDerivedColumns(table, row, false))) return true
  const isListed = table.order !== undefined && !table.newestFirst
  const place = isListed && !hasOwnPlace ? lastPlace(db, table.name) : {}
  return insertFreeRow(db, target, withDerivedColumns(table, { ...row, ...place }, true))
}
