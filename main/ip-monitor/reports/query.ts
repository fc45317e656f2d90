import type { SqliteDatabase } from '@main/support/sqlite'
import { chinaMonth, isIpMonth } from '@shared/ip-monitor/calendar'
import { classifyIp } from '@shared/ip-monitor/classify'
import { IP_KINDS, type IpPremium, type IpRecord, PREMIUM_TIER_LEVEL } from '@shared/ip-monitor/record'
import {
  IP_EVENTS,
  IP_REPORT_PAGE_ROWS,
  type IpEvent,
  type IpReport,
  type IpReportQuery,
  type IpReportRow,
  type IpReportStats,
} from '@shared/ip-monitor/report'
import { type IpMonitorSettings, ipRangeStart } from '@shared/ip-monitor/settings'
import { normalizeQuery } from '@shared/text/search'
import { asRecord, clamp, cutText, isOneOf, trimmedText } from '@shared/values'
import { readIpSettings } from '../store/config'
import type { ReportIndex } from './index-table'

const MAX_SEARCH_LENGTH = 200

const ORDERS = {
  tier: 'tier_order, category_order, readers DESC, score DESC, id',
  rating: 'rating_count DESC, readers DESC, id',
}

const PREMIUM_FILTERS: Record<IpPremium, string> = {
  include: '1',
  exclude: `tier_level IS NOT ${PREMIUM_TIER_LEVEL}`,
  only: `tier_level = ${PREMIUM_TIER_LEVEL}`,
}

const STATS = `count(*) AS total,
  count(*) FILTER (WHERE kind = 'novel') AS novelsTotal,
  count(*) FILTER (WHERE kind = 'story') AS storiesTotal,
  count(*) FILTER (WHERE event = 'new') AS added,
  count(*) FILTER (WHERE event = 'changed') AS changed,
  count(*) FILTER (WHERE event = 'new' AND tier_order < 3 AND kind = 'novel') AS novel,
  count(*) FILTER (WHERE event = 'new' AND tier_order < 3 AND kind = 'story') AS story`

/** Which report a query means, and which of its rows. */
interface IpReportSelection
  extends Pick<IpReport, 'day' | 'month' | 'fromMonth' | 'ranges' | 'days' | 'baseline' | 'premium'> {
  rules: IpMonitorSettings
  /** Conditions on the indexed table: the premium filter alone, and all of them with their values. */
  base: string
  filtered: string
  values: string[]
  order: string
}

function filtersOf(query: Partial<Record<keyof IpReportQuery, unknown>>) {
  const conditions: string[] = []
  const values: string[] = []
  const words = normalizeQuery(cutText(trimmedText(query.search), MAX_SEARCH_LENGTH)).split(' ')
  const require = (condition: string, ...bound: string[]) => {
    conditions.push(condition)
    values.push(...bound)
  }
  if (isOneOf(query.event, IP_EVENTS)) require('event = ?', query.event)
  if (isOneOf(query.kind, IP_KINDS)) require('kind = ?', query.kind)
  if (query.qualified === true) require('tier_order < 3')
  for (const word of words) if (word) require('instr(search_text, ?) > 0', word)
  return { conditions, values }
}

/** Answers queries from the stored reports. The connection may be read-only. */
export function createReports(db: SqliteDatabase, index: ReportIndex) {
  const list = (sql: string, ...values: string[]) =>
    db
      .prepare<string[], string>(sql)
      .pluck()
      .all(...values)

  function selection(request: IpReportQuery | undefined): IpReportSelection {
    // It comes from a page.
    const query: Partial<Record<keyof IpReportQuery, unknown>> = asRecord(request)
    const rules = readIpSettings(db)
    const month = isIpMonth(query.month) ? query.month : chinaMonth()
    const ranges = list('SELECT DISTINCT from_month FROM reports WHERE month = ? ORDER BY from_month', month)
    const configured = ipRangeStart(rules, month)
    const chosen = ranges.includes(configured) ? configured : (ranges[0] ?? configured)
    const fromMonth = isIpMonth(query.fromMonth) ? query.fromMonth : chosen
    const days = list('SELECT day FROM reports WHERE month = ? AND from_month = ? ORDER BY day DESC', month, fromMonth)
    const day = days.find((entry) => entry === query.day) ?? days[0] ?? ''
    const findBaseline = 'SELECT baseline FROM reports WHERE day = ? AND month = ? AND from_month = ?'
    const baseline = db.prepare<string[], number>(findBaseline).pluck().get(day, month, fromMonth) === 1
    const premium = isOneOf(query.premium, ['exclude', 'only']) ? query.premium : 'include'
    const base = PREMIUM_FILTERS[premium]
    const { conditions, values } = filtersOf(query)
    const order = query.sort === 'rating' ? ORDERS.rating : ORDERS.tier
    index.ensureReportIndex({ day, month, fromMonth }, rules)
    const filtered = [base, ...conditions].join(' AND ')
    return { day, month, fromMonth, ranges, days, baseline, premium, rules, base, filtered, values, order }
  }

  /** The rows in the order of the report: those of one page, or all of them, one at a time. */
  function* rowsOf({ rules, filtered, values, order }: IpReportSelection, page?: number): Generator<IpReportRow> {
    const limit = page ? `LIMIT ${IP_REPORT_PAGE_ROWS} OFFSET ${(page - 1) * IP_REPORT_PAGE_ROWS}` : ''
    const rows = db.prepare<string[], { hash: string; event: IpEvent }>(
      `SELECT hash, event FROM ip_report_filter WHERE ${filtered} ORDER BY ${order} ${limit}`,
    )
    const payloadOf = db.prepare<[string], string>('SELECT payload FROM versions WHERE hash = ?').pluck()
    for (const { hash, event } of rows.iterate(...values)) {
      const record: IpRecord = JSON.parse(payloadOf.get(hash) ?? '')
      yield { ...record, event, ...classifyIp(record, rules) }
    }
  }

  function report(query?: IpReportQuery): IpReport {
    const selected = selection(query)
    const { day, month, fromMonth, ranges, days, baseline, premium, base, filtered, values } = selected
    const count = (conditions: string, ...bound: string[]) =>
      db
        .prepare<string[], number>(`SELECT count(*) FROM ip_report_filter WHERE ${conditions}`)
        .pluck()
        .get(...bound)!
    const matching = count(filtered, ...values)
    const pages = Math.max(1, Math.ceil(matching / IP_REPORT_PAGE_ROWS))
    const page = clamp(Number.isInteger(query?.page) ? query!.page! : 1, 1, pages)
    return {
      day,
      month,
      fromMonth,
      ranges,
      days,
      baseline,
      premium,
      tierUnknown: count('tier_level IS NULL'),
      stats: db.prepare<[], IpReportStats>(`SELECT ${STATS} FROM ip_report_filter WHERE ${base}`).get()!,
      rows: [...rowsOf(selected, page)],
      count: matching,
      page,
    }
  }

  return { report, allRows: (query?: IpReportQuery) => rowsOf(selection(query)) }
}
