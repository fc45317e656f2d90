import type { SiteCookie, SiteWindow } from '@desktop/types'
import { deferred, delay } from '@shared/async/waits'

export const LOGIN_TITLE = '红果版权中心 · 登录验证成功后自动返回 IP 每日监控'
const FAILED_TITLE = '红果登录尚未验证成功 · 请在页面重试，或关闭窗口后重新登录'

const SETTLE_MS = 400
const CHECK_LIMIT_MS = 10_000
const REPEAT_AFTER_MS = [1000, 2000, 4000]
const COOKIES_EVERY_MS = 500

interface LoginWatch {
  window: SiteWindow
  isOnSite(address: string): boolean
  /** Those that the login consists of. */
  loginCookies(): Promise<SiteCookie[]>
  verify(signal: AbortSignal): Promise<boolean>
}

/**
 * Closes the window as soon as the login is verified. Answers whether that came before the user closed it; rejects when
 * the page cannot be loaded.
 */
export function watchIpLogin({ window, isOnSite, loginCookies, verify }: LoginWatch): Promise<boolean> {
  const result = deferred<boolean>()
  const ended = new AbortController()
  const seen = new Set<string>()
  let timer: NodeJS.Timeout | undefined
  let isVerified = false
  let isChecking = false
  let hasChangedMeanwhile = false
  let repeats = 0

  function checkIn(ms: number): void {
    clearTimeout(timer)
    timer = setTimeout(() => void check(), ms)
  }

  function noteChange(): void {
    hasChangedMeanwhile = true
    if (isChecking || ended.signal.aborted) return
    repeats = 0
    checkIn(SETTLE_MS)
  }

  async function lookAtCookies(): Promise<void> {
    const fresh = (await loginCookies()).map(({ name, value }) => `${name}=${value}`).filter((text) => !seen.has(text))
    for (const text of fresh) seen.add(text)
    if (fresh.length) noteChange()
  }

  async function followCookies(): Promise<void> {
    for (;;) {
      await lookAtCookies()
      await delay(COOKIES_EVERY_MS, ended.signal)
    }
  }

  async function check(): Promise<void> {
    if (!isOnSite(window.address())) return
    isChecking = true
    hasChangedMeanwhile = false
    const answer = await verify(AbortSignal.any([ended.signal, AbortSignal.timeout(CHECK_LIMIT_MS)])).catch(
      () => 'failed',
    )
    // Those that the check itself was sent must not start the next one afresh, for ever.
    await lookAtCookies().catch(() => {})
    isChecking = false
    if (ended.signal.aborted) return
    if (answer === true) {
      isVerified = true
      return window.destroy()
    }
    const pause = REPEAT_AFTER_MS[repeats++]
    if (pause) checkIn(hasChangedMeanwhile ? SETTLE_MS : pause)
    await window.setTitle(answer === 'failed' ? FAILED_TITLE : LOGIN_TITLE).catch(() => {})
  }

  window.on('loaded', noteChange)
  window.on('navigated-in-page', noteChange)
  window.on('load-failed', ({ code }) => {
    if (isVerified) return
    result.reject(new Error(`红果登录页加载失败（${code}），请检查网络后重试`))
    void window.destroy()
  })
  window.on('closed', () => {
    ended.abort()
    clearTimeout(timer)
    result.resolve(isVerified)
  })
  // Ends with the window.
  followCookies().catch(() => {})
  return result.promise
}
