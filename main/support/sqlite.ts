import { retry } from '@shared/async/retry'
import { delay } from '@shared/async/waits'
import { errorCode, errorMessage } from '@shared/values'
import Database from 'better-sqlite3'

export type SqliteDatabase = Database.Database

/** The endings of the files that SQLite keeps beside a database. */
export const SQLITE_COMPANIONS = ['-wal', '-shm', '-journal']

export interface OpenOptions {
  readonly?: boolean
  fileMustExist?: boolean
  /** 0 for connections whose work runs under `runWithSqliteBusyRetry`. */
  busyTimeoutMs?: number
}

/** Opens a connection with foreign keys on. The journal mode is the owner's business. */
export function openDatabase(file: string, options: OpenOptions = {}): SqliteDatabase {
  const { readonly = false, fileMustExist = readonly, busyTimeoutMs = 5000 } = options
  const db = new Database(file, { readonly, fileMustExist, timeout: busyTimeoutMs })
  db.pragma('foreign_keys = ON')
  return db
}

export function readDatabase<T>(file: string, read: (db: SqliteDatabase) => T): T {
  const db = openDatabase(file, { readonly: true })
  try {
    return read(db)
  } finally {
    db.close()
  }
}

/** For reading a file that nobody may change. */
export function openWriteProtected(file: string): SqliteDatabase {
  const db = openDatabase(file, { fileMustExist: true })
  db.pragma('query_only = ON')
  return db
}

/** For reading on a full disk: it keeps the log's index in memory, and for that locks all others out until closed. */
export function openWithoutDiskSpace(file: string): SqliteDatabase {
  const db = openWriteProtected(file)
  db.pragma('locking_mode = EXCLUSIVE')
  return db
}

export const canWrite = (db: SqliteDatabase) => !db.readonly && !db.pragma('query_only', { simple: true })

/** All or nothing: an immediate transaction, or a savepoint when one is already open. `work` must not be async. */
export function inTransaction<T>(db: SqliteDatabase, work: () => T): T {
  return db.transaction(work).immediate()
}

/** Several reads that see one state of the database, without taking the write lock. */
export function inReadTransaction<T>(db: SqliteDatabase, work: () => T): T {
  return db.transaction(work).deferred()
}

/** A table or column name for SQL text, where a parameter cannot stand. */
export function quoteIdentifier(name: string): string {
  return `"${name.replaceAll('"', '""')}"`
}

export type SqliteErrorKind = 'busy' | 'damaged' | 'full' | 'unreachable' | 'read-only' | 'constraint' | 'other'

const ERROR_KINDS: ReadonlyArray<[RegExp, SqliteErrorKind]> = [
  [/^SQLITE_(BUSY|LOCKED)/, 'busy'],
  [/^SQLITE_(CORRUPT|NOTADB)/, 'damaged'],
  // The second: no room for the index of the write-ahead log, without which a file does not even open. The third: none for
  // a file that is written along with the records.
  [/^(SQLITE_FULL|SQLITE_IOERR_SHMSIZE|ENOSPC)/, 'full'],
  [/^SQLITE_(IOERR|CANTOPEN)/, 'unreachable'],
  [/^SQLITE_(READONLY|PERM)/, 'read-only'],
  [/^SQLITE_CONSTRAINT/, 'constraint'],
]

export function sqliteErrorKind(error: unknown): SqliteErrorKind {
  const code = errorCode(error)
  if (code === 'ERR_SQLITE_ERROR' && /busy|locked/i.test(errorMessage(error))) return 'busy'
  return ERROR_KINDS.find(([pattern]) => pattern.test(code))?.[1] ?? 'other'
}

export function isSqliteBusy(error: unknown): boolean {
  return sqliteErrorKind(error) === 'busy'
}

export const SQLITE_BUSY_RETRY_DELAYS_MS: readonly number[] = [10, 25, 50, 100, 200, 300, 315]

/** Runs the whole operation again while another connection holds the lock, without blocking the thread. */
export function runWithSqliteBusyRetry<T>(
  operation: () => T | Promise<T>,
  delaysMs = SQLITE_BUSY_RETRY_DELAYS_MS,
): Promise<T> {
  return retry(operation, { pauses: delaysMs, isPassing: isSqliteBusy })
}

/** One statement or a few that belong together, once more when the database is busy. */
export type WithDb = <T>(work: (db: SqliteDatabase) => T) => Promise<T>

export const withDbOf =
  (open: () => Promise<SqliteDatabase>): WithDb =>
  (work) =>
    runWithSqliteBusyRetry(async () => work(await open()))

/** Moves the write-ahead log into the file and gives its space back. False when other connections kept it in use. */
export async function emptyWriteAheadLog(db: SqliteDatabase, delaysMs = SQLITE_BUSY_RETRY_DELAYS_MS): Promise<boolean> {
  const checkpoint = () => db.pragma('wal_checkpoint(TRUNCATE)', { simple: true }) === 0
  for (const ms of delaysMs) {
    if (checkpoint()) return true
    await delay(ms)
  }
  return checkpoint()
}
