import { quoteIdentifier, type SqliteDatabase } from '@main/support/sqlite'
import type { Statement } from 'better-sqlite3'
import type { Row } from './codec'
import type { Table } from './tables'

type Target = Pick<Table, 'name' | 'key'>

const prepared = new WeakMap<SqliteDatabase, Map<string, Statement<unknown[], Row>>>()

/** Prepared once per connection. */
export function statement(db: SqliteDatabase, sql: string): Statement<unknown[], Row> {
  let statements = prepared.get(db)
  if (!statements) prepared.set(db, (statements = new Map()))
  let found = statements.get(sql)
  if (!found) statements.set(sql, (found = db.prepare<unknown[], Row>(sql)))
  return found
}

const assignments = (columns: readonly string[]) => columns.map((column) => `${quoteIdentifier(column)} = ?`)
const whereKey = (table: Target) => `WHERE ${assignments(table.key).join(' AND ')}`
const keyValues = (table: Target, row: Row) => table.key.map((column) => row[column])

/** The stored row with the key of `row`. */
export function selectRow(db: SqliteDatabase, table: Target, row: Row): Row | undefined {
  return statement(db, `SELECT * FROM ${table.name} ${whereKey(table)}`).get(keyValues(table, row))
}

function insertion(table: Target, row: Row): string {
  const columns = Object.keys(row).map(quoteIdentifier)
  return `INSERT INTO ${table.name} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`
}

export function insertRow(db: SqliteDatabase, table: Target, row: Row): void {
  statement(db, insertion(table, row)).run(Object.values(row))
}

/** False when another row has its id, or anything else that must be unique. */
export function insertFreeRow(db: SqliteDatabase, table: Target, row: Row): boolean {
  return statement(db, `${insertion(table, row)} ON CONFLICT DO NOTHING`).run(Object.values(row)).changes > 0
}

/** Sets the columns that `row` holds beside its key; false when there is no such row. */
export function updateRow(db: SqliteDatabase, table: Target, row: Row): boolean {
  const columns = Object.keys(row).filter((column) => !table.key.includes(column))
  const sql = `UPDATE ${table.name} SET ${assignments(columns).join(', ')} ${whereKey(table)}`
  return statement(db, sql).run([...columns.map((column) => row[column]), ...keyValues(table, row)]).changes > 0
}

/** Inside a transaction. A row is never replaced: that would take the rows that refer to it along. */
export function upsertRow(db: SqliteDatabase, table: Target, row: Row): void {
  if (!updateRow(db, table, row)) insertRow(db, table, row)
}

/** False when there is no such row. */
export function deleteRow(db: SqliteDatabase, table: Target, row: Row): boolean {
  return statement(db, `DELETE FROM ${table.name} ${whereKey(table)}`).run(keyValues(table, row)).changes > 0
}
