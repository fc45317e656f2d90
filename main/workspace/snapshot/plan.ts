import type { SqliteDatabase } from '@main/support/sqlite'
import { applyChange } from '@shared/changes/apply-change'
import { isFollowing } from '@shared/changes/fields'
import { isDigest } from '@shared/text/digest'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { nowIso, parseJson } from '@shared/values'
import { pendingAssetKey, pendingAssetKeys } from '../handoff/pending'
import { cellText, type Row } from '../rows/codec'
import { statement } from '../rows/statements'
import { rowKey, TABLES, type Table, type TableRows } from '../rows/tables'
import { memberOf } from '../schema/columns'
import type { ChangedRow, Difference } from './difference'
import { GUARDS, type GuardContext } from './guards'
import { readStoredRow } from './read'

/** One statement of a save. `row` holds the key and, for an update, only the columns to set. */
export interface RowWrite {
  kind: 'insert' | 'update' | 'delete'
  table: Table
  row: Row
}

export function withDerivedColumns(table: Table, row: Row, isNew: boolean): Row {
  if (table === TABLES.chapters && row.content !== undefined) {
    return { ...row, word_count: getChapterCharacterCount(cellText(row.content)) }
  }
  if (table === TABLES.workspaceSettings) return { ...row, updated_at: nowIso() }
  if (table === TABLES.referenceWorks) return { ...row, ...(isNew && { created_at: nowIso() }), updated_at: nowIso() }
  return row
}

const pick = (row: Row, columns: readonly string[]): Row =>
  Object.fromEntries(columns.map((column) => [column, row[column]]))

/** A text of which the writer has only the digest has gone with its row. */
function planInsertion(table: Table, row: Row): RowWrite[] {
  if (isDigest(row.content)) return []
  const whole = isDigest(row.humanized_content) ? { ...row, humanized_content: '' } : row
  return [{ kind: 'insert', table, row: withDerivedColumns(table, whole, true) }]
}

/** A cell may hold a whole list or board. What others have put there meanwhile stays, as it does in the pages. */
function joinedCell(column: string, own: Row, before: Row, stored: Row): Row[string] {
  if (!column.endsWith('_json') || stored[column] === before[column]) return own[column]
  const name = memberOf(column)
  const cellOf = (row: Row) => ({ [name]: parseJson(row[column]) })
  const { value } = applyChange(cellOf(stored), { base: cellOf(before), own: cellOf(own) }, { late: 'stands' })
  return JSON.stringify(value[name]) ?? own[column]
}

function planChange({ table, row, before, columns }: ChangedRow, context: GuardContext): RowWrite[] {
  const stored = readStoredRow(context.db, table, row)
  // Somebody has deleted it. That others have come before it in its list is no reason to bring it back.
  if (!stored) return columns.every((column) => isFollowing(memberOf(column))) ? [] : planInsertion(table, row)
  // It tells how a chapter once was. A page that was not given it may bring it again.
  if (table === TABLES.chapterVersions) return []
  const patch = pick(row, columns)
  if (context.isBehind && before) for (const column of columns) patch[column] = joinedCell(column, row, before, stored)
  for (const guard of GUARDS.get(table) ?? []) guard({ patch, row, stored }, context)
  const differing = Object.keys(patch).filter((column) => column !== 'id' && patch[column] !== stored[column])
  if (differing.length === 0) return []
  return [
    {
      kind: 'update',
      table,
      row: withDerivedColumns(table, { ...pick(row, table.key), ...pick(patch, differing) }, false),
    },
  ]
}

/** The versions of a chapter go with it, whether the writer knows them or not. */
function planDeletion(db: SqliteDatabase, table: Table, row: Row): RowWrite[] {
  const deletion: RowWrite = { kind: 'delete', table, row: pick(row, table.key) }
  if (table !== TABLES.chapters) return [deletion]
  const versions = statement(db, 'SELECT project_id, id FROM chapter_versions WHERE project_id = ? AND chapter_id = ?')
  const ofVersion = (version: Row): RowWrite => ({ kind: 'delete', table: TABLES.chapterVersions, row: version })
  return [deletion, ...versions.all(row.project_id, row.id).map(ofVersion)]
}

/** The statements that bring a difference into the database as it stands. Reads only. */
export function planWrites(
  db: SqliteDatabase,
  difference: Difference,
  writer: Pick<GuardContext, 'removedImages' | 'isCurrent' | 'isBehind'>,
): RowWrite[] {
  const pendingAssets = pendingAssetKeys(db)
  const deletions = difference.removed
    .filter(({ table, row, explicit }) => explicit || !pendingAssets.has(pendingAssetKey(table, row.id)))
    .flatMap(({ table, row }) => planDeletion(db, table, row))
  const context = { db, pendingAssets, ...writer }
  return [...deletions, ...difference.changed.flatMap((change) => planChange(change, context))]
}

/** The rows as they would stand after the writes. */
export function withWrites(stored: TableRows, writes: readonly RowWrite[]): TableRows {
  const touched = new Map<Table, Map<string, Row>>()
  for (const { kind, table, row } of writes) {
    const rows = touched.get(table) ?? new Map(stored.get(table)?.map((entry) => [rowKey(table, entry), entry]))
    touched.set(table, rows)
    const key = rowKey(table, row)
    if (kind === 'delete') rows.delete(key)
    else rows.set(key, { ...rows.get(key), ...row })
  }
  return new Map([...stored, ...[...touched].map(([table, rows]): [Table, Row[]] => [table, [...rows.values()]])])
}
