import type { SqliteDatabase } from '@main/support/sqlite'

// Read from the schema each time, so that a table added later is covered without a change here.

interface ForeignKey {
  parent: string
  columns: { from: string; to: string }[]
}

export interface CatalogTable {
  name: string
  columns: { name: string; type: string }[]
  /** The columns that say which project a row belongs to. */
  ownerColumns: string[]
  foreignKeys: ForeignKey[]
}

interface KeyColumn {
  id: number
  parent: string
  from: string
  to: string | null
}

function readForeignKeys(db: SqliteDatabase, table: string): ForeignKey[] {
  const keyColumns = db.prepare<[string], KeyColumn>(
    'SELECT id, "table" AS parent, "from", "to" FROM pragma_foreign_key_list(?) ORDER BY id, seq',
  )
  const primaryKey = db.prepare<[string], string>('SELECT name FROM pragma_table_info(?) WHERE pk ORDER BY pk').pluck()
  const keys = new Map<number, ForeignKey>()
  for (const { id, parent, from, to } of keyColumns.all(table)) {
    const key = keys.get(id) ?? { parent: parent.toLowerCase(), columns: [] }
    key.columns.push({ from, to: to ?? primaryKey.all(parent)[key.columns.length] ?? 'rowid' })
    keys.set(id, key)
  }
  return [...keys.values()]
}

/** Table names come in lower case, since a foreign key may spell its parent either way. */
export function readTableCatalog(db: SqliteDatabase): CatalogTable[] {
  const names = db.prepare<[], string>(
    "SELECT lower(name) FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite_%'",
  )
  const columnsOf = db.prepare<[string], CatalogTable['columns'][number]>('SELECT name, type FROM pragma_table_info(?)')
  return names
    .pluck()
    .all()
    .map((name) => {
      const columns = columnsOf.all(name)
      const ownerNames = ['project_id', 'local_project_id', ...(name === 'projects' ? ['id'] : [])]
      const ownerColumns = ownerNames.filter((owner) => columns.some((column) => column.name === owner))
      return { name, columns, ownerColumns, foreignKeys: readForeignKeys(db, name) }
    })
}
