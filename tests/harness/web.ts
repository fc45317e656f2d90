// The studio in browsers, as plain tabs of the installed Chromium.
import { readdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { builtPath } from '@main/support/installation'
import { webAddress } from '@main/support/local-cloud-key'
import type { AnswerOf, RequestMember, RequestOf } from '@shared/channels'
import { type BrowserContext, chromium, type Page } from 'playwright-core'
import { onTestFinished } from 'vitest'
import { ensureBrowser } from '../../scripts/browser.mjs'
import { PATIENCE_MS } from '../patience'
import { enterAtGate } from './home'
import { waitForInterface } from './interface'
import { TEST_ACCOUNT } from './studio'
import { openTeamWithCloudProcess } from './team'

const ARGS = ['--disable-dev-shm-usage', ...(process.getuid?.() === 0 ? ['--no-sandbox'] : [])]

// tsx wraps named functions in a helper, which a function handed to the page would miss there.
const TSX_HELPER = 'globalThis.__name = (value) => value'

const adapterFile = () => readdirSync(builtPath('ui', 'assets')).find((name) => /^adapter-.*\.js$/.test(name))

/** Calls a member as the page would, through an adapter of its own beside that of the interface. */
export function callWeb<M extends RequestMember>(page: Page, member: M, request: RequestOf<M>): Promise<AnswerOf<M>> {
  return page.evaluate<AnswerOf<M>>(`(async () => {
    globalThis.testApi ??= import('/assets/${adapterFile()}').then(async ({ createWebPlatformAdapter }) => {
      const api = createWebPlatformAdapter()
      await api.getDuskmereSession()
      return api
    })
    return (await testApi).${member}(JSON.parse(${JSON.stringify(JSON.stringify({ request }))}).request)
  })()`)
}

/** One author's browser: its tabs share their cookies and stored drafts, and nobody else sees them. */
export interface WebBrowser {
  context: BrowserContext
  /** Uncaught errors of all tabs. */
  errors: string[]
  /** One more tab at an address of the studio, once its works are shown. */
  openTab(path?: string): Promise<Page>
}

/** Whoever calls this calls `close`. */
export async function launchWeb(cloud: { url: string }) {
  const browser = await chromium.launch({ executablePath: await ensureBrowser(), args: ARGS })

  /** Without an account it stays at the gate. */
  async function openBrowser(account: typeof TEST_ACCOUNT | null = TEST_ACCOUNT): Promise<WebBrowser> {
    const context = await browser.newContext({
      viewport: { width: 1440, height: 900 },
      locale: 'zh-CN',
      reducedMotion: 'reduce',
    })
    context.setDefaultTimeout(PATIENCE_MS)
    await context.addInitScript(TSX_HELPER)
    const errors: string[] = []
    context.on('weberror', (error) => void errors.push(error.error().stack ?? error.error().message))
    // A tab that loads behind another, or is covered by a new one, draws a frame a second until it was in front again.
    async function drawAllTabs(loaded: Page) {
      for (const tab of [...context.pages(), loaded]) await tab.bringToFront().catch(() => {})
    }
    const entrance = await context.newPage()
    await entrance.goto(webAddress(cloud.url))
    if (account) await enterAtGate(entrance, account)
    await entrance.close()
    return {
      context,
      errors,
      async openTab(path = '/') {
        const page = await context.newPage()
        page.on('load', drawAllTabs)
        await page.goto(cloud.url + path)
        await waitForInterface(page)
        return page
      },
    }
  }

  /** Shows what every tab looked like. */
  async function reportFailure(): Promise<void> {
    for (const page of browser.contexts().flatMap((context) => context.pages())) {
      const picture = join(tmpdir(), `plotvane-failure-${process.pid}-${Date.now()}.png`)
      const isTaken = await page.screenshot({ path: picture, timeout: 10_000 }).catch(() => undefined)
      console.error(`${page.url()}: ${isTaken ? picture : 'no picture'}`)
    }
  }

  return { openBrowser, reportFailure, close: () => browser.close() }
}

/**
 * A cloud, and browsers on it until the test ends. `openTeamWithCloudProcess` gives one that can be killed, and studios
 * beside it; `openTeam` one in this process, with its faults and records.
 */
export async function openWeb<Team extends { cloud: { url: string } }>(team: Team) {
  const { openBrowser, reportFailure, close } = await launchWeb(team.cloud)
  onTestFinished(async ({ task }) => {
    if (task.result?.state === 'fail') await reportFailure()
    await close()
  })
  return { ...team, openBrowser }
}

export const openWebOnCloudProcess = async () => openWeb(await openTeamWithCloudProcess())
