import { type BigIntStats, mkdirSync } from 'node:fs'
import { assertInPlace, statusOf } from '@main/support/kept-database'
import {
  openDatabase,
  openWithoutDiskSpace,
  openWriteProtected,
  runWithSqliteBusyRetry,
  type SqliteDatabase,
  type SqliteErrorKind,
  sqliteErrorKind,
} from '@main/support/sqlite'
import { errorCode, errorMessage } from '@shared/values'
import { isSameFile } from '@shared/workspace/keep-open'
import { getWorkspaceDbPath } from './paths'
import { SCHEMA_STEPS, SCHEMA_VERSION } from './schema/steps'

/** Long enough to sit out a batch of the worker; longer waits go through the retry, which does not block the host. */
const BUSY_TIMEOUT_MS = 500

class WorkspaceDamagedError extends Error {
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
  unreachable: '数据所在的磁盘读写出错，请检查它是否连接好',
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
  /** Like `use`, but a file that is damaged, write-protected or on a full disk is still read as far as that goes, through a connection that cannot write. */
  read<T>(work: (db: SqliteDatabase) => T): Promise<T>
  /** Reads every page. Damage is then treated as if `use` had met it. */
  isSound(): Promise<boolean>
  /** Passes on the error of another connection to the file, as `use` would. */
  fail(error: unknown): Promise<never>
  /** An open file takes writes after it was moved or deleted, and nobody would find them. */
  assertInPlace(): void
  close(): void
}

interface DatabaseOptions {
  dataDirectory: string
  /** Runs before the connection serves anything else. */
  onOpened(db: SqliteDatabase): Promise<void>
  /** Lets go of every other connection to the file. */
  onDamaged(): Promise<void>
  /** A file that was damaged has been replaced by a sound one. */
  onRecovered(): void
  /** Lets go of every other connection, which may be to a file that is no longer there. */
  beforeReopening?(): Promise<void>
  /** Somebody has put another file in the place of the one that was open. */
  onReplaced?(): void
  /** Before a file of another version is changed. Its failure leaves the file as it is. */
  beforeUpgrade?(): Promise<unknown>
}

function assertSound(db: SqliteDatabase): void {
  const finding = String(db.pragma('quick_check(1)', { simple: true }))
  if (finding !== 'ok') throw Object.assign(new Error(finding), { code: 'SQLITE_CORRUPT' })
}

function refuseUpgrade(cause: unknown): never {
  throw new Error(`升级前的备份没有完成，数据库未作改动：${errorMessage(cause)}`, { cause })
}

const isCurrent = (db: SqliteDatabase) => db.pragma('user_version', { simple: true }) === SCHEMA_VERSION

const isEmpty = (db: SqliteDatabase) => !db.prepare('SELECT 1 FROM sqlite_schema LIMIT 1').get()

export function createWorkspaceDatabase(options: DatabaseOptions): WorkspaceDatabase {
  const { dataDirectory, onOpened, onDamaged } = options
  const file = getWorkspaceDbPath(dataDirectory)
  let connection: SqliteDatabase | undefined
  /** The file that was opened last. */
  let opened: BigIntStats | undefined
  let opening: Promise<SqliteDatabase> | undefined
  let wasDamaged = false

  function isElsewhere(): boolean {
    const found = statusOf(file)
    return found !== undefined && !isSameFile(found, opened)
  }

  async function open(): Promise<SqliteDatabase> {
    if (opened) {
      // An empty library in the place of a disk that is away would take what is written once it is back.
      assertInPlace(file)
      await options.beforeReopening?.()
    }
    mkdirSync(dataDirectory, { recursive: true })
    const db = openDatabase(file, { busyTimeoutMs: BUSY_TIMEOUT_MS })
    try {
      const awaitsUpgrade = await runWithSqliteBusyRetry(() => {
        // Damage deep in a file shows only when it is read, and a write could spread it.
        if (wasDamaged) assertSound(db)
        return !isCurrent(db) && !isEmpty(db)
      })
      if (awaitsUpgrade) await options.beforeUpgrade?.().catch(refuseUpgrade)
      await runWithSqliteBusyRetry(() => {
        db.pragma('journal_mode = WAL')
        for (const step of SCHEMA_STEPS) step(db, { dataDirectory })
        if (!isCurrent(db)) db.pragma(`user_version = ${SCHEMA_VERSION}`)
      })
      await onOpened(db)
    } catch (error) {
      db.close()
      throw error
    }
    if (wasDamaged) options.onRecovered()
    wasDamaged = false
    const earlier = opened
    opened = statusOf(file) ?? earlier
    connection = db
    if (earlier && earlier.ino !== opened?.ino) options.onReplaced?.()
    return db
  }

  function close(): void {
    connection?.close()
    connection = undefined
  }

  async function fail(error: unknown): Promise<never> {
    const kind = sqliteErrorKind(error)
    if (kind === 'unreachable') close()
    if (kind !== 'damaged') throw withAdvice(error)
    wasDamaged = true
    close()
    await onDamaged()
    throw new WorkspaceDamagedError(error)
  }

  async function ensure(): Promise<SqliteDatabase> {
    if (connection && isElsewhere()) close()
    return (
      connection ??
      (opening ??= open()
        .catch(fail)
        .finally(() => (opening = undefined)))
    )
  }

  async function use<T>(work: (db: SqliteDatabase) => T | Promise<T>): Promise<T> {
    const db = await ensure()
    return runWithSqliteBusyRetry(() => work(db)).catch(fail)
  }

  function openForReading(kind: SqliteErrorKind): SqliteDatabase {
    return kind === 'full' ? openWithoutDiskSpace(file) : openWriteProtected(file)
  }

  function readWithoutWriting<T>(work: (db: SqliteDatabase) => T, failure: unknown): T {
    const isDamaged = failure instanceof WorkspaceDamagedError
    const kind = sqliteErrorKind(failure)
    if (!isDamaged && (connection || (kind !== 'full' && kind !== 'read-only'))) throw failure
    let db: SqliteDatabase | undefined
    try {
      db = isDamaged ? openDatabase(file, { readonly: true }) : openForReading(kind)
      // A file that still waits for its tables or its upgrade needs room first.
      if (!isDamaged && !isCurrent(db)) throw failure
      return work(db)
    } catch (error) {
      // The work had to write after all.
      if (sqliteErrorKind(error) === 'read-only') throw failure
      throw sqliteErrorKind(error) === 'damaged' ? new WorkspaceDamagedError(error) : error
    } finally {
      db?.close()
    }
  }

  return {
    ensure,
    current: () => connection,
    use,
    read: (work) => use(work).catch((error) => readWithoutWriting(work, error)),
    isSound: () =>
      use(assertSound).then(
        () => true,
        (error) => !(error instanceof WorkspaceDamagedError),
      ),
    fail,
    assertInPlace: () => assertInPlace(file),
    close,
  }
}
