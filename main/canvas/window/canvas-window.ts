import type { AppWindow, Partition, SiteWindow, Unsubscribe } from '@desktop/types'
import type { Host } from '@main/app/host'
import { type CanvasBalanceState, emptyCanvasBalance } from '@shared/canvas/balance'
import type { CanvasMode } from '@shared/canvas/requests'
import { CANVAS_BALANCE_EVENT } from '@shared/channels/canvas'
import { accentVariables } from './accent'
import { DesktopBalanceObserver } from './balance-observer'
import { createDiagnosticsWindow } from './diagnostics-window'
import { SHOW_ACCENT } from './page-calls'
import { placeCanvasWindow } from './placement'
import { isTrustedUrl } from './trusted-url'

const windowKind = 'canvas'
const RELOAD = 0

/** The running backend, as its window needs to know it. */
interface CanvasEntrance {
  baseUrl: string
  /** Where the backend wants its token, the base URL among them. */
  origins: string[]
  token: string
}

export interface CanvasAccount {
  fetchDesktopBalance(): Promise<unknown>
  onDesktopBalanceNotification(listener: (reason: 'balance' | 'session') => void): Unsubscribe
  ensureDesktopTaskNotifications(): Promise<void>
}

export interface CanvasWindowOptions extends Pick<Host, 'desktop' | 'windows' | 'channels' | 'recordAppCrashEvent'> {
  partition: Partition
  title: string
  mode: CanvasMode
  bridgeScript: string
  account: CanvasAccount
  /** The accent that the author has chosen. */
  readTheme(): string
  /** The author wants to close the window, which stays until `destroy`. */
  onCloseRequested(): void
  /** The author gives up a page that has crashed. */
  onGivenUp(): void
  /** It has ended without `destroy`. */
  onLost(): void
}

/** One window on the page of a canvas backend, in the browser process of the project's partition. */
export class CanvasWindow {
  readonly #options: CanvasWindowOptions
  readonly #observer: DesktopBalanceObserver
  readonly #diagnostics
  readonly #undo: Unsubscribe[] = []
  #entrance: CanvasEntrance
  #window?: SiteWindow
  #releaseBrowser?: () => Promise<void>
  #removeRule: Unsubscribe = () => {}
  #isLoaded = false
  #isShown = true
  #isFocused = true
  #isEnded = false

  constructor(options: CanvasWindowOptions, entrance: CanvasEntrance) {
    this.#options = options
    this.#entrance = entrance
    const { partition, account } = options
    this.#diagnostics = createDiagnosticsWindow(partition, () => this.#entrance.baseUrl)
    this.#observer = new DesktopBalanceObserver({
      read: account.fetchDesktopBalance,
      publish: (state) => this.send(CANVAS_BALANCE_EVENT, state),
    })
  }

  get mode(): CanvasMode {
    return this.#options.mode
  }

  get appWindow(): AppWindow | undefined {
    return this.#window
  }

  /** Its page runs and can be talked to. */
  isLoaded(): boolean {
    return this.#isLoaded && !this.#isEnded && this.#window?.isCrashed() === false
  }

  /** Resolves when the page has loaded. When that fails, nothing stays open. */
  async open(): Promise<void> {
    try {
      await this.#open()
    } catch (error) {
      await this.destroy()
      throw error
    }
  }

  /** Whether the page can stay for this backend. */
  fits(partition: Partition, { baseUrl }: CanvasEntrance): boolean {
    return this.isLoaded() && this.#options.partition === partition && isTrustedUrl(this.#window!.address(), baseUrl)
  }

  async admit(entrance: CanvasEntrance): Promise<void> {
    this.#entrance = entrance
    await this.#admit()
  }

  /** Its backend has ended. Whoever takes the port gets nothing, and cannot tell the page that something is saved. */
  bar(): void {
    const removeHeaders = this.#removeRule
    this.#removeRule = this.#options.partition.refuse(this.#entrance.origins)
    removeHeaders()
  }

  send(channel: string, payload: unknown): void {
    this.#window?.send(channel, payload)
  }

  /** See `callFunction` of `SiteWindow`. */
  async call(source: string, ...args: unknown[]): Promise<unknown> {
    if (!this.#window) throw new Error('画布窗口已关闭')
    return this.#window.callFunction(source, ...args)
  }

  async focus(): Promise<void> {
    this.#showAccent()
    await this.#window?.focus()
  }

  /** Has the balance read anew, and answers what is known. */
  refreshBalance(): CanvasBalanceState {
    this.#observer.invalidate()
    return this.#isEnded ? emptyCanvasBalance() : this.#observer.getState()
  }

  /** Closes it without asking. Resolves when its browser has ended. */
  async destroy(): Promise<void> {
    this.#end()
    await this.#diagnostics.close()
    await this.#window?.destroy()
    await this.#releaseBrowser?.()
  }

  async #open(): Promise<void> {
    const { partition, desktop, title, bridgeScript, windows } = this.#options
    // The cookie has no expiry, so the browser must not end before the window is there.
    this.#releaseBrowser = await partition.hold()
    await this.#admit()
    const [main] = desktop.windows()
    const mainArea = main && !main.isCrashed() ? await main.workArea() : undefined
    this.#assertWanted()
    const window = await partition.openWindow({
      address: `${this.#entrance.baseUrl}/`,
      title,
      background: '#111827',
      place: (ownArea) => placeCanvasWindow(mainArea ?? ownArea),
      chords: windows.toggleChords,
      mayNavigate: (address) => isTrustedUrl(address.href, this.#entrance.baseUrl),
      bridge: {
        origin: this.#entrance.baseUrl,
        script: bridgeScript,
        answer: (channel, payload, sender) => this.#options.channels.answerCanvas(channel, payload, sender.id),
      },
    })
    this.#window = window
    this.#assertWanted()
    const loading = this.#follow(window)
    this.#followAccount()
    await loading
  }

  #end(): void {
    this.#isEnded = true
    this.#observer.stop()
    this.#removeRule()
    for (const undo of this.#undo.splice(0)) undo()
  }

  #assertWanted(): void {
    if (this.#isEnded) throw new Error('画布窗口已关闭')
  }

  /** Header and cookie carry the backend's token. */
  async #admit(): Promise<void> {
    const { partition } = this.#options
    const { baseUrl, origins, token } = this.#entrance
    if (!origins.includes(baseUrl)) throw new Error('砚舟画布请求入口与当前会话不匹配')
    this.#removeRule()
    this.#removeRule = partition.addHeaders(origins, { 'x-tidewren-canvas-token': token })
    const cookie = { name: 'tidewren_canvas_token', value: token, domain: '127.0.0.1', path: '/', hostOnly: true }
    // Without the cookie the header still does.
    await partition.setCookies([{ ...cookie, secure: false, httpOnly: true, sameSite: 'strict' }]).catch(() => {})
  }

  /** Resolves when the page has loaded for the first time. */
  #follow(window: SiteWindow): Promise<void> {
    const { windows, recordAppCrashEvent, onCloseRequested, onLost } = this.#options
    this.#undo.push(windows.bindWindowToggleShortcut(window))
    const follow = (event: 'loaded' | 'focused' | 'blurred' | 'minimized' | 'restored', change: () => void) =>
      window.on(event, () => {
        change()
        this.#updateObserver()
      })
    follow('loaded', () => {
      this.#isLoaded = true
      this.#showAccent()
    })
    follow('focused', () => {
      this.#isFocused = true
      this.#showAccent()
    })
    follow('blurred', () => (this.#isFocused = false))
    follow('minimized', () => (this.#isShown = false))
    follow('restored', () => (this.#isShown = true))
    window.on('unresponsive', () => recordAppCrashEvent({ event: 'window-unresponsive', windowKind }))
    window.on('responsive', () => recordAppCrashEvent({ event: 'window-responsive', windowKind }))
    window.on('close-requested', onCloseRequested)
    window.on('navigation-refused', (address) => {
      if (this.#diagnostics.isDiagnosticsPage(address)) void this.#diagnostics.show()
    })
    window.on('crashed', ({ reason, exitCode }) => {
      recordAppCrashEvent({ event: 'render-process-gone', windowKind, reason, exitCode })
      this.#isLoaded = false
      this.#updateObserver()
      if (reason !== 'clean-exit' && !window.isClosed()) this.#offerReload(window).catch(() => {})
    })
    window.on('closed', () => {
      if (this.#isEnded) return
      void this.destroy()
      onLost()
    })
    return new Promise((resolve, reject) => {
      window.on('loaded', () => resolve())
      window.on('load-failed', ({ code }) => reject(new Error(`画布页面没有载入（${code}）`)))
      window.on('closed', () => reject(new Error('画布窗口已关闭')))
    })
  }

  /** It is chosen in the main window, from which the author comes back here. */
  #showAccent(): void {
    if (this.isLoaded()) this.call(SHOW_ACCENT, accentVariables(this.#options.readTheme())).catch(() => {})
  }

  #followAccount(): void {
    this.#undo.push(
      this.#options.account.onDesktopBalanceNotification((reason) => {
        if (reason === 'balance') return this.#observer.invalidate()
        this.#observer.reset()
        this.#updateObserver()
      }),
    )
  }

  /** The balance is read only while the author looks at the canvas. */
  #updateObserver(): void {
    const isActive = this.isLoaded() && this.#isShown && this.#isFocused
    this.#observer.setActive(isActive)
    if (isActive) this.#options.account.ensureDesktopTaskNotifications().catch(() => {})
  }

  async #offerReload(window: SiteWindow): Promise<void> {
    const button = await this.#options.desktop.dialogs.message({
      type: 'warning',
      window,
      title: '画布进程已退出',
      message: '画布渲染进程意外退出。可以重新打开画布或关闭画布。',
      buttons: ['重新打开画布', '关闭画布'],
      defaultId: RELOAD,
    })
    if (button !== RELOAD) this.#options.onGivenUp()
    else if (!window.isClosed()) await window.reload()
  }
}
