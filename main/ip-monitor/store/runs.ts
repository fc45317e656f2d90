import type { SqliteDatabase } from '@main/support/sqlite'
import { chinaDay } from '@shared/ip-monitor/calendar'
import type { IpRun } from '@shared/ip-monitor/report'
import type { IpRange } from '@shared/ip-monitor/settings'
import { nowIso } from '@shared/values'

const MAX_ERROR_LENGTH = 300
const SHOWN_RUNS = 12

type RunRow = Omit<IpRun, 'baseline' | 'fromMonth'> & { baseline: number; from_month: string }

const toRun = ({ from_month: fromMonth, ...row }: RunRow): IpRun => ({
  ...row,
  fromMonth,
  baseline: Boolean(row.baseline),
})

export function findRun(db: SqliteDatabase, id: number): IpRun | undefined {
  const row = db.prepare<[number], RunRow>('SELECT * FROM runs WHERE id = ?').get(id)
  return row && toRun(row)
}

export function createRuns(db: SqliteDatabase) {
  return {
    /** The newest twelve. */
    runs: (): IpRun[] =>
      db
        .prepare<[number], RunRow>('SELECT * FROM runs ORDER BY started DESC, id DESC LIMIT ?')
        .all(SHOWN_RUNS)
        .map(toRun),
    latestSuccess(): IpRun | undefined {
      const newest = "SELECT * FROM runs WHERE status = 'success' ORDER BY finished DESC, id DESC LIMIT 1"
      const row = db.prepare<[], RunRow>(newest).get()
      return row && toRun(row)
    },
    /** Opens a run of the time's day, and answers its id. */
    start({ month, fromMonth }: IpRange, trigger: string, time = new Date()): number {
      const { lastInsertRowid } = db
        .prepare(
          `INSERT INTO runs (day, month, from_month, status, started, trigger) VALUES (?, ?, ?, 'running', ?, ?)`,
        )
        .run(chinaDay(time), month, fromMonth, time.toISOString(), trigger)
      return Number(lastInsertRowid)
    },
    /** Closes a run that did not come to its end, and drops what it had read. */
    fail(run: number, message: string): void {
      db.prepare("UPDATE runs SET status = 'error', error = ?, finished = ? WHERE id = ? AND status = 'running'").run(
        message.slice(0, MAX_ERROR_LENGTH),
        nowIso(),
        run,
      )
      db.prepare('DELETE FROM scan_records WHERE run = ?').run(run)
    },
  }
}
