import { rm } from 'node:fs/promises'
import { setTimeout as delay } from 'node:timers/promises'
import type { DesktopServices, RenderOptions } from '../types'
import { type BrowserOptions, startBrowser } from './browser'
import { createBrowserOnDemand } from './browser-on-demand'
import { ignoreGone } from './patience'
import type { Connection } from './protocol'

const IDLE_MS = 30_000
const PAGE_SIZE = { width: 1280, height: 900 }

export interface PageRenderer {
  renderHtml: DesktopServices['renderHtml']
  stop(): Promise<void>
}

/** Outside pages in a browser that has no window and keeps nothing. */
export function createPageRenderer(options: BrowserOptions): PageRenderer {
  const wipe = () => rm(options.profileDir, { recursive: true, force: true, maxRetries: 5 })
  const onDemand = createBrowserOnDemand(async () => {
    await wipe()
    const browser = await startBrowser({ ...options, headless: true })
    void browser.exited.then(wipe).catch(() => {})
    const { connection } = browser
    connection.on('Target.targetCreated', ({ targetInfo: { targetId, type, openerId } }) => {
      if (type === 'page' && openerId) connection.send('Target.closeTarget', { targetId }).catch(ignoreGone)
    })
    await connection.send('Target.setDiscoverTargets', { discover: true })
    return { browser }
  }, IDLE_MS)

  return {
    async renderHtml(address, { timeoutMs, signal, ...visit }) {
      signal?.throwIfAborted()
      if (!/^https?:\/\//i.test(address)) throw new Error('只能读取 http 或 https 页面')
      let stopWaiting = () => {}
      const interrupted = new Promise<never>((_, reject) => {
        const timer = setTimeout(() => reject(new Error('页面加载超时')), timeoutMs)
        const onAbort = () => reject(signal?.reason)
        signal?.addEventListener('abort', onAbort)
        stopWaiting = () => {
          clearTimeout(timer)
          signal?.removeEventListener('abort', onAbort)
        }
      })
      const visitPage = async () => {
        const { running, release } = await onDemand.use()
        try {
          return await visitInContext(running.browser.connection, address, visit, interrupted)
        } finally {
          void release()
        }
      }
      return Promise.race([visitPage(), interrupted]).finally(stopWaiting)
    },
    stop: onDemand.stop,
  }
}

async function visitInContext(
  connection: Connection,
  address: string,
  visit: Pick<RenderOptions, 'userAgent' | 'settleMs'>,
  interrupted: Promise<never>,
): Promise<string> {
  const { browserContextId } = await connection.send('Target.createBrowserContext', { disposeOnDetach: true })
  try {
    return await Promise.race([render(connection, browserContextId, address, visit), interrupted])
  } finally {
    await connection.send('Target.disposeBrowserContext', { browserContextId }).catch(ignoreGone)
  }
}

async function render(
  connection: Connection,
  browserContextId: string,
  address: string,
  { userAgent, settleMs }: Pick<RenderOptions, 'userAgent' | 'settleMs'>,
): Promise<string> {
  // Whatever is not granted is refused.
  await connection.send('Browser.grantPermissions', { permissions: [], browserContextId })
  await connection.send('Browser.setDownloadBehavior', { behavior: 'deny', browserContextId })
  const { targetId } = await connection.send('Target.createTarget', {
    url: 'about:blank',
    browserContextId,
    ...PAGE_SIZE,
  })
  const { sessionId } = await connection.send('Target.attachToTarget', { targetId, flatten: true })
  const page = connection.session(sessionId)
  await page.send('Page.enable')
  await page.send('Emulation.setDeviceMetricsOverride', { ...PAGE_SIZE, deviceScaleFactor: 1, mobile: false })
  if (userAgent) await page.send('Emulation.setUserAgentOverride', { userAgent })
  // A box of the page's would hold up its scripts for ever.
  page.on('Page.javascriptDialogOpening', () => {
    page.send('Page.handleJavaScriptDialog', { accept: true }).catch(ignoreGone)
  })

  const loaded = new Promise<void>((resolve) => page.on('Page.loadEventFired', () => resolve()))
  const { errorText } = await page.send('Page.navigate', { url: address })
  if (errorText) throw new Error(`页面没有载入（${errorText.replace('net::', '')}）`)
  await loaded
  await delay(settleMs)
  const expression = 'document.documentElement.outerHTML'
  return (await page.send('Runtime.evaluate', { expression, returnByValue: true })).result.value
}
