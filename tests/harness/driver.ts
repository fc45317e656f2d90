import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { PAGE_ORIGIN } from '@desktop/origin'
import { withTimeLimit } from '@shared/async/waits'
import { type Browser, chromium, type Page } from 'playwright-core'
import { PATIENCE_MS } from '../patience'

/** The browser argument that lets a driver attach beside the host's own pipe. */
export const DRIVER_ARG = '--remote-debugging-port=0'

// tsx wraps named functions in a helper, which a function handed to the page would miss there.
const TSX_HELPER = 'globalThis.__name = (value) => value'

export interface Driver {
  browser: Browser
  page: Page
  browserPid: number
}

/** Attaches to a running browser whose window is open, the main one unless another address is given. */
export async function attachDriver(profileDir: string, address = PAGE_ORIGIN): Promise<Driver> {
  const [port] = (await readFile(join(profileDir, 'DevToolsActivePort'), 'utf8')).split('\n')
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { noDefaults: true, timeout: PATIENCE_MS })
  const context = browser.contexts()[0]
  const page = context?.pages().find((candidate) => candidate.url().startsWith(address))
  if (!context || !page) throw new Error('The browser shows no page of the application')
  context.setDefaultTimeout(PATIENCE_MS)
  // Without a listener the driver would answer the question before closing, which is the host's to answer.
  context.on('dialog', () => {})
  await context.addInitScript(TSX_HELPER)
  // A page that is just moving on to its login has the helper from its next document on.
  await page.evaluate(TSX_HELPER).catch((error) => {
    if (page.isClosed()) throw error
  })

  const { processInfo } = await (await browser.newBrowserCDPSession()).send('SystemInfo.getProcessInfo')
  const browserPid = processInfo.find(({ type }) => type === 'browser')?.id
  if (!browserPid) throw new Error('The browser did not name its process')
  return { browser, page, browserPid }
}

/** The box that the desktop layer draws for messages and paths. */
export function desktopBox(page: Page) {
  return page.locator('desktop-box').getByRole('dialog')
}

/** Runs `action`, and answers the open-file dialog that it brings up. No paths cancel the dialog. */
export async function chooseFiles<T>(page: Page, paths: string[], action: () => Promise<T>): Promise<T> {
  // A session of our own, since only then is the interception known to be on before the action starts.
  const session = await page.context().newCDPSession(page)
  try {
    await session.send('Page.enable')
    await session.send('Page.setInterceptFileChooserDialog', { enabled: true, cancel: !paths.length })
    const opened = new Promise<{ backendNodeId?: number }>((resolve) => session.once('Page.fileChooserOpened', resolve))
    const answer = async () => {
      const { backendNodeId } = await withTimeLimit(opened, PATIENCE_MS, () => new Error('No file dialog came up'))
      if (paths.length) await session.send('DOM.setFileInputFiles', { backendNodeId, files: paths })
    }
    return (await Promise.all([action(), answer()]))[0]
  } finally {
    await session.detach().catch(() => {})
  }
}
