/*
 * Loads an outside page in a hidden browser and answers its HTML as it stands `settleMs` after
 * loading. Each call takes a use of the shared browser and gives it back once its page is closed.
 * A single promise that can only reject, `interrupted`, carries both the timeout and the caller's
 * abort.
 */
import { setTimeout as delay } from 'node:timers/promises'
import type { DesktopServices, RenderOptions } from '../types'
import type { BrowserOptions } from './browser'
import { createBrowserOnDemand } from './browser-on-demand'
import { type HiddenBrowser, startHiddenBrowser } from './hidden-browser'

const IDLE_MS = 30_000
const PAGE_SIZE = { width: 1280, height: 900 }

interface PageRenderer {
  renderHtml: DesktopServices['renderHtml']
  stop(): Promise<void>
}

/** Outside pages in a browser that has no window and keeps nothing. */
export function createPageRenderer(options: BrowserOptions): PageRenderer {
  const onDemand = createBrowserOnDemand(async () => ({ browser: await startHiddenBrowser(options) }), IDLE_MS)

  return {
    async renderHtml(address, visit) {
      const { timeoutMs, signal } = visit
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
          return await render(running.browser, address, visit, interrupted)
        } finally {
          void release()
        }
      }
      // Raced here as well as in `render`, because the browser itself may take longer to start
      // than the caller will wait. `visitPage` then goes on unheard: once it has a browser,
      // `render` opens a page, meets the rejected `interrupted` and closes the page, and the use
      // is released.
      return Promise.race([visitPage(), interrupted]).finally(stopWaiting)
    },
    stop: onDemand.stop,
  }
}

async function render(
  browser: HiddenBrowser,
  address: string,
  { userAgent, settleMs, timeoutMs }: RenderOptions,
  interrupted: Promise<never>,
): Promise<string> {
  const page = await browser.openPage({ viewport: PAGE_SIZE, userAgent })
  const visit = async () => {
    await page.load(address, timeoutMs, 'loaded')
    await delay(settleMs)
    return String(await page.callFunction('() => document.documentElement.outerHTML'))
  }
  try {
    return await Promise.race([visit(), interrupted])
  } finally {
    await page.close()
  }
}
