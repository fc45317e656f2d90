import { inTransaction, quoteIdentifier, type SqliteDatabase } from '@main/support/sqlite'
import { PARALLEL_DOCUMENT_COLUMNS } from './01-base-tables'
import { addMissingColumns, columnNames, OBJECT, TEXT } from './columns'

const TABLE = 'chapter_parallel_documents'

/** Old files allow only one document per chapter and skill. */
function hasLegacyKey(db: SqliteDatabase): boolean {
  const uniqueIndexes = db.prepare<[string], string>('SELECT name FROM pragma_index_list(?) WHERE "unique"').pluck()
  const columnsOf = db.prepare<[string], string>('SELECT name FROM pragma_index_info(?) ORDER BY seqno').pluck()
  return uniqueIndexes.all(TABLE).some((index) => columnsOf.all(index).join() === 'project_id,chapter_id,skill_id')
}

function rebuild(db: SqliteDatabase): void {
  db.exec(`CREATE TABLE ${TABLE}__new (${PARALLEL_DOCUMENT_COLUMNS}) STRICT`)
  const old = columnNames(db, TABLE)
  const columns = columnNames(db, `${TABLE}__new`)
    .filter((name) => old.includes(name))
    .map(quoteIdentifier)
    .join(', ')
  db.exec(`INSERT INTO ${TABLE}__new (${columns}) SELECT ${columns} FROM ${TABLE} ORDER BY rowid;
    DROP TABLE ${TABLE};
    ALTER TABLE ${TABLE}__new RENAME TO ${TABLE}`)
}

export function ensureChapterParallelDocumentSchema(db: SqliteDatabase): void {
  if (hasLegacyKey(db)) {
    db.pragma('foreign_keys = OFF')
    try {
      inTransaction(db, () => rebuild(db))
    } finally {
      db.pragma('foreign_keys = ON')
    }
  }
  addMissingColumns(db, TABLE, { storyboard_duration: TEXT, storyboard_context_json: OBJECT })
  db.exec(`CREATE INDEX IF NOT EXISTS idx_chapter_parallel_documents_chapter ON ${TABLE} (project_id, chapter_id)`)
}
