import { mkdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { asRecord, asText } from '@shared/values'
import { keepOpen } from '@shared/workspace/keep-open'
import Database from 'better-sqlite3'

export type LibraryDatabase = Database.Database

const COMPANIONS = ['-wal', '-shm']

// The host merges older libraries into this one, by the names of the tables and of the columns that both have.
const TABLES = {
  folders: ['name', 'created_at'],
  workflows: ['folder_id', 'name', 'content', 'outputs', 'created_at', 'updated_at'],
  workflow_recovery_points: ['workflow_id', 'content', 'created_at'],
  workflow_quarantine: ['workflow_id', 'content', 'outputs', 'reason', 'created_at'],
}

/** Also gives a table of another version the columns that it lacks. */
function ensureTables(db: LibraryDatabase): void {
  for (const [table, columns] of Object.entries(TABLES)) {
    db.exec(`CREATE TABLE IF NOT EXISTS ${table} (id TEXT PRIMARY KEY)`)
    const present = db.prepare<string, string>('SELECT name FROM pragma_table_info(?)').pluck().all(table)
    for (const column of columns.filter((name) => !present.includes(name))) {
      db.exec(`ALTER TABLE ${table} ADD COLUMN ${column} TEXT NOT NULL DEFAULT ''`)
    }
  }
}

function openTables(file: string): LibraryDatabase {
  const db = new Database(file)
  try {
    db.pragma('journal_mode = WAL')
    // A request is paid for once its id is on the disk, so a commit must mean just that.
    db.pragma('synchronous = FULL')
    db.transaction(ensureTables).immediate(db)
    return db
  } catch (error) {
    db.close()
    throw error
  }
}

/** A file that is no database any more is put aside, so that the canvas opens; `onDamage` is told its new name. */
function openLibraryDatabase(file: string, onDamage: (keptAs: string) => void): LibraryDatabase {
  mkdirSync(dirname(file), { recursive: true })
  try {
    return openTables(file)
  } catch (error) {
    if (!/^SQLITE_(CORRUPT|NOTADB)/.test(asText(asRecord(error).code))) throw error
    const keptAs = `${file}.damaged-${Date.now()}`
    renameSync(file, keptAs)
    // The log of the damaged file belongs to no other.
    for (const ending of COMPANIONS) rmSync(file + ending, { force: true })
    onDamage(keptAs)
    return openTables(file)
  }
}

export function keepLibraryOpen(file: string, onDamage: (keptAs: string) => void) {
  const library = keepOpen({
    folder: dirname(file),
    readStatus: () => statSync(file, { bigint: true, throwIfNoEntry: false }),
    // A file that is still being copied back is not damaged.
    open: (isAgain) => (isAgain ? openTables(file) : openLibraryDatabase(file, onDamage)),
  })
  // A canvas that cannot be opened says so at once.
  library.use(() => {})
  return library
}
