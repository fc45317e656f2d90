import { join } from 'node:path'
import { startBrowser } from '@desktop/chromium/browser'
import { createLargeWorkspace } from '@shared/testing/large-workspace'
import type { WorkspacePayload } from '@shared/workspace/types'
import { ensureBrowser } from '../../scripts/browser.mjs'
import { type Studio, withStudio } from '../harness/studio'
import { createLibrary, writeLibrary } from './library'
import type { Figure } from './table'
import { sideBySide, timed } from './timing'

const ROUNDS = 5
const NEXT_PAINT = 'new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))'

async function showEmptyPage(profileDir: string): Promise<number> {
  const executable = await ensureBrowser()
  const start = performance.now()
  const browser = await startBrowser({ executable, profileDir, headless: true, extraArgs: ['--disable-dev-shm-usage'] })
  try {
    const { connection } = browser
    const { targetId } = await connection.send('Target.createTarget', { url: 'about:blank', newWindow: true })
    const { sessionId } = await connection.send('Target.attachToTarget', { targetId, flatten: true })
    await connection.session(sessionId).send('Runtime.evaluate', { expression: NEXT_PAINT, awaitPromise: true })
    return performance.now() - start
  } finally {
    await browser.stop()
  }
}

/** From the start of the host's process until the works are painted. The driver's attaching counts against it. */
async function showWorks(studio: Studio): Promise<number> {
  await studio.quit()
  return timed(async () => {
    await studio.start()
    await studio.page.evaluate(async () => {
      while (!document.querySelector('article')) await new Promise(requestAnimationFrame)
    })
    await studio.page.evaluate(NEXT_PAINT)
  })
}

async function measureStartWith(name: string, library: WorkspacePayload): Promise<Figure> {
  const prepare = (userDataDir: string) => writeLibrary(join(userDataDir, 'data'), library)
  return withStudio({ prepare }, async (studio) => {
    const profileDir = join(studio.filesDir, 'bare-profile')
    await showEmptyPage(profileDir)
    const times = await sideBySide(ROUNDS, {
      reference: () => showEmptyPage(profileDir),
      measured: () => showWorks(studio),
    })
    return { name, ...times, against: 'to show an empty page' }
  })
}

/** Until its window holds the works. The script checks the set-up first, and brings a cloud. */
function measureStartScript(): Promise<Figure> {
  const script = 'scripts/start.mjs'
  return withStudio({ signIn: false, script, env: { PLOTVANE_CLOUD_URL: '' } }, async (studio) => {
    async function start(started?: string): Promise<number> {
      await studio.quit()
      return timed(() => studio.start(started))
    }
    const times = await sideBySide(ROUNDS, { reference: () => start(), measured: () => start(script) })
    return { name: 'npm start to its window', ...times, against: 'for the host alone', atMost: 1.1 }
  })
}

export async function measureStart(): Promise<Figure[]> {
  return [
    await measureStartWith('Start to usable page, one book', createLargeWorkspace({ books: 1 })),
    await measureStartWith('Start to usable page, 50 × 200 chapters', createLibrary()),
    await measureStartScript(),
  ]
}
