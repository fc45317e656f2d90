// Days and months of the IP reports. They are those of China, whatever the machine's own time zone.

const CHINA_OFFSET_MS = 8 * 3_600_000
const DAY_MS = 86_400_000
const MONTH = /^20\d{2}-(?:0[1-9]|1[0-2])$/
const DAY = /^20\d{2}-\d{2}-\d{2}$/

const inChina = (date: Date) => new Date(date.getTime() + CHINA_OFFSET_MS).toISOString()

/** YYYY-MM-DD. */
export const chinaDay = (date = new Date()): string => inChina(date).slice(0, 10)

/** YYYY-MM. */
export const chinaMonth = (date = new Date()): string => inChina(date).slice(0, 7)

/** HH:MM, in 24 hours. */
export const chinaClock = (date = new Date()): string => inChina(date).slice(11, 16)

export const isIpMonth = (value: unknown): value is string => typeof value === 'string' && MONTH.test(value)

/** A day that exists, written YYYY-MM-DD. */
export function isIpDay(value: unknown): value is string {
  if (typeof value !== 'string' || !DAY.test(value)) return false
  const time = Date.parse(value)
  return !Number.isNaN(time) && new Date(time).toISOString().startsWith(value)
}

/** The month `count` months after the given one; before it when negative. */
export function shiftMonth(month: string, count: number): string {
  const [year = 0, number = 0] = month.split('-').map(Number)
  return new Date(Date.UTC(year, number - 1 + count)).toISOString().slice(0, 7)
}

export const monthBefore = (month: string): string => (isIpMonth(month) ? shiftMonth(month, -1) : '')

/** Whole days from the first day to the second. */
export const ipDayGap = (from: string, to: string): number => Math.round((Date.parse(to) - Date.parse(from)) / DAY_MS)
