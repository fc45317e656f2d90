import type { SiteCookie } from '../types'
import { callPageFunction } from './call-page-function'
import { endsWithin, ignoreGone } from './patience'
import type { Connection } from './protocol'
import { toBrowserCookie } from './site-cookies'

const LOOK_AGAIN_MS = 100

export interface HiddenPageOptions {
  viewport: { width: number; height: number }
  /** The browser's own when absent. */
  userAgent?: string
  /** Such as "zh-CN": what the page's scripts see, and what its requests say with a `userAgent` of their own. */
  locale?: string
  cookies?: SiteCookie[]
}

/** A page that never shows, with cookies and storage of its own. It gets no popup, download or permission. */
export interface HiddenPage {
  /**
   * Resolves when the document has been parsed, or with "loaded" when all that belongs to it has loaded too. Rejects with
   * "页面加载超时" after `timeoutMs`, and with the browser's name of the fault when there is no page.
   */
  load(address: string, timeoutMs: number, until?: 'parsed' | 'loaded'): Promise<void>
  /**
   * Calls a function among the page's own scripts, given as its source text, and awaits its answer. Arguments and answer
   * travel as JSON. Rejects with the message that the function throws, or when the page goes away. It has no time limit:
   * whoever loses patience closes the page.
   */
  callFunction(source: string, ...args: unknown[]): Promise<unknown>
  /** Whether the function answers something true within the time. */
  waitUntil(source: string, timeoutMs: number): Promise<boolean>
  isClosed(): boolean
  /** Nothing of the visit is kept. */
  close(): Promise<void>
}

export async function openHiddenPage(connection: Connection, options: HiddenPageOptions): Promise<HiddenPage> {
  const { viewport, userAgent, locale, cookies = [] } = options
  const { browserContextId } = await connection.send('Target.createBrowserContext', { disposeOnDetach: true })
  let isClosed = false
  const noteClosed = () => {
    isClosed = true
  }

  async function setUp() {
    // Whatever is not granted is refused.
    await connection.send('Browser.grantPermissions', { permissions: [], browserContextId })
    await connection.send('Browser.setDownloadBehavior', { behavior: 'deny', browserContextId })
    await connection.send('Storage.setCookies', { cookies: cookies.map(toBrowserCookie), browserContextId })
    const { targetId } = await connection.send('Target.createTarget', {
      url: 'about:blank',
      browserContextId,
      ...viewport,
    })
    const { sessionId } = await connection.send('Target.attachToTarget', { targetId, flatten: true })
    const page = connection.session(sessionId)
    const stopListening = connection.on('Target.detachedFromTarget', (event) => {
      if (event.sessionId !== sessionId) return
      stopListening()
      noteClosed()
    })
    page.on('Inspector.targetCrashed', noteClosed)
    await page.send('Page.enable')
    await page.send('Inspector.enable')
    await page.send('Emulation.setDeviceMetricsOverride', { ...viewport, deviceScaleFactor: 1, mobile: false })
    if (locale) await page.send('Emulation.setLocaleOverride', { locale })
    if (userAgent) await page.send('Emulation.setUserAgentOverride', { userAgent, acceptLanguage: locale })
    // A box of the page's would hold up its scripts for ever.
    page.on('Page.javascriptDialogOpening', () => {
      page.send('Page.handleJavaScriptDialog', { accept: true }).catch(ignoreGone)
    })
    return page
  }

  async function close() {
    noteClosed()
    await connection.send('Target.disposeBrowserContext', { browserContextId }).catch(ignoreGone)
  }

  const page = await setUp().catch(async (error) => {
    await close()
    throw error
  })
  void connection.closed.then(noteClosed)

  async function navigate(address: string, until: 'parsed' | 'loaded') {
    const event = until === 'loaded' ? 'Page.loadEventFired' : 'Page.domContentEventFired'
    let stopListening = () => {}
    const arrived = new Promise<void>((resolve) => {
      stopListening = page.on(event, () => resolve())
    })
    try {
      const { errorText } = await page.send('Page.navigate', { url: address })
      if (errorText) throw new Error(`页面没有载入（${errorText.replace('net::', '')}）`)
      await arrived
    } finally {
      stopListening()
    }
  }

  return {
    async load(address, timeoutMs, until = 'parsed') {
      const loading = navigate(address, until)
      if (!(await endsWithin(timeoutMs, loading))) throw new Error('页面加载超时')
      await loading
    },
    callFunction: (source, ...args) => callPageFunction(page, source, args),
    async waitUntil(source, timeoutMs) {
      const deadline = Date.now() + timeoutMs
      while (!(await callPageFunction(page, source, []))) {
        if (Date.now() >= deadline) return false
        await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS))
      }
      return true
    },
    isClosed: () => isClosed,
    close,
  }
}
