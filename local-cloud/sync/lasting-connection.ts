import type { SqliteDatabase } from '@main/support/sqlite'
import type { Statement } from 'better-sqlite3'

type Use = <Result>(work: (db: SqliteDatabase) => Result) => Result

/** Prepared once on each connection. `prepare` also sets how it answers. */
function lastingStatement(use: Use, prepare: (db: SqliteDatabase) => Statement) {
  const prepared = new WeakMap<SqliteDatabase, Statement>()
  const call =
    (name: 'run' | 'get' | 'all' | 'iterate') =>
    (...values: unknown[]) =>
      use((db) => {
        const statement = prepared.get(db) ?? prepare(db)
        prepared.set(db, statement)
        return statement[name](...values)
      })
  return {
    run: call('run'),
    get: call('get'),
    all: call('all'),
    iterate: call('iterate'),
    pluck: () => lastingStatement(use, (db) => prepare(db).pluck()),
  }
}

/** For those who hold a database, and statements of it, longer than a connection lasts: `reach` hands out that of the day. */
export function lastingConnection({ use: reach, close }: { use: Use; close(): void }): SqliteDatabase {
  let current: SqliteDatabase | undefined

  /** What runs inside a transaction stays on its connection. */
  const use: Use = (work) => {
    if (current) return work(current)
    return reach((db) => {
      current = db
      try {
        return work(db)
      } finally {
        current = undefined
      }
    })
  }

  // All that this cloud and what it shares with the host ask of a connection.
  const members = {
    prepare: (sql: string) => lastingStatement(use, (db) => db.prepare(sql)),
    exec: (sql: string) => use((db) => db.exec(sql)),
    transaction: (work: () => unknown) => ({
      immediate: () => use((db) => db.transaction(work).immediate()),
      deferred: () => use((db) => db.transaction(work).deferred()),
    }),
    close,
  }
  return members as unknown as SqliteDatabase
}
