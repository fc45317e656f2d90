import { copyFile } from 'node:fs/promises'
import { unlessMissing } from '@main/support/missing'
import {
  inTransaction,
  openDatabase,
  quoteIdentifier,
  type SqliteDatabase,
  sqliteErrorKind,
} from '@main/support/sqlite'

const MERGED_TABLES = ['workflows', 'folders', 'workflow_recovery_points', 'workflow_quarantine']

/** What SQLite needs besides the file itself to see every committed row. */
const CONTENT_COMPANIONS = ['-wal', '-journal']

/** Opening a database can change it, so the old libraries are read from copies. */
export async function copyDatabase(from: string, to: string): Promise<void> {
  await copyFile(from, to)
  for (const ending of CONTENT_COMPANIONS) await unlessMissing(copyFile(from + ending, to + ending))
}

export function isIntactDatabase(file: string): boolean {
  const db = openDatabase(file, { fileMustExist: true })
  try {
    return db.pragma('quick_check(1)', { simple: true }) === 'ok'
  } catch (error) {
    if (sqliteErrorKind(error) === 'damaged') return false
    throw error
  } finally {
    db.close()
  }
}

export async function backUpDatabase(from: string, to: string): Promise<void> {
  const db = openDatabase(from, { fileMustExist: true })
  try {
    await db.backup(to)
  } finally {
    db.close()
  }
}

function columnsOf(db: SqliteDatabase, table: string, schema: string): string[] {
  return db.prepare<[string, string], string>('SELECT name FROM pragma_table_info(?, ?)').pluck().all(table, schema)
}

/** In a table of boards. One that has made something is not blank, even without cards. */
export const BLANK_BOARD = `outputs IN ('', '{}')
  AND iif(json_valid(content), coalesce(json_array_length(content, '$.cards'), 0) = 0, content = '')`

/** Adds the rows of `source` that `target` lacks, and with `overBlankBoards` the boards of which it has only a blank. */
export function mergeDatabase(target: string, source: string, { overBlankBoards = false } = {}): void {
  const db = openDatabase(target, { fileMustExist: true })
  try {
    // The tables may refer to each other, and they are filled one after the other.
    db.pragma('foreign_keys = OFF')
    db.prepare('ATTACH DATABASE ? AS legacy_source').run(source)
    inTransaction(db, () => {
      const hasBoards = ['main', 'legacy_source'].every((schema) => {
        const columns = columnsOf(db, 'workflows', schema)
        return columns.includes('content') && columns.includes('outputs')
      })
      if (overBlankBoards && hasBoards) {
        db.exec(`DELETE FROM main.workflows WHERE ${BLANK_BOARD}
          AND id IN (SELECT id FROM legacy_source.workflows WHERE NOT (${BLANK_BOARD}))`)
      }
      for (const table of MERGED_TABLES) {
        const offered = columnsOf(db, table, 'legacy_source')
        const shared = columnsOf(db, table, 'main').filter((column) => offered.includes(column))
        if (!shared.length) continue
        const [name, columns] = [quoteIdentifier(table), shared.map(quoteIdentifier).join(', ')]
        db.exec(`INSERT OR IGNORE INTO main.${name} (${columns}) SELECT ${columns} FROM legacy_source.${name}`)
      }
    })
  } finally {
    db.close()
  }
}
