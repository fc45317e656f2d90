// Some requests are sent by a page of the service, whose own script signs them. One page serves them one by one.
import { findBrowserChannel } from '@desktop/chromium/browser-channels'
import { type HiddenBrowser, type HiddenPage, startHiddenBrowser } from '@desktop/chromium/hidden-browser'
import type { SiteCookie } from '@desktop/types'
import { fingerprintSessionId } from '@main/jimeng/fingerprint'
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import { withTimeLimit } from '@shared/async/waits'
import { asRecord, errorMessage, parseJson } from '@shared/values'
import { fateUnknown, isCharged } from './requests'
import { jimengSettings } from './settings'
import { generateUserId, generateWebId, USER_AGENT } from './web-client'

const LAUNCH_LIMIT_MS = 45_000
const LOAD_LIMIT_MS = 30_000
const REQUEST_LIMIT_MS = 120_000
const BROWSER_ARGS = ['--disable-dev-shm-usage', '--disable-gpu']

const HAS_REQUEST_SCRIPT = `() =>
  Boolean(window.bdms?.init || window.byted_acrawler) || !String(window.fetch).includes('[native code]')`

const POST_IN_PAGE = `async (address, body) => {
  const headers = { 'Content-Type': 'application/json' }
  const response = await fetch(address, { method: 'POST', credentials: 'include', headers, body })
  return { status: response.status, text: await response.text() }
}`

interface PageSession {
  page: HiddenPage
  fingerprint: string
  webId: string
}

const queue = createKeyedSerialQueue()
let browser: Promise<HiddenBrowser> | undefined
let session: PageSession | undefined
/** A request of an earlier generation is not sent any more. */
let browserGeneration = 0

async function launchSystemBrowser(): Promise<HiddenBrowser> {
  const channels = process.platform === 'win32' ? (['msedge', 'chrome'] as const) : (['chrome', 'msedge'] as const)
  const named = process.env.PLOTVANE_BROWSER?.trim()
  let reason = ''
  for (const executable of named ? [named] : channels.map(findBrowserChannel)) {
    if (!executable) continue
    try {
      return await startHiddenBrowser({
        executable,
        extraArgs: BROWSER_ARGS,
        startLimitMs: LAUNCH_LIMIT_MS,
        blockedResources: ['Image', 'Font', 'Media'],
      })
    } catch (error) {
      reason = errorMessage(error)
    }
  }
  throw new Error(`JIMENG_LOCAL_BROWSER_UNAVAILABLE: 请安装或修复 Microsoft Edge/Google Chrome。${reason}`)
}

/** The running browser, or a new one. */
function ensureBrowser(): Promise<HiddenBrowser> {
  if (browser) return browser
  const launched = launchSystemBrowser()
  const forget = () => {
    if (browser === launched) browser = undefined
  }
  launched.then(({ exited }) => exited).then(forget, forget)
  browser = launched
  return launched
}

function browserCookies(sessionId: string, webId: string): SiteCookie[] {
  const { baseUrl, cookieDomain } = jimengSettings()
  const userId = generateUserId()
  const values = {
    _tea_web_id: webId,
    is_staff_user: 'false',
    'store-region': 'cn-gd',
    'store-region-src': 'uid',
    uid_tt: userId,
    uid_tt_ss: userId,
    sid_tt: sessionId,
    sessionid: sessionId,
    sessionid_ss: sessionId,
  }
  return Object.entries(values).map(([name, value]) => ({
    name,
    value,
    domain: cookieDomain,
    path: '/',
    secure: baseUrl.startsWith('https:'),
    httpOnly: false,
    sameSite: 'unspecified',
  }))
}

async function closeSession(): Promise<void> {
  const closing = session
  session = undefined
  await closing?.page.close()
}

/** The page of this SessionID. */
async function ensurePage(sessionId: string): Promise<PageSession> {
  const fingerprint = fingerprintSessionId(sessionId)
  if (session?.fingerprint === fingerprint && !session.page.isClosed()) return session
  await closeSession()
  const webId = generateWebId()
  const page = await (await ensureBrowser()).openPage({
    userAgent: USER_AGENT,
    viewport: { width: 1920, height: 1080 },
    locale: 'zh-CN',
    cookies: browserCookies(sessionId, webId),
  })
  session = { page, fingerprint, webId }
  await page.load(jimengSettings().homeUrl, LOAD_LIMIT_MS)
  // Without the script the request may still be taken.
  await page.waitUntil(HAS_REQUEST_SCRIPT, LOAD_LIMIT_MS)
  return session
}

async function postFromPage(sessionId: string, url: string, body: string): Promise<unknown> {
  const generation = browserGeneration
  for (let attempt = 1, isOrdered = false; ; attempt++) {
    try {
      const { page, webId } = await ensurePage(sessionId)
      const address = new URL(url)
      address.searchParams.set('webId', webId)
      // From here on the service may have it.
      isOrdered = isCharged(url)
      const late = () => new Error('即梦网页 2 分钟没有回应')
      return await withTimeLimit(page.callFunction(POST_IN_PAGE, address.href, body), REQUEST_LIMIT_MS, late)
    } catch (error) {
      if (generation !== browserGeneration) throw error
      await closeSession()
      if (isOrdered) throw fateUnknown(error)
      if (attempt === 2) throw error
    }
  }
}

/** A POST from a page of the service in a real browser. The answer keeps its envelope. */
export function jimengBrowserFetch(sessionId: string, url: string, body: unknown): Promise<unknown> {
  const generation = browserGeneration
  return queue.run('page', async () => {
    if (generation !== browserGeneration) throw new Error('JIMENG_LOCAL_BROWSER_SHUTDOWN')
    const { status, text } = asRecord(await postFromPage(sessionId, url, JSON.stringify(body)))
    const answer = parseJson(text)
    if (answer === undefined) throw new Error(`JIMENG_LOCAL_BROWSER_INVALID_RESPONSE: HTTP ${status}`)
    if (Number(status) < 200 || Number(status) > 299) throw new Error(`JIMENG_LOCAL_BROWSER_HTTP_${status}`)
    return answer
  })
}

/** Ends the browser and fails what still waits for it. */
export async function closeBrowserRoute(): Promise<void> {
  browserGeneration++
  session = undefined
  await (await browser)?.stop()
}
