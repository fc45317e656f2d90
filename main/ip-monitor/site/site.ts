import type { Partition, Placement, Rectangle, SiteWindow } from '@desktop/types'
import { centerIn } from '@main/windows/placement'
import { chinaMonth } from '@shared/ip-monitor/calendar'
import { asRecord, parseJson } from '@shared/values'
import { businessLoginAddress, isListAddress, isSiteAddress, loginStatusAddress } from './addresses'
import { ipMonitorSource, ipPageUrl, parseIpPage } from './list-api'
import { isLoginCookie } from './login-cookies'
import { createSiteRequests } from './requests'
import { LOGIN_TITLE, watchIpLogin } from './watch-login'

/** Whether the list can be read with the login. Throws when the site leaves that open. */
async function verifyIpLogin(siteOrigin: string, fetchJson: (address: string) => Promise<unknown>): Promise<boolean> {
  const status = asRecord(await fetchJson(loginStatusAddress(siteOrigin)))
  const { is_login: isLoggedIn } = asRecord(status.data)
  if (status.code !== 0 || typeof isLoggedIn !== 'boolean') throw new Error('红果授权状态查询失败，请检查网络后重试')
  if (!isLoggedIn) return false
  const business = asRecord(await fetchJson(businessLoginAddress(siteOrigin)))
  if (business.code !== 0) throw new Error('红果账号已登录，但业务授权未完成，请在原站窗口重试')
  parseIpPage(await fetchJson(ipPageUrl({ siteOrigin, month: chinaMonth(), page: 1, pageSize: 1 })))
  return true
}

const PIECES = [/^Mozilla\/5\.0 \([^)]*\)/, /AppleWebKit\/[\d.]+/, /Chrome\/[\d.]+/, /Safari\/[\d.]+/]

/** That of an ordinary browser, without the names that a program adds to it. */
function ipLoginUserAgent(userAgent: string): string {
  const [platform, engine, browser, compatible] = PIECES.map((piece) => piece.exec(userAgent)?.[0])
  if (!platform || !engine || !browser || !compatible) throw new Error('无法初始化红果登录浏览器，请重启应用')
  return `${platform} ${engine} (KHTML, like Gecko) ${browser} ${compatible}`
}

export const IP_SITE_PARTITION = 'persist:ip-monitor-reelsheet-v1'

const WINDOW = { width: 1180, height: 820 }
const MAX_CHECK_BYTES = 64 * 1024

function placeLoginWindow(workArea: Rectangle): Placement {
  const width = Math.min(WINDOW.width, workArea.width)
  const height = Math.min(WINDOW.height, workArea.height)
  return { bounds: centerIn(workArea, { width, height }) }
}

export type IpSite = ReturnType<typeof createIpSite>

/** The listing site, as somebody who may have logged in there. */
export function createIpSite(partition: Partition, siteOrigin: string) {
  const requests = createSiteRequests(partition, siteOrigin)
  const isOnSite = (address: string) => isSiteAddress(address, siteOrigin)
  let window: SiteWindow | undefined
  let login: Promise<boolean> | undefined

  /** Around everything else here: it keeps the login that ends with the partition's browser. */
  async function hold(): Promise<() => Promise<void>> {
    const release = await partition.hold()
    try {
      partition.setUserAgent(ipLoginUserAgent(await partition.userAgent()))
      return release
    } catch (error) {
      await release()
      throw error
    }
  }

  const verifyLogin = (signal?: AbortSignal) =>
    verifyIpLogin(siteOrigin, async (address) =>
      parseJson(await requests.read(address, { signal, maxBytes: MAX_CHECK_BYTES })),
    )

  const loginCookies = async () => (await partition.cookies()).filter((cookie) => isLoginCookie(cookie, siteOrigin))

  async function showLogin(): Promise<boolean> {
    const release = await hold()
    try {
      const opened = await partition.openWindow({
        address: ipMonitorSource(siteOrigin),
        title: LOGIN_TITLE,
        place: placeLoginWindow,
        mayNavigate: ({ href }) => isOnSite(href),
      })
      window = opened
      // On the site itself only a popup is refused.
      opened.on('navigation-refused', (address) => isOnSite(address) && opened.navigate(address))
      return await watchIpLogin({ window: opened, isOnSite, loginCookies, verify: verifyLogin })
    } finally {
      window = undefined
      await release()
    }
  }

  return {
    origin: siteOrigin,
    hold,
    verifyLogin,
    loginCookies,
    setCookies: partition.setCookies,
    /** The text of a page of the list. */
    async readPage(address: string): Promise<string> {
      if (!isListAddress(address, siteOrigin)) throw new Error('监控请求地址无效')
      return requests.read(address)
    },
    /** Answers whether the login was verified before the window closed. An open window comes forward and serves all. */
    openLogin(): Promise<boolean> {
      void window?.focus()
      login ??= showLogin().finally(() => (login = undefined))
      return login
    },
    cancelRequests: requests.cancelAll,
    async stop(): Promise<void> {
      requests.cancelAll()
      await window?.destroy()
    },
  }
}
