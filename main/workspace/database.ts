import { existsSync, mkdirSync } from 'node:fs'
import {
  openDatabase,
  runWithSqliteBusyRetry,
  type SqliteDatabase,
  type SqliteErrorKind,
  sqliteErrorKind,
} from '@main/support/sqlite'
import { errorCode, errorMessage } from '@shared/values'
import { getWorkspaceDbPath } from './paths'
import { SCHEMA_STEPS, SCHEMA_VERSION } from './schema/steps'

/** Long enough to sit out a batch of the worker; longer waits go through the retry, which does not block the host. */
const BUSY_TIMEOUT_MS = 500

export class WorkspaceDamagedError extends Error {
  readonly code = 'WORKSPACE_DB_DAMAGED'

  constructor(cause: unknown) {
    super(`本地数据库 workspace.db 已损坏，已停止写入以保护数据，请从备份恢复：${errorMessage(cause)}`, { cause })
  }
}

/** For the failures that the author can do something about. The driver's own text is English. */
const ADVICE: Partial<Record<SqliteErrorKind, string>> = {
  full: '磁盘可用空间不足，请先释放一些空间后重试',
  busy: '本地数据库正被占用，请稍后重试',
  'read-only': '本地数据库无法写入，请检查目录权限后重试',
}

function withAdvice(error: unknown): unknown {
  const advice = ADVICE[sqliteErrorKind(error)]
  if (!advice) return error
  return Object.assign(new Error(`${advice}（${errorMessage(error)}）`, { cause: error }), { code: errorCode(error) })
}

export interface WorkspaceDatabase {
  /** The one connection of the host, opened and upgraded on first use. After a failure the next call tries again. */
  ensure(): Promise<SqliteDatabase>
  current(): SqliteDatabase | undefined
  /** Runs `work`, again while the database is busy. When it meets damage, the file is let go until it is sound. */
  use<T>(work: (db: SqliteDatabase) => T | Promise<T>): Promise<T>
  /** Passes on the error of another connection to the file, as `use` would. */
  fail(error: unknown): Promise<never>
  close(): void
}

interface DatabaseOptions {
  dataDirectory: string
  /** Runs before the connection serves anything else. */
  onOpened(db: SqliteDatabase): Promise<void>
  /** Lets go of every other connection to the file. */
  onDamaged(): Promise<void>
}

function assertSound(db: SqliteDatabase): void {
  const finding = String(db.pragma('quick_check(1)', { simple: true }))
  if (finding !== 'ok') throw Object.assign(new Error(finding), { code: 'SQLITE_CORRUPT' })
}

const isCurrent = (db: SqliteDatabase) => db.pragma('user_version', { simple: true }) === SCHEMA_VERSION

/** Whether the database was last opened by a version with another schema. Changes nothing. */
export function awaitsSchemaUpgrade(dataDirectory: string): boolean {
  const file = getWorkspaceDbPath(dataDirectory)
  if (!existsSync(file)) return false
  const db = openDatabase(file, { readonly: true })
  try {
    return !isCurrent(db)
  } finally {
    db.close()
  }
}

export function createWorkspaceDatabase({ dataDirectory, onOpened, onDamaged }: DatabaseOptions): WorkspaceDatabase {
  let connection: SqliteDatabase | undefined
  let opening: Promise<SqliteDatabase> | undefined
  let wasDamaged = false

  async function open(): Promise<SqliteDatabase> {
    mkdirSync(dataDirectory, { recursive: true })
    const db = openDatabase(getWorkspaceDbPath(dataDirectory), { busyTimeoutMs: BUSY_TIMEOUT_MS })
    try {
      await runWithSqliteBusyRetry(() => {
        // Damage deep in a file shows only when it is read, and a write could spread it.
        if (wasDamaged) assertSound(db)
        db.pragma('journal_mode = WAL')
        for (const step of SCHEMA_STEPS) step(db, { dataDirectory })
        if (!isCurrent(db)) db.pragma(`user_version = ${SCHEMA_VERSION}`)
      })
      await onOpened(db)
    } catch (error) {
      db.close()
      throw error
    }
    wasDamaged = false
    connection = db
    return db
  }

  function close(): void {
    connection?.close()
    connection = undefined
  }

  async function fail(error: unknown): Promise<never> {
    if (sqliteErrorKind(error) !== 'damaged') throw withAdvice(error)
    wasDamaged = true
    close()
    await onDamaged()
    throw new WorkspaceDamagedError(error)
  }

  async function ensure(): Promise<SqliteDatabase> {
    return (
      connection ??
      (opening ??= open()
        .catch(fail)
        .finally(() => (opening = undefined)))
    )
  }

  return {
    ensure,
    current: () => connection,
    async use(work) {
      const db = await ensure()
      return runWithSqliteBusyRetry(() => work(db)).catch(fail)
    },
    fail,
    close,
  }
}
