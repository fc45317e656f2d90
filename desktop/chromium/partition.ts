/*
 * Puts the windows, cookies, request rules and cache of one profile behind one object, over a
 * browser process that runs on demand. Whatever needs the browser takes a use from `onDemand` and
 * releases it: a cookie call when it ends, a window when it closes, a hold when its caller says
 * so. The rules, user agent, theme and popup arguments are kept in the closure and not in the
 * browser, so they outlast a browser that has ended and serve the next one.
 */
import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { isSentTo } from '../cookies'
import type { Partition, SitePopups, SiteWindowOptions, ThemeSource } from '../types'
import { type BrowserOptions, startBrowser } from './browser'
import { createBrowserOnDemand } from './browser-on-demand'
import { parcelFolderOf } from './parcels'
import { ignoreGone } from './patience'
import type { Connection } from './protocol'
import { fromBrowserCookie, toBrowserCookie } from './site-cookies'
import { type OriginRule, watchSiteRequests } from './site-requests'
import { ChromiumSiteWindow } from './site-window'
import { startWindowOpener } from './window-opener'

export interface ChromiumPartition extends Partition {
  setTheme(theme: ThemeSource): void
  stop(): Promise<void>
}

/** A browser process of its own, with its own folder, while a window, a hold or a question needs it. */
export function createPartition(
  name: string,
  options: BrowserOptions & { pageScript: string },
  theme: ThemeSource,
): ChromiumPartition {
  const { profileDir, pageScript, extraArgs = [] } = options
  // Said outright, since the browser would put the cache of some profiles into another folder of the user's.
  const cacheDir = join(profileDir, 'cache')
  let rules: readonly OriginRule[] = []
  let userAgent: string | undefined
  let openWindows = 0
  let popupArgs: string[] = []
  const shownWindows = new Set<ChromiumSiteWindow>()
  // Does nothing before the first browser: rules added by then wait in `rules` until the start
  // applies them. Each start replaces it with one for the new connection.
  let applyRules: () => Promise<void> = async () => {}

  const onDemand = createBrowserOnDemand(async () => {
    const browser = await startBrowser({
      ...options,
      extraArgs: [`--disk-cache-dir=${cacheDir}`, ...popupArgs, ...extraArgs],
      keepsPassingCookies: true,
    })
    try {
      const { connection } = browser
      // Comes before the opener exists, so no window of this run sends those cookies.
      await forgetPassingCookies(connection)
      const around = { connection, pageScript, parcelFolder: parcelFolderOf(profileDir) }
      const opener = await startWindowOpener(browser, {
        addressOf: ({ address }: SiteWindowOptions) => address,
        createWindow: (id, session, site) => new ChromiumSiteWindow(id, session, site, userAgent, around),
        createPopup(id, session, { site }) {
          if (!site.popups) return undefined
          const window = new ChromiumSiteWindow(id, session, site, userAgent, around, true)
          showPopup(window, site.popups).catch(ignoreGone)
          return window
        },
      })
      applyRules = watchSiteRequests({
        connection,
        rules: () => rules,
        windowOfFrame: opener.windowOfFrame,
      })
      // Awaited before the browser is handed out, so that no window makes a request that is not
      // watched.
      await applyRules()
      return { browser, opener }
    } catch (error) {
      // Without this a browser that started but could not be set up would run on with nobody to
      // stop it.
      await browser.stop()
      throw error
    }
  })

  async function withBrowser<T>(work: (running: Awaited<ReturnType<typeof onDemand.use>>['running']) => Promise<T>) {
    const { running, release } = await onDemand.use()
    try {
      return await work(running)
    } finally {
      await release()
    }
  }

  function follow(window: ChromiumSiteWindow, closed: () => void) {
    shownWindows.add(window)
    window.on('closed', () => {
      shownWindows.delete(window)
      closed()
    })
  }

  async function showPopup(window: ChromiumSiteWindow, { onOpened }: SitePopups) {
    openWindows++
    // It may outlive the window that has opened it.
    const use = onDemand.use()
    // Listens at once instead of waiting for `use`, since the popup may close in the meantime. The
    // release then follows as soon as the use has arrived.
    follow(window, () => {
      openWindows--
      void use.then(({ release }) => release())
    })
    onOpened(window)
    await window.load(theme)
  }

  // The list is replaced, never changed in place. The answered function takes out this very
  // object, so two equal rules are undone one by one, and a second call removes nothing more.
  function addRule(rule: OriginRule) {
    const setRules = (changed: readonly OriginRule[]) => {
      rules = changed
      applyRules().catch(ignoreGone)
    }
    setRules([...rules, rule])
    return () => setRules(rules.filter((known) => known !== rule))
  }

  return {
    name,
    isOpen: () => openWindows > 0,
    async openWindow(site) {
      openWindows++
      // Which of them open is judged here, and not by how long ago the author has clicked.
      if (site.popups) popupArgs = ['--disable-popup-blocking']
      // Has to run once for each count in `openWindows`. When the start of the browser fails there
      // is no use yet, hence the `?.`.
      const closed = () => {
        openWindows--
        void use?.release()
      }
      let use: Awaited<ReturnType<typeof onDemand.use>> | undefined
      let created: ChromiumSiteWindow | undefined
      try {
        use = await onDemand.use()
        return await use.running.opener.open(site, theme, (window) => {
          created = window
          follow(window, closed)
        })
      } catch (error) {
        // Once `created` is set, `follow` has tied `closed` to the window's own event, and a
        // direct call would count the window down twice. Before that nobody listens, so it is
        // called here.
        if (created) void created.destroy()
        else closed()
        throw error
      }
    },
    hold: async () => (await onDemand.use()).release,
    userAgent: async () =>
      userAgent ??
      (await withBrowser(async ({ browser }) => (await browser.connection.send('Browser.getVersion')).userAgent)),
    setUserAgent(value) {
      userAgent = value
    },
    cookies: (address) =>
      withBrowser(async ({ browser }) => {
        const cookies = (await browser.connection.send('Storage.getCookies', {})).cookies.map(fromBrowserCookie)
        return address ? cookies.filter((cookie) => isSentTo(cookie, new URL(address))) : cookies
      }),
    setCookies: (cookies) =>
      withBrowser(async ({ browser }) => {
        await browser.connection.send('Storage.setCookies', { cookies: cookies.map(toBrowserCookie) })
      }),
    addHeaders: (origins, headers) => addRule({ origins, headers }),
    refuse: (origins) => addRule({ origins, isRefused: true }),
    getCacheSize: () => sizeOf(cacheDir),
    async clearCache() {
      const isCleared = await onDemand.whileEnded(() => rm(cacheDir, { recursive: true, force: true, maxRetries: 5 }))
      if (!isCleared) throw new Error('浏览器正在使用这些缓存')
    },
    setTheme(source) {
      // Kept as well as applied: windows that open later are loaded with it.
      theme = source
      for (const window of shownWindows) window.applyTheme(source).catch(ignoreGone)
    },
    stop: onDemand.stop,
  }
}

/** Those of the browser's last run. */
async function forgetPassingCookies(connection: Connection) {
  const { cookies } = await connection.send('Storage.getCookies', {})
  const passing = cookies.filter(({ session }) => session).map(fromBrowserCookie)
  if (!passing.length) return
  // One second after the epoch is long past, and storing a cookie that has expired deletes it. The
  // spread keeps name, domain, path and `hostOnly`, which must match or the old cookie would stay
  // beside the new one.
  const expired = passing.map((cookie) => toBrowserCookie({ ...cookie, expirationDate: 1 }))
  await connection.send('Storage.setCookies', { cookies: expired })
}

/**
 * A folder that is missing counts as empty, and a file that vanishes between the listing and its
 * `stat` counts as 0, as a running browser may change the cache meanwhile. Files of 300 and 200
 * bytes and a vanished one give 500.
 */
async function sizeOf(folder: string): Promise<number> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => [])
  const files = entries.filter((entry) => entry.isFile())
  const sizes = files.map(
    async (file) => (await stat(join(file.parentPath, file.name)).catch(() => undefined))?.size ?? 0,
  )
  return (await Promise.all(sizes)).reduce((total, size) => total + size, 0)
}
