// One report, parsed and classified under the current rules, in a temporary table: what every page, filter and count
// of it is answered from.
import { inReadTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { classifyIp, IP_CATEGORIES, IP_TIERS } from '@shared/ip-monitor/classify'
import type { IpRecord } from '@shared/ip-monitor/record'
import type { IpEvent } from '@shared/ip-monitor/report'
import type { IpMonitorSettings } from '@shared/ip-monitor/settings'
import { normalizeQuery } from '@shared/text/search'

const PIECE_ROWS = 2000

const TABLE = `
DROP TABLE IF EXISTS temp.ip_report_filter;
CREATE TEMP TABLE ip_report_filter (
  id TEXT PRIMARY KEY, hash TEXT NOT NULL, event TEXT NOT NULL, kind TEXT NOT NULL, tier_level INTEGER,
  tier_order INTEGER NOT NULL, category_order INTEGER NOT NULL, readers REAL, score REAL, rating_count REAL,
  search_text TEXT NOT NULL
);`

const INDEXES = `
CREATE INDEX temp.ip_report_filter_order ON ip_report_filter
  (tier_order, category_order, readers DESC, score DESC, id);
CREATE INDEX temp.ip_report_filter_level ON ip_report_filter (tier_level);`

interface IpReportId {
  day: string
  month: string
  fromMonth: string
}

const searchText = ({ title, author, id, tags }: IpRecord) => normalizeQuery([title, author, id, ...tags].join(' '))

export function createReportIndex(db: SqliteDatabase) {
  let indexed = ''

  function fill({ day, month, fromMonth }: IpReportId, rules: IpMonitorSettings): void {
    db.exec(TABLE)
    // In pieces, since a connection that still reads a result refuses to write.
    const nextPiece = db.prepare<string[], { id: string; hash: string; event: IpEvent; payload: string }>(`
      SELECT s.id, s.hash, s.event, v.payload FROM snapshots s JOIN versions v ON v.hash = s.hash
      WHERE s.day = ? AND s.month = ? AND s.from_month = ? AND s.id > ? ORDER BY s.id LIMIT ${PIECE_ROWS}`)
    const add = db.prepare('INSERT INTO ip_report_filter VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)')
    for (let lastId = ''; ; ) {
      const piece = nextPiece.all(day, month, fromMonth, lastId)
      for (const { id, hash, event, payload } of piece) {
        const record: IpRecord = JSON.parse(payload)
        const { tier, category } = classifyIp(record, rules)
        const { kind, tierLevel = null, readers, score, ratingCount = null } = record
        const order = [IP_TIERS.indexOf(tier), IP_CATEGORIES.indexOf(category)]
        add.run(id, hash, event, kind, tierLevel, ...order, readers, score, ratingCount, searchText(record))
      }
      if (piece.length < PIECE_ROWS) break
      lastId = piece.at(-1)!.id
    }
    db.exec(INDEXES)
  }

  return {
    /** Makes the table hold this report under these rules. */
    ensureReportIndex(report: IpReportId, rules: IpMonitorSettings): void {
      const key = JSON.stringify([report.day, report.month, report.fromMonth, rules])
      if (key === indexed) return
      indexed = ''
      // Nothing but the connection's own table is written, so the transaction takes no lock.
      inReadTransaction(db, () => fill(report, rules))
      indexed = key
    },
    /** Reports or rules have changed. */
    forgetReportIndex(): void {
      indexed = ''
    },
  }
}

export type ReportIndex = ReturnType<typeof createReportIndex>
