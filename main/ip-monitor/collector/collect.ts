import { join } from 'node:path'
import { acquireInstanceLock } from '@desktop/system/single-instance'
import type { DesktopServices } from '@desktop/types'
import { IP_MONITOR_DATABASE } from '@main/backups/regenerable'
import { systemUserFolder } from '@main/support/private-folder'
import { defaultIpSettings } from '@shared/ip-monitor/settings'
import { isOneOf } from '@shared/values'
import { createIpWorkerClient } from '../client'
import type { IpMonitorSources } from '../messages'
import { SITE_NOT_CONFIGURED } from '../site/failures'
import { createIpSite, IP_SITE_PARTITION, type IpSite } from '../site/site'
import { type CollectorArguments, readCollectorArguments } from './arguments'
import { createAuthFile } from './auth-file'
import { openCollectorFolder } from './folder'
import { keepAwake } from './keep-awake'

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
