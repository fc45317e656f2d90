import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { inTransaction, openDatabase, type SqliteDatabase } from '@main/support/sqlite'
import { addMissingColumns, columnNames } from '@main/workspace/schema/columns'
import { nowIso } from '@shared/values'

// The order of the columns counts: the tool that publishes a collector's database relies on it.
const TABLES = `
CREATE TABLE IF NOT EXISTS config (key TEXT PRIMARY KEY, value TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS runs (
  id INTEGER PRIMARY KEY AUTOINCREMENT, day TEXT NOT NULL, month TEXT NOT NULL, status TEXT NOT NULL,
  started TEXT NOT NULL, finished TEXT NOT NULL DEFAULT '', error TEXT NOT NULL DEFAULT '',
  total INTEGER NOT NULL DEFAULT 0, baseline INTEGER NOT NULL DEFAULT 0, trigger TEXT NOT NULL,
  from_month TEXT NOT NULL DEFAULT ''
);
CREATE TABLE IF NOT EXISTS versions (hash TEXT PRIMARY KEY, payload TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS entries (
  id TEXT PRIMARY KEY, hash TEXT NOT NULL, first_day TEXT NOT NULL, baseline INTEGER NOT NULL
);
CREATE TABLE IF NOT EXISTS reports (
  day TEXT NOT NULL, month TEXT NOT NULL, from_month TEXT NOT NULL, baseline INTEGER NOT NULL,
  PRIMARY KEY (day, month, from_month)
);
CREATE TABLE IF NOT EXISTS snapshots (
  day TEXT NOT NULL, month TEXT NOT NULL, from_month TEXT NOT NULL, id TEXT NOT NULL, hash TEXT NOT NULL,
  event TEXT NOT NULL, PRIMARY KEY (day, month, from_month, id)
) WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS snapshots_report ON snapshots (month, from_month, day);
CREATE TABLE IF NOT EXISTS coverage (
  day TEXT NOT NULL, month TEXT NOT NULL, from_month TEXT NOT NULL, mode TEXT NOT NULL, scan_month TEXT NOT NULL,
  scanned INTEGER NOT NULL, carried INTEGER NOT NULL, base_day TEXT NOT NULL, PRIMARY KEY (day, month, from_month)
);
CREATE TABLE IF NOT EXISTS scan_records (
  run INTEGER NOT NULL, id TEXT NOT NULL, payload TEXT NOT NULL, segment TEXT NOT NULL DEFAULT '',
  PRIMARY KEY (run, id)
);
CREATE TABLE IF NOT EXISTS cloud_heads (scope TEXT PRIMARY KEY, release TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS cloud_items (
  scope TEXT NOT NULL, id TEXT NOT NULL, hash TEXT NOT NULL, first_day TEXT NOT NULL, changed_day TEXT NOT NULL,
  baseline INTEGER NOT NULL, PRIMARY KEY (scope, id)
) WITHOUT ROWID;
`

/** In the first layout a report covered one month. */
function addRanges(db: SqliteDatabase): void {
  const runColumns = columnNames(db, 'runs')
  if (!runColumns.length || runColumns.includes('from_month')) return
  inTransaction(db, () => {
    db.exec(`
      ALTER TABLE runs ADD COLUMN from_month TEXT NOT NULL DEFAULT '';
      UPDATE runs SET from_month = month;
      ALTER TABLE reports RENAME TO month_reports;
      ALTER TABLE snapshots RENAME TO month_snapshots;
      DROP INDEX IF EXISTS snapshots_report;
      ${TABLES}
      INSERT INTO reports SELECT day, month, month, baseline FROM month_reports;
      INSERT INTO snapshots SELECT day, month, month, id, hash, event FROM month_snapshots;
      DROP TABLE month_reports;
      DROP TABLE month_snapshots;
    `)
  })
}

/** What a worker that was killed left behind: its runs count as failed, and what they had read is dropped. */
function endInterruptedRuns(db: SqliteDatabase): void {
  inTransaction(db, () => {
    db.prepare("UPDATE runs SET status = 'error', error = ?, finished = ? WHERE status = 'running'").run(
      '上次同步被中断，历史快照未被覆盖',
      nowIso(),
    )
    db.exec('DELETE FROM scan_records')
  })
}

export function openIpDatabase(path: string): SqliteDatabase {
  mkdirSync(dirname(path), { recursive: true })
  const db = openDatabase(path)
  try {
    db.pragma('journal_mode = WAL')
    // A report is written in one transaction of some hundred thousand rows, in the random order of their hashes.
    db.pragma('cache_size = -65536')
    addRanges(db)
    db.exec(TABLES)
    addMissingColumns(db, 'scan_records', { segment: "TEXT NOT NULL DEFAULT ''" })
    db.exec('CREATE INDEX IF NOT EXISTS scan_segment ON scan_records (run, segment)')
    endInterruptedRuns(db)
    return db
  } catch (error) {
    db.close()
    throw error
  }
}
