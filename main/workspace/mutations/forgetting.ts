// Every pause in typing leaves a row in the log of mutations, which only tells a repeated one from a new one.

import { logError } from '@main/support/log-error'
import { type SqliteDatabase, sqliteErrorKind } from '@main/support/sqlite'
import type { WorkspaceDatabase } from '../database'
import { statement } from '../rows/statements'

const DAY_MS = 86_400_000
/** A page that sends a chapter again after so long has it kept as a version what it replaces. */
const REMEMBERED_MS = 30 * DAY_MS
const ROWS_AT_ONCE = 1000
/** The start is over by then, and between the portions others write. */
const REST_MS = 60_000
const PAUSE_MS = 250

/**
 * Forgets the old mutations of chapters among the next rows of the log, and answers where to go on, if anywhere. Those of
 * cards stay: a job makes their ids from their content, and would bring back what was deleted since.
 */
export function forgetOldMutations(db: SqliteDatabase, after: number): number | undefined {
  const before = new Date(Date.now() - REMEMBERED_MS).toISOString()
  const rows = statement(
    db,
    'SELECT durable_sequence AS place, durable_at AS time FROM workspace_mutation_log WHERE durable_sequence > ? ORDER BY 1 LIMIT ?',
  ).all(after, ROWS_AT_ONCE)
  const old = rows.filter(({ time }) => String(time) < before)
  const last = Number(old.at(-1)?.place ?? after)
  statement(
    db,
    `DELETE FROM workspace_mutation_log
    WHERE durable_sequence > ? AND durable_sequence <= ? AND durable_at < ? AND entity_type LIKE 'chapter%'`,
  ).run(after, last, before)
  return old.length === ROWS_AT_ONCE ? last : undefined
}

/** Answers the function that has old mutations forgotten in the background, once a day. */
export function createForgetting(database: Pick<WorkspaceDatabase, 'current' | 'use'>): () => void {
  let lastTime = Number.NEGATIVE_INFINITY

  function goOn(after: number, pause: number): void {
    const forget = async () => {
      if (!database.current()) return
      const next = await database.use((db) => forgetOldMutations(db, after))
      if (next !== undefined) goOn(next, PAUSE_MS)
    }
    const report = (error: unknown) => {
      if (sqliteErrorKind(error) !== 'busy') logError('[workspace] old mutations are not forgotten:', error)
    }
    setTimeout(() => forget().catch(report), pause).unref()
  }

  return () => {
    if (Date.now() - lastTime < DAY_MS) return
    lastTime = Date.now()
    goOn(0, REST_MS)
  }
}
