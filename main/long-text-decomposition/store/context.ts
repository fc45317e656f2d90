import { json } from '@shared/long-text-decomposition/encoding'
import type { LongTextConfiguration } from '@shared/long-text-decomposition/records'
import type { LongTextEventKind } from '@shared/long-text-decomposition/vocabulary'
import { nowIso } from '@shared/values'
import type { Statement } from 'better-sqlite3'
import { inTransaction, type SqliteDatabase } from '../../support/sqlite'
import { MAX_CONFIGURATION_BYTES } from './checks'
import type { JobRow } from './schema'

type Value = string | number | null

const MAX_EVENT_BYTES = 8192
const KEPT_CONFIGURATIONS = 16

/** The connection, and the steps that every operation builds on. */
export type Store = ReturnType<typeof createStoreContext>

export function createStoreContext(db: SqliteDatabase) {
  const statements = new Map<string, Statement<Value[]>>()
  // Nearly every operation answers a summary, which holds the configuration.
  const configurations = new Map<string, LongTextConfiguration>()

  function prepared<Row>(sql: string) {
    const statement = statements.get(sql) ?? db.prepare<Value[]>(sql)
    statements.set(sql, statement)
    return statement as Statement<Value[], Row>
  }
  const one = <Row>(sql: string, ...values: Value[]) => prepared<Row>(sql).get(...values)
  const all = <Row>(sql: string, ...values: Value[]) => prepared<Row>(sql).all(...values)
  const run = (sql: string, ...values: Value[]) => void prepared(sql).run(...values)

  /** For a row that the caller has just written, or that a foreign key vouches for. */
  function only<Row>(sql: string, ...values: Value[]): Row {
    const row = one<Row>(sql, ...values)
    if (!row) throw new Error('长文任务数据不完整')
    return row
  }

  return {
    one,
    only,
    all,
    run,
    has: (sql: string, ...values: Value[]) => one(sql, ...values) !== undefined,

    /** Adds a row, given in the order of the table's columns. */
    insert(table: `ltd_${string}`, ...values: Value[]): void {
      run(`INSERT INTO ${table} VALUES (${values.map(() => '?').join(', ')})`, ...values)
    },

    transaction<T>(work: () => T): T {
      try {
        return inTransaction(db, work)
      } catch (error) {
        configurations.clear()
        throw error
      }
    },

    /** Leaves no trace of deleted rows in the write-ahead log. */
    forgetDeleted(): void {
      configurations.clear()
      db.pragma('wal_checkpoint(TRUNCATE)')
    },

    configuration({ id }: JobRow): LongTextConfiguration {
      const kept = configurations.get(id)
      if (kept) return kept
      const row = only<{ config_json: string }>('SELECT config_json FROM ltd_jobs WHERE id = ?', id)
      const configuration: LongTextConfiguration = JSON.parse(row.config_json)
      if (configurations.size >= KEPT_CONFIGURATIONS) configurations.clear()
      configurations.set(id, configuration)
      return configuration
    },

    writeConfiguration({ id }: JobRow, configuration: LongTextConfiguration): void {
      const text = json(configuration, MAX_CONFIGURATION_BYTES, '任务配置')
      run('UPDATE ltd_jobs SET config_json = ? WHERE id = ?', text, id)
      configurations.delete(id)
    },

    /** Every change of a job is followed by one, so that a page can tell the newer of two summaries. */
    event(job: JobRow, kind: LongTextEventKind, data: object = {}, unitId?: string, attemptId?: string | null): void {
      const text = json(data, MAX_EVENT_BYTES)
      const at = nowIso()
      const { sequence } = only<{ sequence: number }>(
        'UPDATE ltd_jobs SET sequence = sequence + 1, revision = revision + 1, updated_at = ? WHERE id = ? RETURNING sequence',
        at,
        job.id,
      )
      this.insert('ltd_events', job.id, sequence, kind, at, unitId ?? null, attemptId ?? null, text)
    },
  }
}
