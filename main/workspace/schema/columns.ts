import { inTransaction, quoteIdentifier, type SqliteDatabase } from '@main/support/sqlite'

export const TEXT = "TEXT NOT NULL DEFAULT ''"
export const INTEGER = 'INTEGER NOT NULL DEFAULT 0'
export const LIST = "TEXT NOT NULL DEFAULT '[]'"
export const OBJECT = "TEXT NOT NULL DEFAULT '{}'"
export const NOTHING = "TEXT NOT NULL DEFAULT 'null'"

export const LEGACY_VOLUME_ID = 'volume-legacy-default'
export const OVERRIDES = textOr(
  '{"includedCharacterIds":[],"excludedCharacterIds":[],"includedSceneLocationIds":[],' +
    '"excludedSceneLocationIds":[],"includedPropItemIds":[],"excludedPropItemIds":[]}',
)

/** A text column with a default, which SQL takes only as a literal. */
export function textOr(fallback: string): string {
  return `TEXT NOT NULL DEFAULT '${fallback.replaceAll("'", "''")}'`
}

export function columnNames(db: SqliteDatabase, table: string): string[] {
  return db.prepare<[string], string>('SELECT name FROM pragma_table_info(?)').pluck().all(table)
}

/** The member of a record that a column holds. */
export const memberOf = (column: string): string =>
  column.replace(/_json$/, '').replace(/_(.)/g, (_, letter: string) => letter.toUpperCase())

/** A newer release on another machine may have written what gets its own column only now. */
function takeFromFurtherMembers(db: SqliteDatabase, table: string, column: string): void {
  const member = memberOf(column)
  db.prepare(
    `UPDATE ${quoteIdentifier(table)} SET ${quoteIdentifier(column)} = extra_json ->> :member
      WHERE json_valid(extra_json) AND extra_json ->> :member IS NOT NULL`,
  ).run({ member })
}

/**
 * Adds the columns that the table lacks. `fill` gets their names and runs in the same transaction: a column that was
 * added but not filled would never be filled.
 */
export function addMissingColumns(
  db: SqliteDatabase,
  table: string,
  columns: Record<string, string>,
  fill?: (added: string[]) => void,
): void {
  const missingColumns = () => {
    const present = columnNames(db, table)
    return Object.keys(columns).filter((name) => !present.includes(name))
  }
  if (missingColumns().length === 0) return
  inTransaction(db, () => {
    const added = missingColumns()
    const hasFurtherMembers = columnNames(db, table).includes('extra_json')
    for (const name of added) {
      db.exec(`ALTER TABLE ${quoteIdentifier(table)} ADD COLUMN ${quoteIdentifier(name)} ${columns[name]}`)
      if (hasFurtherMembers) takeFromFurtherMembers(db, table, name)
    }
    fill?.(added)
  })
}

/** The `project_id` of a table from the time of a single project: its rows belong to the one that was open. */
export function defaultProjectColumn(db: SqliteDatabase): string {
  const first = (sql: string) => db.prepare<[], string | null>(sql).pluck().get()
  return textOr(
    first('SELECT selected_project_id FROM app_settings WHERE id = 1') ||
      first('SELECT id FROM projects ORDER BY rowid LIMIT 1') ||
      'project-1',
  )
}
