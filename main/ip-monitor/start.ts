import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Desktop } from '@desktop/types'
import type { Host } from '@main/app/host'
import { IP_MONITOR_DATABASE } from '@main/backups/regenerable'
import { chinaDay, isIpDay } from '@shared/ip-monitor/calendar'
import { IP_EXPORT_FORMATS, type IpExportRequest } from '@shared/ip-monitor/report'
import { asRecord, isOneOf } from '@shared/values'
import { createIpWorkerClient } from './client'
import type { IpWorkerCommand } from './messages'
import { SITE_NOT_CONFIGURED } from './site/failures'
import { createIpSite, IP_SITE_PARTITION, type IpSite } from './site/site'
import { ipMonitorSources } from './sources'

const MINUTE_MS = 60_000
const LIMITS_MINUTES: Partial<Record<IpWorkerCommand, number>> = {
  run: 127,
  tick: 127,
  export: 10,
  state: 17,
  query: 17,
}

interface IpMonitorDeps extends Pick<Host, 'channels' | 'env' | 'userDataDir'> {
  desktop: Pick<Desktop, 'partition'> & { dialogs: Pick<Desktop['dialogs'], 'saveFile'> }
  /** The address of the cloud that the studio started for itself. */
  ownCloudUrl?: string
}

/** The daily report of the short-drama IPs that are offered: its channels, its worker and its daily sync. */
export function startIpMonitor({ channels, env, userDataDir, desktop, ownCloudUrl }: IpMonitorDeps) {
  const sources = () => ipMonitorSources(env, ownCloudUrl)
  let site: IpSite | undefined
  const worker = createIpWorkerClient({
    workerData: () => ({ root: userDataDir, sources: sources() }),
    onProgress: (progress) => channels.broadcast('onIpMonitorProgress', progress),
    readPage: () => Promise.reject(new Error('普通客户端只读取云端日报')),
    exitMessage: 'IP 监控后台已退出，请重试；历史数据保留',
    onExit() {
      site?.cancelRequests()
      const message = 'IP 监控后台已退出，请重试'
      channels.broadcast('onIpMonitorProgress', { running: false, fetched: 0, total: 0, message })
    },
    limitMs: (command) => (LIMITS_MINUTES[command] ?? 1) * MINUTE_MS,
  })

  async function exportReport(request: IpExportRequest) {
    const { format, query } = request
    if (!isOneOf(format, IP_EXPORT_FORMATS)) throw new Error('不支持的导出格式')
    const { day } = asRecord(query)
    const path = await desktop.dialogs.saveFile({
      title: '导出 IP 日报（全部筛选结果）',
      defaultPath: `IP日报-${isIpDay(day) ? day : chinaDay()}.${format}`,
      filters: [{ name: format.toUpperCase(), extensions: [format] }],
    })
    if (!path) return { canceled: true, count: 0 }
    return { canceled: false, count: await worker.request('export', { query, format, path }) }
  }

  const answer = async <Result>(result: Promise<Result>) => ({ success: true, result: await result }) as const
  channels.handle('getIpMonitorState', () => answer(worker.request('state')))
  channels.handle('queryIpReport', (query) => answer(worker.request('query', query)))
  channels.handle('saveIpMonitorSettings', (settings) => answer(worker.request('settings', settings)))
  channels.handle('runIpMonitor', () => answer(worker.request('run')))
  channels.handle('cancelIpMonitor', () => {
    site?.cancelRequests()
    return answer(worker.request('cancel'))
  })
  channels.handle('exportIpReport', (request) => answer(exportReport(request)))
  channels.handle('loginIpMonitor', async () => {
    const { siteOrigin } = sources()
    if (!siteOrigin) throw new Error(SITE_NOT_CONFIGURED)
    site ??= createIpSite(desktop.partition(IP_SITE_PARTITION), siteOrigin)
    return answer(site.openLogin())
  })

  let ticking = false
  let timer: NodeJS.Timeout | undefined
  async function tick(): Promise<void> {
    // Until somebody has opened the page there is no database, and no rule that could ask for a sync.
    if (ticking || !existsSync(join(userDataDir, 'data', IP_MONITOR_DATABASE))) return
    ticking = true
    // The worker has written down why a sync failed.
    await worker.request('tick').catch(() => {})
    ticking = false
  }

  let lastMinute = Date.now()
  function onMinute(): void {
    const hasSlept = Date.now() - lastMinute > 2 * MINUTE_MS
    lastMinute = Date.now()
    // A machine that has just woken is not online yet, and the day has one attempt.
    if (!hasSlept) void tick()
  }

  return {
    start() {
      timer = setInterval(onMinute, MINUTE_MS).unref()
      return tick()
    },
    async stop() {
      clearInterval(timer)
      await Promise.all([worker.stop(), site?.stop()])
    },
  }
}
