import { cpSync, rmSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startLocalCloud } from '@local-cloud/start'
import { accessKey, webAddress } from '@main/support/local-cloud-key'
import { delay } from '@shared/async/waits'
import { ACCESS_KEY_HEADER, PAGE_KEY_HEADER } from '@shared/web-edition/page-proof'
import { chromium, type Page } from 'playwright-core'
import { ensureBrowser } from '../../scripts/browser.mjs'
import { button, signInAtGate } from '../harness/home'
import { APP_STORE, waitForInterface } from '../harness/interface'
import { openExtraction } from '../harness/long-text-pages'
import { choosePanel } from '../harness/workbench'
import { PATIENCE_MS } from '../patience'
import { recordFrames } from './frames'
import { openStore, writeLibrary } from './library'
import type { Figure } from './table'
import { sideBySide, timed } from './timing'
import { libraryWithLongBook, measureTyping, openLongBook } from './writing'

const ROUNDS = 11
/** Everything that a change sets going is over by then. */
const SETTLED_MS = 3000
const REQUESTS = 5
const AUTHOR = { username: '作者', password: 'bench-password' }

/** A browser as far as the backend can tell: it keeps its cookies, and names its page. */
function createVisitor(cloudUrl: string) {
  const cookies = new Map<string, string>()
  const keys = { [ACCESS_KEY_HEADER]: accessKey(Number(new URL(cloudUrl).port)), [PAGE_KEY_HEADER]: '' }
  return async function visit(path: string, body?: object): Promise<string> {
    const response = await fetch(new URL(path, cloudUrl), {
      method: body ? 'POST' : 'GET',
      redirect: 'manual',
      headers: {
        ...keys,
        cookie: [...cookies].map((pair) => pair.join('=')).join('; '),
        'content-type': 'application/json',
        'x-vq-protocol-version': '7',
        'x-vq-csrf-token': cookies.get('vq_csrf_token') ?? '',
        'x-vq-page-id': 'bench',
      },
      body: body && JSON.stringify(body),
    })
    keys[PAGE_KEY_HEADER] = response.headers.get(PAGE_KEY_HEADER) ?? keys[PAGE_KEY_HEADER]
    for (const cookie of response.headers.getSetCookie()) {
      const [, name = '', value = ''] = /^([^=]+)=([^;]*)/.exec(cookie) ?? []
      cookies.set(name, value)
    }
    return response.text()
  }
}

/** In another tab of the same book, while the author writes in this one. */
async function measureWatching(writer: Page, watcher: Page): Promise<Figure> {
  await watcher.goto(new URL('/', writer.url()).href)
  await waitForInterface(watcher)
  await watcher.evaluate(`${APP_STORE}.openProject('book-0')`)
  // At the chapter that the writer is in.
  await watcher.evaluate(`${APP_STORE}.openChapterStudio()`)
  await watcher.locator('.manuscript p').first().waitFor()
  await delay(SETTLED_MS)
  const frames = await recordFrames(watcher, async () => {
    for (let round = 0; round < 3; round++) {
      await writer.locator('.manuscript p').first().click()
      await writer.keyboard.type('雨停了。', { delay: 80 })
      await writer.evaluate(`void ${APP_STORE}.updateCharacter('book-0-character-0', { name: '林晚 ${round}' })`)
      await delay(SETTLED_MS)
    }
  })
  return {
    name: '  longest frame of another tab meanwhile',
    value: Math.max(...frames.map(({ workMs }) => workMs)),
    atMost: 50,
  }
}

/** From its start until it has gone through several requests, each of which ends with the run's state being stored. */
async function measureExtraction(page: Page): Promise<Figure> {
  await page.evaluate(`${APP_STORE}.openProject('book-0')`)
  await choosePanel(page, '角色图鉴')
  await openExtraction(page, '全文提取')
  await delay(SETTLED_MS)
  const frames = await recordFrames(page, async () => {
    await button(page, '开始提取').click()
    for (let answer = 0; answer < REQUESTS; answer++) await page.waitForResponse(/\/ai\/generate$/)
  })
  return {
    name: '  while characters of 500 chapters are extracted',
    value: Math.max(...frames.map(({ workMs }) => workMs)),
    atMost: 50,
  }
}

/** In a plain tab, with the whole library behind the chapter. */
async function measureTab(cloudUrl: string): Promise<Figure[]> {
  const args = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  const browser = await chromium.launch({ executablePath: await ensureBrowser(), args })
  try {
    const context = await browser.newContext({ viewport: { width: 1440, height: 900 }, locale: 'zh-CN' })
    context.setDefaultTimeout(PATIENCE_MS)
    // tsx wraps named functions in a helper, which a function handed to the page would miss there.
    await context.addInitScript('globalThis.__name = (value) => value')
    const page = await context.newPage()
    await page.goto(webAddress(cloudUrl))
    await signInAtGate(page, AUTHOR)
    await page.getByText('我的作品').waitFor()
    await openLongBook(page)
    let largest = 0
    page.on('request', (request) => {
      largest = Math.max(largest, request.postDataBuffer()?.length ?? 0)
    })
    const typing = await measureTyping(page)
    const other = await context.newPage()
    return [
      ...typing.map((figure) => ({ ...figure, name: figure.name.replace(/^(?=Typing)/, 'In a browser: ') })),
      // The chapter itself has about 90.
      { name: '  largest request meanwhile', value: largest / 1024, unit: 'KB', atMost: 200 },
      await measureWatching(page, other),
      await measureExtraction(other),
    ]
  } finally {
    await browser.close()
  }
}

export async function measureWeb(): Promise<Figure[]> {
  const root = await mkdtemp(join(tmpdir(), 'plotvane-bench-'))
  const own = join(root, 'own')
  await writeLibrary(own, libraryWithLongBook())
  const cloudDir = join(root, 'cloud')
  const signIn = async () => {
    const cloud = await startLocalCloud({ dataDir: cloudDir, record: false })
    const visit = createVisitor(cloud.url)
    await visit('/api/vq-web/auth/session')
    const { result } = JSON.parse(await visit('/api/vq-web/auth/login', AUTHOR))
    return { cloud, visit, accountId: String(result.session.user.id) }
  }
  // The account's folder has its name only once the account is there.
  const { cloud: first, accountId } = await signIn()
  await first.stop()
  const data = join(cloudDir, 'web', accountId, 'data')
  rmSync(data, { recursive: true })
  cpSync(own, data, { recursive: true })

  const { store, ask } = openStore(own)
  const { cloud, visit } = await signIn()
  try {
    const load = async () => {
      const text = await visit('/api/vq-web/workspace?loadId=bench')
      if (!text.includes('"book-49"')) throw new Error(`The browser got no works: ${text.slice(0, 200)}`)
    }
    await load()
    const times = await sideBySide(ROUNDS, {
      reference: () => timed(() => ask('loadWorkspace')),
      measured: () => timed(load),
    })
    return [
      { name: 'Browser loads 50 books of 200 chapters', ...times, against: "the host's own load", atMost: 2 },
      ...(await measureTab(cloud.url)),
    ]
  } finally {
    await Promise.all([cloud.stop(), store.close()])
    await rm(root, { recursive: true })
  }
}
