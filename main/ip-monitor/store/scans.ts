// What a collector reads from the listing site: staged page by page, then published as the day's report.
import { sha256Of } from '@main/support/file-digests'
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { chinaDay, monthBefore } from '@shared/ip-monitor/calendar'
import type { IpCloudCoverage } from '@shared/ip-monitor/feed'
import type { IpRecord } from '@shared/ip-monitor/record'
import type { IpEvent } from '@shared/ip-monitor/report'
import type { IpRange, IpScanMode } from '@shared/ip-monitor/settings'
import { asRecord, isSameValue } from '@shared/values'
import { counterOf, ipCloudScope, readConfig, writeConfig } from './config'
import { findRun } from './runs'

/** Whether a work has changed. A level or a rating count that is only now known is no change. */
function ipPayloadChanged(previous: string, current: string): boolean {
  const before: Partial<IpRecord> = asRecord(JSON.parse(previous))
  const after: Partial<IpRecord> = asRecord(JSON.parse(current))
  for (const key of ['tierLevel', 'ratingCount'] as const) {
    if ((before[key] ?? null) !== null) continue
    delete before[key]
    delete after[key]
  }
  return !isSameValue(before, after)
}

const PIECE_ROWS = 2000

export const NO_BASE_SNAPSHOT = '没有可合并的上一版快照，请改为全量采集'

interface IpScanDescription {
  mode?: IpScanMode
  /** The first on-shelf month that was read. */
  scanMonth?: string
  /** The day of the report; that of `time` without it. */
  day?: string
  time?: Date
}

/** A staged work beside what is known of it: its entry, and its event when the day was published before. */
interface StagedRow {
  id: string
  payload: string
  known: string | null
  knownHash: string | null
  firstDay: string | null
  baseline: number | null
  event: IpEvent | null
}

function eventOf(row: StagedRow, hash: string, day: string, isBaseline: boolean): IpEvent {
  if (row.known === null) return isBaseline ? 'baseline' : 'new'
  if (row.firstDay === day && !row.baseline) return 'new'
  if (row.event === 'changed') return 'changed'
  if (hash !== row.knownHash && ipPayloadChanged(row.known, row.payload)) return 'changed'
  return row.event === 'baseline' ? 'baseline' : 'existing'
}

export function createScans(db: SqliteDatabase, onReportsChanged: () => void) {
  const count = counterOf(db)

  function previousSnapshotDay(day: string, { month, fromMonth }: IpRange): string {
    const latest = 'SELECT max(day) FROM reports WHERE month = ? AND from_month = ? AND day < ?'
    return db.prepare<string[], string | null>(latest).pluck().get(month, fromMonth, day) ?? ''
  }

  function writeStaged(run: number, day: string, { month, fromMonth }: IpRange, isBaseline: boolean): void {
    // In pieces, since a connection that still reads a result refuses to write.
    const nextPiece = db.prepare<unknown[], StagedRow>(`
      SELECT r.id, r.payload, v.payload AS known, e.hash AS knownHash, e.first_day AS firstDay, e.baseline, s.event
      FROM scan_records r LEFT JOIN entries e ON e.id = r.id LEFT JOIN versions v ON v.hash = e.hash
      LEFT JOIN snapshots s ON s.day = ? AND s.month = ? AND s.from_month = ? AND s.id = r.id
      WHERE r.run = ? AND r.id > ? ORDER BY r.id LIMIT ${PIECE_ROWS}`)
    const addVersion = db.prepare('INSERT OR IGNORE INTO versions VALUES (?, ?)')
    const writeEntry = db.prepare(
      'INSERT INTO entries VALUES (?, ?, ?, ?) ON CONFLICT (id) DO UPDATE SET hash = excluded.hash',
    )
    const writeRow = db.prepare('INSERT OR REPLACE INTO snapshots VALUES (?, ?, ?, ?, ?, ?)')
    for (let lastId = ''; ; ) {
      const piece = nextPiece.all(day, month, fromMonth, run, lastId)
      for (const row of piece) {
        const hash = sha256Of(row.payload)
        addVersion.run(hash, row.payload)
        writeEntry.run(row.id, hash, day, Number(isBaseline))
        writeRow.run(day, month, fromMonth, row.id, hash, eventOf(row, hash, day, isBaseline))
      }
      if (piece.length < PIECE_ROWS) return
      lastId = piece.at(-1)!.id
    }
  }

  /** An incremental scan read only the works since a month; the earlier ones come from the snapshot before. */
  function carryOver(run: number, day: string, baseDay: string, range: IpRange, scanMonth: string): void {
    const values = { run, day, baseDay, ...range, cutOff: monthBefore(scanMonth) }
    const isUnread = 'NOT EXISTS (SELECT 1 FROM scan_records r WHERE r.run = :run AND r.id = s.id)'
    const recordMonth = "(SELECT json_extract(v.payload, '$.month') FROM versions v WHERE v.hash = s.hash)"
    db.prepare(`
      INSERT OR IGNORE INTO snapshots
      SELECT :day, s.month, s.from_month, s.id, s.hash, iif(s.event = 'baseline', 'baseline', 'existing')
      FROM snapshots s WHERE s.day = :baseDay AND s.month = :month AND s.from_month = :fromMonth
      AND ${isUnread} AND ${recordMonth} <= :cutOff`).run(values)
    db.prepare(`
      DELETE FROM snapshots AS s WHERE s.day = :day AND s.month = :month AND s.from_month = :fromMonth
      AND ${isUnread} AND ${recordMonth} > :cutOff`).run(values)
  }

  function dropUnread(run: number, day: string, { month, fromMonth }: IpRange): void {
    db.prepare(`
      DELETE FROM snapshots AS s WHERE s.day = ? AND s.month = ? AND s.from_month = ?
      AND NOT EXISTS (SELECT 1 FROM scan_records r WHERE r.run = ? AND r.id = s.id)`).run(day, month, fromMonth, run)
  }

  /** Turns the staged works of a run into the day's report, all or nothing. */
  function publish(run: number, expected: number, description: IpScanDescription = {}) {
    const { mode = 'full', scanMonth = '', time = new Date(), day = chinaDay(time) } = description
    const found = findRun(db, run)
    if (found?.status !== 'running') throw new Error('同步任务已失效')
    const range: IpRange = { month: found.month, fromMonth: found.fromMonth }
    const { month, fromMonth } = range
    const isBaseline = !count("SELECT count(*) FROM runs WHERE status = 'success' AND from_month <= ?", fromMonth)
    const scanned = count('SELECT count(*) FROM scan_records WHERE run = ?', run)
    if (scanned !== expected) throw new Error('采集数量不完整，未提交快照')
    const baseDay = mode === 'incremental' ? previousSnapshotDay(day, range) : ''
    if (mode === 'incremental' && !baseDay) throw new Error(NO_BASE_SNAPSHOT)

    const result = inTransaction(db, () => {
      writeStaged(run, day, range, isBaseline)
      if (mode === 'incremental') carryOver(run, day, baseDay, range, scanMonth)
      else dropUnread(run, day, range)
      const inReport = 'SELECT count(*) FROM snapshots WHERE day = ? AND month = ? AND from_month = ?'
      const total = count(inReport, day, month, fromMonth)
      const carried = total - scanned
      if (carried < 0) throw new Error('合并快照条数不完整，未提交报告')
      if (mode === 'full' && carried) throw new Error('全量快照条数与采集数量不一致，未提交报告')

      db.prepare(`
        INSERT INTO reports VALUES (?, ?, ?, ?)
        ON CONFLICT (day, month, from_month) DO UPDATE SET baseline = max(baseline, excluded.baseline)`).run(
        day,
        month,
        fromMonth,
        Number(isBaseline),
      )
      db.prepare("UPDATE runs SET status = 'success', finished = ?, total = ?, baseline = ? WHERE id = ?").run(
        time.toISOString(),
        total,
        Number(isBaseline),
        run,
      )
      db.prepare('INSERT OR REPLACE INTO coverage VALUES (?, ?, ?, ?, ?, ?, ?, ?)').run(
        day,
        month,
        fromMonth,
        mode,
        scanMonth || fromMonth,
        scanned,
        carried,
        baseDay,
      )
      if (mode === 'full') writeConfig(db, `last-full-scan:${ipCloudScope(range)}`, day)
      db.prepare('DELETE FROM scan_records WHERE run = ?').run(run)
      return { total, carried }
    })
    onReportsChanged()
    return result
  }

  function stage(run: number, records: readonly IpRecord[], segment = ''): void {
    const write = db.prepare('INSERT OR REPLACE INTO scan_records VALUES (?, ?, ?, ?)')
    inTransaction(db, () => {
      for (const record of records) write.run(run, record.id, JSON.stringify(record), segment)
    })
  }

  return {
    stage,
    clearSegment: (run: number, segment: string): void =>
      void db.prepare('DELETE FROM scan_records WHERE run = ? AND segment = ?').run(run, segment),
    publish,
    /** Stages and publishes a whole scan at once. */
    commit(run: number, records: readonly IpRecord[], time?: Date) {
      stage(run, records)
      return publish(run, records.length, { time })
    },
    /** The latest report day of the range before the given one, or empty. */
    previousSnapshotDay,
    lastFullScanDay: (range: IpRange): string => readConfig(db, `last-full-scan:${ipCloudScope(range)}`),
    /** How the report of a day was made; nothing when it came from the cloud. */
    coverage(day: string, { month, fromMonth }: IpRange): IpCloudCoverage | undefined {
      const find = `SELECT mode, scan_month AS scanMonth, scanned, carried, base_day AS baseDay FROM coverage
        WHERE day = ? AND month = ? AND from_month = ?`
      return db.prepare<string[], IpCloudCoverage>(find).get(day, month, fromMonth)
    },
  }
}
