// Outside pages in a browser of their own, without a window: also for a child process, which needs nothing else of the
// desktop layer. The browser ends when its owner does, whichever way that happens.
import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { removeLeftFolders } from '../system/left-folders'
import { type Browser, type BrowserOptions, startBrowser } from './browser'
import { type HiddenPage, type HiddenPageOptions, openHiddenPage } from './hidden-page'
import { ignoreGone } from './patience'

export type { HiddenPage, HiddenPageOptions } from './hidden-page'

interface HiddenBrowserOptions
  extends Pick<BrowserOptions, 'executable' | 'extraArgs' | 'startLimitMs'>,
    Partial<Pick<BrowserOptions, 'profileDir'>> {
  /** What no page may request. */
  blockedResources?: ('Image' | 'Font' | 'Media')[]
}

export interface HiddenBrowser extends Pick<Browser, 'exited' | 'stop'> {
  openPage(options: HiddenPageOptions): Promise<HiddenPage>
}

const FOLDER = 'hidden-pages-'

/** `profileDir`, a temporary folder when absent, is emptied before and removed after. Nothing of a page gets there. */
export async function startHiddenBrowser(options: HiddenBrowserOptions): Promise<HiddenBrowser> {
  const ownFolder = join(tmpdir(), `${FOLDER}${process.pid}-${randomUUID()}`)
  const { blockedResources = [], profileDir = ownFolder, ...others } = options
  void removeLeftFolders(FOLDER).catch(() => {})
  const wipe = () => rm(profileDir, { recursive: true, force: true, maxRetries: 5 })
  await wipe()
  const browser = await startBrowser({ ...others, profileDir, headless: true }).catch(async (error) => {
    await wipe().catch(() => {})
    throw error
  })
  const exited = browser.exited.finally(() => wipe().catch(() => {}))
  const { connection } = browser
  connection.on('Target.targetCreated', ({ targetInfo: { targetId, type, openerId } }) => {
    if (type === 'page' && openerId) connection.send('Target.closeTarget', { targetId }).catch(ignoreGone)
  })
  await connection.send('Target.setDiscoverTargets', { discover: true })
  if (blockedResources.length) {
    connection.on('Fetch.requestPaused', ({ requestId }) => {
      connection.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' }).catch(ignoreGone)
    })
    const patterns = blockedResources.map((resourceType) => ({ urlPattern: '*', resourceType }))
    await connection.send('Fetch.enable', { patterns })
  }
  return {
    exited,
    async stop() {
      await browser.stop()
      await exited
    },
    openPage: (page) => openHiddenPage(connection, page),
  }
}
