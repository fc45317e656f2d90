import { join } from 'node:path'
import { startBrowser } from '@desktop/chromium/browser'
import { createLargeWorkspace } from '@shared/testing/large-workspace'
import { ensureBrowser } from '../../scripts/browser.mjs'
import { type Studio, withStudio } from '../harness/studio'
import { writeLibrary } from './library'
import { memoryOfBrowser } from './memory'
import type { Figure } from './table'
import { sideBySide, timed } from './timing'

const ROUNDS = 5
const NEXT_PAINT = 'new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))'

/** How long it takes, and what the browser needs for it in MiB. */
async function showEmptyPage(profileDir: string): Promise<{ time: number; memory: number }> {
  const executable = await ensureBrowser()
  const start = performance.now()
  const browser = await startBrowser({ executable, profileDir, headless: true, extraArgs: ['--disable-dev-shm-usage'] })
  try {
    const { connection } = browser
    const { targetId } = await connection.send('Target.createTarget', { url: 'about:blank', newWindow: true })
    const { sessionId } = await connection.send('Target.attachToTarget', { targetId, flatten: true })
    await connection.session(sessionId).send('Runtime.evaluate', { expression: NEXT_PAINT, awaitPromise: true })
    return { time: performance.now() - start, memory: memoryOfBrowser(process.pid) }
  } finally {
    await browser.stop()
  }
}

/** From the start of the host's process until the works are painted. The driver's attaching counts against it. */
export async function showWorks(studio: Studio): Promise<number> {
  await studio.quit()
  return timed(async () => {
    await studio.start()
    await studio.page.evaluate(async () => {
      while (!document.querySelector('article')) await new Promise(requestAnimationFrame)
    })
    await studio.page.evaluate(NEXT_PAINT)
  })
}

export async function memoryOfStudio(studio: Studio): Promise<number> {
  const session = await studio.page.context().newCDPSession(studio.page)
  await session.send('HeapProfiler.collectGarbage')
  await session.detach()
  return memoryOfBrowser(studio.hostPid!)
}

/** `most` is allowed for the ratio of the start, and in MB for what the works add to a bare browser. */
async function measureStartWith(books: number, most: { start?: number; memory?: number } = {}): Promise<Figure[]> {
  const library = createLargeWorkspace({ books, chaptersPerBook: 200 })
  const prepare = (userDataDir: string) => writeLibrary(join(userDataDir, 'data'), library)
  return withStudio({ prepare }, async (studio) => {
    const profileDir = join(studio.filesDir, 'bare-profile')
    const bare = await showEmptyPage(profileDir)
    const times = await sideBySide(ROUNDS, {
      reference: async () => (await showEmptyPage(profileDir)).time,
      measured: () => showWorks(studio),
    })
    const name = `${books} × 200 chapters`
    const memory = (await memoryOfStudio(studio)) - bare.memory
    return [
      { name: `Start to usable page, ${name}`, ...times, against: 'to show an empty page', atMost: most.start },
      { name: `Memory above a bare browser's, ${name}`, value: memory, unit: 'MB', atMost: most.memory },
    ]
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
    ...(await measureStartWith(1)),
    ...(await measureStartWith(10)),
    ...(await measureStartWith(50, { start: 2.3, memory: 160 })),
    ...(await measureStartWith(100)),
    await measureStartScript(),
  ]
}
