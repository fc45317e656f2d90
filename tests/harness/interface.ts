// What the harness knows of the studio's page.
import { delay } from '@shared/async/waits'
import type { Page } from 'playwright-core'
import { PATIENCE_MS } from '../patience'

const SIZES = { narrow: { width: 1024, height: 680 }, wide: { width: 1440, height: 900 } }

/** An expression for the page: its app store, once the application is mounted. */
export const APP_STORE = `document.querySelector('#app')?.__vue_app__?.config.globalProperties.$pinia._s.get('app')`

export interface Look {
  /** 'narrow' is the smallest window, 'wide' the usual one. */
  size?: keyof typeof SIZES | { width: number; height: number }
  theme?: 'light' | 'dark'
}

/** Resolves when the workspace is loaded. */
export async function waitForInterface(page: Page): Promise<void> {
  // Not `waitForFunction`, which evaluates text in a way that the page's content policy forbids.
  const patience = AbortSignal.timeout(PATIENCE_MS)
  while (!(await page.evaluate(`${APP_STORE}?.hasHydrated`))) await delay(25, patience)
}

export async function setLook(page: Page, { size, theme }: Look): Promise<void> {
  if (size) await page.setViewportSize(typeof size === 'string' ? SIZES[size] : size)
  if (theme) await page.evaluate(`${APP_STORE}.updateAppSetting('darkMode', ${theme === 'dark'})`)
  await page.evaluate(async () => {
    await new Promise(requestAnimationFrame)
    await document.fonts.ready
    await new Promise(requestAnimationFrame)
  })
}
