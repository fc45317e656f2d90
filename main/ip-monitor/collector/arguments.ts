import { resolve } from 'node:path'
import { chinaMonth, isIpMonth } from '@shared/ip-monitor/calendar'
import { MAX_LOOKBACK_MONTHS } from '@shared/ip-monitor/settings'

const USAGE = '用法：npm run ip-monitor:collect -- --root <独立采集目录> --month YYYY-MM --from-month YYYY-MM [--login]'

export interface CollectorArguments {
  /** The collector's own folder. */
  root: string
  /** How many months are read, the current one included. */
  lookbackMonths: number
  mayLogIn: boolean
  verifiesOnly: boolean
  scanMode: string
}

function monthsBetween(from: string, to: string): number {
  const [fromYear = 0, fromMonth = 0] = from.split('-').map(Number)
  const [year = 0, month = 0] = to.split('-').map(Number)
  return (year - fromYear) * 12 + month - fromMonth
}

export function readCollectorArguments(args: readonly string[]): CollectorArguments {
  function argumentAfter(name: string): string | undefined {
    const value = args.includes(name) ? args[args.indexOf(name) + 1] : undefined
    return value?.startsWith('--') ? undefined : value
  }
  const root = argumentAfter('--root')
  const month = argumentAfter('--month')
  const fromMonth = argumentAfter('--from-month')
  if (!root || !month || !fromMonth) throw new Error(USAGE)
  if (!isIpMonth(month) || !isIpMonth(fromMonth) || fromMonth > month || month !== chinaMonth())
    throw new Error('--month 必须为北京时间当前月份，--from-month 必须是有效起始月份')
  const lookbackMonths = monthsBetween(fromMonth, month) + 1
  if (lookbackMonths > MAX_LOOKBACK_MONTHS) throw new Error(`采集起始月最多回溯 ${MAX_LOOKBACK_MONTHS} 个自然月`)
  return {
    root: resolve(root),
    lookbackMonths,
    mayLogIn: args.includes('--login'),
    verifiesOnly: args.includes('--verify-auth-only'),
    scanMode: argumentAfter('--scan-mode') ?? 'auto',
  }
}
