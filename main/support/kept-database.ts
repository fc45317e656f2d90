import { type BigIntStats, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { type OpenOptions, openDatabase, type SqliteDatabase, sqliteErrorKind } from './sqlite'

/** Nothing while the file is missing or its disk is out of reach. */
export function statusOf(file: string): BigIntStats | undefined {
  try {
    return statSync(file, { bigint: true })
  } catch {
    return undefined
  }
}

/** A disk that was pulled out and plugged in again has another number, and what was open on it stays dead. */
export const isSameFile = (one?: BigIntStats, other?: BigIntStats) => one?.dev === other?.dev && one?.ino === other?.ino

/** An open file takes writes after it was moved or deleted, and nobody would find them. `whenDiskAllows` waits for it. */
export function assertInPlace(file: string): void {
  if (statusOf(file)) return
  const advice = `数据目录所在的磁盘已断开，或目录已被移动或删除，修改没有保存。请先不要关闭窗口，把它放回原处：${dirname(file)}`
  throw Object.assign(new Error(advice), { code: 'EIO' })
}

/**
 * Holds what `open` makes over a database, and has it made anew after the disk was away. Until then every use fails: an
 * empty database in the place of the missing one would take what is written.
 */
export function keepOpen<Held extends { close(): unknown }>(file: string, open: () => Held) {
  let held: Held | undefined
  let opened: BigIntStats | undefined

  function close(): void {
    held?.close()
    held = undefined
  }

  function reach(): Held {
    if (opened) assertInPlace(file)
    if (!isSameFile(statusOf(file), opened)) close()
    if (!held) {
      held = open()
      opened = statusOf(file)
    }
    return held
  }

  return {
    use<Result>(work: (held: Held) => Result): Result {
      const current = reach()
      try {
        return work(current)
      } catch (error) {
        // On a dead disk the same connection would next call its file damaged.
        if (sqliteErrorKind(error) === 'unreachable') close()
        throw error
      }
    },
    close,
  }
}

/**
 * One piece of work on a database that another connection holds open. None may be kept beside that one: closed after the
 * disk was away, it would delete the log that the other has begun.
 */
export function withDatabase<Result>(
  file: string,
  work: (db: SqliteDatabase) => Result,
  options?: OpenOptions,
): Result {
  assertInPlace(file)
  const db = openDatabase(file, { ...options, fileMustExist: true })
  try {
    return work(db)
  } finally {
    db.close()
  }
}
