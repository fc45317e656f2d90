import type { Partition, Placement, Rectangle, SiteWindow } from '@desktop/types'
import { centerIn } from '@main/windows/placement'
import { parseJson } from '@shared/values'
import { isListAddress, isSiteAddress } from './addresses'
import { ipMonitorSource } from './list-api'
import { isLoginCookie } from './login-cookies'
import { createSiteRequests } from './requests'
import { ipLoginUserAgent } from './user-agent'
import { verifyIpLogin } from './verify-login'
import { LOGIN_TITLE, watchIpLogin } from './watch-login'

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
