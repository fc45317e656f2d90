import { type BigIntStats, statSync } from 'node:fs'
import { dirname } from 'node:path'
import * as shared from '@shared/workspace/keep-open'
import { type OpenOptions, openDatabase, type SqliteDatabase } from './sqlite'

/** Nothing while the file is missing or its disk is out of reach. */
export function statusOf(file: string): BigIntStats | undefined {
  try {
    return statSync(file, { bigint: true })
  } catch {
    return undefined
  }
}

/** An open file takes writes after it was moved or deleted, and nobody would find them. */
export function assertInPlace(file: string): void {
  if (!statusOf(file)) throw shared.missingDataError(dirname(file))
}

export const keepOpen = <Held extends { close(): unknown }>(file: string, open: (isAgain: boolean) => Held) =>
  shared.keepOpen({ folder: dirname(file), readStatus: () => statusOf(file), open })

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
