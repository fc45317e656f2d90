import { isOneOf, isRecord } from '../values'
import { chinaClock, chinaMonth, ipDayGap, isIpDay, isIpMonth, shiftMonth } from './calendar'

/** The rules of the monitor. They are stored as JSON with the fields in this order. */
export interface IpMonitorSettings {
  /** The daily automatic sync is on. */
  enabled: boolean
  /** HH:MM in China. */
  time: string
  month: string
  /** The report month follows the calendar instead of `month`. */
  followCurrentMonth: boolean
  /** How many months a range spans, the report month included. */
  lookbackMonths: number
  /** The fewest readers of 14 days with which a web novel qualifies. */
  novelReaders: number
  storyReaders: number
  tierAReaders: number
  /** A work qualifies only when it was picked fewer times than this. */
  selectedBelow: number
  /** Genres. A work qualifies only when no tag contains one of them. */
  excluded: string[]
}

const MAX_THRESHOLD = 100_000_000
export const MAX_LOOKBACK_MONTHS = 12
const MAX_EXCLUDED = 20
const MAX_GENRE_LENGTH = 30
const FULL_SCAN_INTERVAL_DAYS = 7

export function defaultIpSettings(): IpMonitorSettings {
  return {
    enabled: false,
    time: '09:00',
    month: chinaMonth(),
    followCurrentMonth: true,
    lookbackMonths: 2,
    novelReaders: 1000,
    storyReaders: 3000,
    tierAReaders: 10_000,
    selectedBelow: 2,
    excluded: ['抗战', '谍战', '同人'],
  }
}

const isWhole = (value: unknown, min: number, max: number): value is number =>
  typeof value === 'number' && Number.isInteger(value) && value >= min && value <= max

function isGenreList(value: unknown): value is string[] {
  const isGenre = (entry: unknown) => typeof entry === 'string' && entry.trim() && entry.length <= MAX_GENRE_LENGTH
  return Array.isArray(value) && value.length <= MAX_EXCLUDED && value.every(isGenre)
}

/** The rules in their stored form. Throws a sentence for the user when one is not valid. */
export function validateIpSettings(value: unknown): IpMonitorSettings {
  if (!isRecord(value)) throw new Error('监控时间或上架月份无效')
  const { enabled, time, month, followCurrentMonth, excluded } = value
  // Rules that were stored before ranges had a length.
  const { lookbackMonths = 2 } = value
  if (
    typeof enabled !== 'boolean' ||
    typeof followCurrentMonth !== 'boolean' ||
    typeof time !== 'string' ||
    !/^(?:[01]\d|2[0-3]):[0-5]\d$/.test(time) ||
    !isIpMonth(month)
  )
    throw new Error('监控时间或上架月份无效')
  if (!isWhole(lookbackMonths, 1, MAX_LOOKBACK_MONTHS)) throw new Error('滚动采集月份必须为 1–12 个月')
  const threshold = (name: string) => {
    const number = value[name]
    if (!isWhole(number, 0, MAX_THRESHOLD)) throw new Error('筛选门槛必须为有效的非负整数')
    return number
  }
  const novelReaders = threshold('novelReaders')
  const storyReaders = threshold('storyReaders')
  const tierAReaders = threshold('tierAReaders')
  const selectedBelow = threshold('selectedBelow')
  if (tierAReaders < novelReaders) throw new Error('A 档在读数不能低于长篇门槛')
  if (!isGenreList(excluded)) throw new Error('排除题材最多 20 项，每项 1–30 字')
  return {
    enabled,
    time,
    month,
    followCurrentMonth,
    lookbackMonths,
    novelReaders,
    storyReaders,
    tierAReaders,
    selectedBelow,
    excluded: [...new Set(excluded.map((genre) => genre.trim()))],
  }
}

/** A range of on-shelf months: the report month and the first one. */
export interface IpRange {
  month: string
  fromMonth: string
}

/** The report month that the rules stand for. */
export function effectiveIpMonth(settings: IpMonitorSettings, date = new Date()): string {
  return settings.followCurrentMonth ? chinaMonth(date) : settings.month
}

/** The first on-shelf month of the range that ends with the report month. */
export function ipRangeStart(settings: IpMonitorSettings, month = effectiveIpMonth(settings)): string {
  return settings.followCurrentMonth ? shiftMonth(month, 1 - settings.lookbackMonths) : settings.month
}

export function ipScheduleDue(settings: IpMonitorSettings, attemptedToday: boolean, date = new Date()): boolean {
  return settings.enabled && !attemptedToday && chinaClock(date) >= settings.time
}

export type IpScanMode = 'full' | 'incremental'

/** A full scan reads the whole range, an incremental one only the report month. Any other request chooses by itself. */
export function resolveIpScanMode(
  requested: unknown,
  lastFullScanDay: string,
  today: string,
  hasSnapshot = true,
  fullScanIntervalDays = FULL_SCAN_INTERVAL_DAYS,
): IpScanMode {
  if (isOneOf(requested, ['full', 'incremental'])) return requested
  if (!hasSnapshot || !isIpDay(lastFullScanDay)) return 'full'
  return ipDayGap(lastFullScanDay, today) >= fullScanIntervalDays ? 'full' : 'incremental'
}
