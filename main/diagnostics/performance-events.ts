import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import {
  MAX_PERFORMANCE_EVENTS_PER_CALL,
  normalizePerformanceEvent,
  type PerformanceEvent,
} from '@shared/diagnostics/performance'

export const PERFORMANCE_RETENTION_MS = 30 * 24 * 60 * 60 * 1000
export const PERFORMANCE_EVENT_LIMIT = 5000

const WRITES_BETWEEN_PRUNES = 100
const NEWEST_FIRST = 'ORDER BY recorded_at DESC, id DESC'

function ensurePerformanceSchema(db: SqliteDatabase): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS performance_events (
      id INTEGER PRIMARY KEY AUTOINCREMENT, source TEXT NOT NULL, name TEXT NOT NULL, duration_ms REAL NOT NULL,
      payload_size_bucket TEXT NOT NULL DEFAULT 'unknown', entity_count_bucket TEXT NOT NULL DEFAULT 'unknown',
      status TEXT NOT NULL DEFAULT 'ok', recorded_at TEXT NOT NULL
    ) STRICT;
    CREATE INDEX IF NOT EXISTS performance_events_recorded_idx ON performance_events (recorded_at DESC, id DESC)`)
}

function prunePerformanceEvents(db: SqliteDatabase): void {
  db.prepare(
    `DELETE FROM performance_events
      WHERE recorded_at < ? OR id IN (SELECT id FROM performance_events ${NEWEST_FIRST} LIMIT -1 OFFSET ?)`,
  ).run(new Date(Date.now() - PERFORMANCE_RETENTION_MS).toISOString(), PERFORMANCE_EVENT_LIMIT)
}

/** The function that it answers stores one event or a list, drops malformed ones, and tells how many it stored. */
export function createPerformanceRecorder() {
  let writesSincePrune = 0

  return function recordPerformanceEvents(db: SqliteDatabase, received: unknown): number {
    const events = (Array.isArray(received) ? received : [received])
      .slice(0, MAX_PERFORMANCE_EVENTS_PER_CALL)
      .flatMap((value) => normalizePerformanceEvent(value) ?? [])
    if (events.length === 0) return 0
    ensurePerformanceSchema(db)
    const insert = db.prepare(`INSERT INTO performance_events
      (source, name, duration_ms, payload_size_bucket, entity_count_bucket, status, recorded_at)
      VALUES (@source, @name, @durationMs, @payloadSizeBucket, @entityCountBucket, @status, @recordedAt)`)
    inTransaction(db, () => {
      for (const event of events) insert.run(event)
    })
    writesSincePrune += events.length
    if (writesSincePrune >= WRITES_BETWEEN_PRUNES) {
      writesSincePrune = 0
      prunePerformanceEvents(db)
    }
    return events.length
  }
}

export function readPerformanceEvents(db: SqliteDatabase): (PerformanceEvent & { id: number })[] {
  ensurePerformanceSchema(db)
  prunePerformanceEvents(db)
  return db
    .prepare<[], PerformanceEvent & { id: number }>(
      `SELECT id, source, name, duration_ms AS durationMs, payload_size_bucket AS payloadSizeBucket,
        entity_count_bucket AS entityCountBucket, status, recorded_at AS recordedAt
        FROM performance_events ${NEWEST_FIRST}`,
    )
    .all()
}
