// The canvas component's page in a plain browser, over its own backend and a gateway that the test answers for.
import { join } from 'node:path'
import type { CanvasPageHooks, CanvasStoryboardImport } from '@shared/canvas/page-hooks'
import { chromium } from 'playwright-core'
import { onTestFinished } from 'vitest'
import { startTestHost, TOKEN } from '../../canvas/backend/testing'
import { ensureBrowser } from '../../scripts/browser.mjs'

const ARGS = ['--disable-dev-shm-usage', ...(process.getuid?.() === 0 ? ['--no-sandbox'] : [])]

/** What the host gives the page, by way of the page's own backend. tsx wraps functions in the helper `__name`. */
const BRIDGE = `
  globalThis.__name = (value) => value
  window.vqCanvas = {
    async submitTask(request) {
      const answer = await fetch('/api/vq/tasks', { method: 'POST', body: JSON.stringify(request) })
      const result = await answer.json()
      return answer.ok ? { success: true, result } : { success: false, error: result.error }
    },
  }
`

type Answers = Parameters<typeof startTestHost>[0]
type Opened = Parameters<Awaited<ReturnType<typeof startTestHost>>['start']>[0]

export async function openCanvasPage(answers: Answers, opened?: Opened) {
  const host = await startTestHost(answers, join(process.cwd(), 'dist/canvas/frontend'))
  const backend = await host.start(opened)
  const browser = await chromium.launch({ executablePath: await ensureBrowser(), args: ARGS })
  onTestFinished(() => browser.close())
  const context = await browser.newContext({ viewport: { width: 1440, height: 900 }, locale: 'zh-CN' })
  await context.addCookies([{ name: 'tidewren_canvas_token', value: TOKEN, url: backend.origin }])
  await context.addInitScript(BRIDGE)
  const errors: string[] = []
  context.on('weberror', (error) => void errors.push(error.error().stack ?? error.error().message))
  const page = await context.newPage()
  await page.goto(backend.origin)
  return {
    ...host,
    backend,
    page,
    errors,
    inject: (payload: CanvasStoryboardImport) =>
      page.evaluate((given) => (window as CanvasPageHooks).__VQ_STORYBOARD_VIDEO_IMPORT__?.inject(given), payload),
    save: () => page.evaluate(() => (window as CanvasPageHooks).__VQ_CANVAS_SAVE__?.flush({ hold: true })),
  }
}
