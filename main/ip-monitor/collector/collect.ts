import { spawn } from 'node:child_process'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { acquireInstanceLock } from '@desktop/system/single-instance'
import type { DesktopServices } from '@desktop/types'
import { IP_MONITOR_DATABASE } from '@main/backups/regenerable'
import { systemUserFolder } from '@main/support/private-folder'
import { chinaMonth, isIpMonth } from '@shared/ip-monitor/calendar'
import { defaultIpSettings, MAX_LOOKBACK_MONTHS } from '@shared/ip-monitor/settings'
import { isOneOf } from '@shared/values'
import { createIpWorkerClient } from '../client'
import type { IpMonitorSources } from '../messages'
import { SITE_NOT_CONFIGURED } from '../site/failures'
import { createIpSite, IP_SITE_PARTITION, type IpSite } from '../site/site'
import { createAuthFile } from './auth-file'

// Each runs `cat`, which ends with its input, and so with this process too.
const INHIBITORS: Partial<Record<NodeJS.Platform, [program: string, ...args: string[]]>> = {
  linux: ['systemd-inhibit', '--what=idle:sleep', '--who=砚舟写作', '--why=采集 IP 列表', 'cat'],
  darwin: ['caffeinate', '-i', 'cat'],
}

/** Keeps the machine from falling asleep until the answered function is called. Without a program for that it may. */
function keepAwake(): () => void {
  const [program, ...args] = INHIBITORS[process.platform] ?? []
  if (!program) return () => {}
  const child = spawn(program, args, { stdio: ['pipe', 'ignore', 'ignore'] })
  child.on('error', () => {})
  child.stdin.on('error', () => {})
  return () => void child.stdin.end()
}

const MARKER_FILE = '.ip-monitor-collector'
const MARKER = 'ip-monitor-collector-v1\n'

/** Makes the folder, or takes one that a collector has made. Any other is left untouched. */
async function openCollectorFolder(root: string): Promise<void> {
  const marker = join(root, MARKER_FILE)
  // Answers nothing when the folder is there already.
  if (await mkdir(root, { recursive: true, mode: 0o700 })) {
    await writeFile(marker, MARKER, { flag: 'wx', mode: 0o600 })
  } else if ((await readFile(marker, 'utf8').catch(() => undefined)) !== MARKER) {
    throw new Error('采集目录必须是新目录或已有的专用采集目录，拒绝打开普通用户资料库')
  }
}

const USAGE = '用法：npm run ip-monitor:collect -- --root <独立采集目录> --month YYYY-MM --from-month YYYY-MM [--login]'

interface CollectorArguments {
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

function readCollectorArguments(args: readonly string[]): CollectorArguments {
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

type CollectorDesktop = Pick<DesktopServices, 'partition' | 'credentials' | 'stop'>

export interface CollectorSurroundings {
  sources: IpMonitorSources
  /** The studio's own data folder, which is no place for a collector. */
  userDataDir: string
  /** The desktop whose data lie in the collector's folder. */
  openDesktop(root: string): Promise<CollectorDesktop>
  print(line: string): void
  warn(line: string): void
}

/** Ends with a login that was verified and stored, or throws. */
async function logIn(site: IpSite, authFile: ReturnType<typeof createAuthFile>, mayLogIn: boolean): Promise<void> {
  let isLoggedIn = await site.verifyLogin()
  if (!isLoggedIn) {
    await authFile.clear()
    if (mayLogIn && (await site.openLogin())) {
      await authFile.save()
      isLoggedIn = await site.verifyLogin()
      if (!isLoggedIn) await authFile.clear()
    }
  }
  if (!isLoggedIn) throw new Error('采集端红果授权失效，请使用相同 --root 和 --login 重新登录；云端旧版保留')
  await authFile.save()
}

async function scan(
  site: IpSite,
  { root, lookbackMonths, scanMode }: CollectorArguments,
  around: CollectorSurroundings,
) {
  if (!isOneOf(scanMode, ['auto', 'full', 'incremental']))
    throw new Error('--scan-mode 仅支持 auto、full 或 incremental')
  let lastMessage = ''
  const worker = createIpWorkerClient({
    workerData: () => ({ root, sources: around.sources, collector: true }),
    onProgress({ message }) {
      if (message !== lastMessage) around.print(message)
      lastMessage = message
    },
    readPage: site.readPage,
    exitMessage: '采集 Worker 异常退出',
  })
  try {
    await worker.request('settings', { ...defaultIpSettings(), followCurrentMonth: true, lookbackMonths })
    return await worker.request('collect', { mode: scanMode })
  } finally {
    await worker.stop()
  }
}

async function collectWith(
  desktop: CollectorDesktop,
  siteOrigin: string,
  args: CollectorArguments,
  around: CollectorSurroundings,
): Promise<void> {
  const { root, mayLogIn, verifiesOnly } = args
  const site = createIpSite(desktop.partition(IP_SITE_PARTITION), siteOrigin)
  const authFile = createAuthFile(root, site, desktop.credentials)
  const release = await site.hold()
  try {
    await authFile.restore().catch((error) => {
      if (!mayLogIn) throw error
      around.warn('红果授权缓存无法恢复；继续验证当前会话，并允许通过 --login 修复')
    })
    await logIn(site, authFile, mayLogIn)
    if (verifiesOnly) return around.print('红果授权已验证并安全缓存')
    const { mode, scanned, total } = await scan(site, args, around)
    const summary = mode === 'incremental' ? `增量扫描 ${scanned} 条，合计 ${total} 条` : `全量 ${total} 条`
    const database = join(root, 'data', IP_MONITOR_DATABASE)
    around.print(`采集已保存（${summary}）：${database}；请使用 ip-monitor:publish 发布该数据库`)
  } finally {
    await release()
  }
}

/** Reads the site's list for one range of months into the database of the collector's folder. */
export async function collectIpList(argv: readonly string[], around: CollectorSurroundings): Promise<void> {
  const args = readCollectorArguments(argv)
  const { root } = args
  const { siteOrigin } = around.sources
  if (root === around.userDataDir) throw new Error('采集端必须使用独立目录')
  if (!siteOrigin) throw new Error(SITE_NOT_CONFIGURED)
  await openCollectorFolder(root)
  const hooks = { isQuitting: () => false, onSecondStart() {}, onWaiting() {} }
  const lock = await acquireInstanceLock(root, systemUserFolder(), hooks)
  if (!lock) throw new Error('同一采集目录已有任务运行；请等待已有采集或登录完成')
  const letSleep = keepAwake()
  try {
    const desktop = await around.openDesktop(root)
    await collectWith(desktop, siteOrigin, args, around).finally(desktop.stop)
  } finally {
    letSleep()
    await lock.release()
  }
}
