/*
 * Drives one browser page as an application window over a protocol session. The constructor
 * subscribes to events, then `load` prepares the page while it waits, lets it run, and starts the
 * pings once the document stands. Messages from the page enter through `#hear`, which turns them
 * into events or has the surroundings answer them, and `send` carries events the other way.
 * `#state` ties the parts together: it decides whether events are sent, whether pings are made and
 * what `responds` says. It changes on 'crashed' and 'closed', which reach the window through
 * `emit`.
 */
import { createEmitter } from '../emitter'
import type { AppWindow, Placement, Rectangle, SiteWindowEvents, ThemeSource, WindowOptions } from '../types'
import { type PageMessage, type PageSettings, SEND_BINDING } from '../wire'
import { callInPage } from './call-in-page'
import { linkPage, type Reply } from './page-link'
import { endsWithin, ignoreGone } from './patience'
import type { Connection, Session } from './protocol'

/**
 * The next check starts this long after the last one ended. A page that hangs just after a good
 * ping is therefore reported about 5 + 10 = 15 seconds later.
 */
const PING_EVERY_MS = 5000
const HANG_AFTER_MS = 10_000
const CLOSE_AGAIN_MS = 1000
const WORK_AREA =
  '({ left: screen.availLeft, top: screen.availTop, width: screen.availWidth, height: screen.availHeight })'

/** Without a `path` the window may show every page of the origin. */
type ChromiumWindowOptions = Omit<WindowOptions, 'path'> &
  Partial<Pick<WindowOptions, 'path'>> &
  Pick<PageSettings, 'popupPaths'>

export interface WindowSurroundings {
  connection: Connection
  /** Its pages get the way to the host. Without an origin none does. */
  origin?: string
  pageScript: string
  parcelFolder: string
  answer(channel: string, payload: unknown, sender: ChromiumWindow): unknown
}

export class ChromiumWindow implements AppWindow {
  readonly #events = createEmitter<SiteWindowEvents>()
  readonly on = this.#events.on
  readonly emit = this.#events.emit
  /**
   * Milliseconds of the clock, or 0 until the page first reports focus. The desktop compares these
   * to find the active window.
   */
  focusedAt = 0
  readonly #tell: Reply
  readonly #closed: Promise<unknown>
  /**
   * Has to stand above `isSetUp`, whose executor runs at once during construction and puts the
   * resolver here in place of this empty function.
   */
  #noteSetUp = () => {}
  readonly isSetUp = new Promise<void>((resolve) => {
    this.#noteSetUp = resolve
  })
  #state: 'open' | 'crashed' | 'closed' = 'open'
  /** A new document is on its way, which is no wish to close. */
  protected isLeaving = false
  /**
   * Holds the browser's number for the window, not the id of a page frame. `#place` fills it in,
   * and `focus` and `#setFrame` are of use only after that.
   */
  #frameId = 0
  #minSize: Placement['minSize']

  constructor(
    readonly id: string,
    readonly session: Session,
    readonly options: ChromiumWindowOptions,
    protected readonly around: WindowSurroundings,
  ) {
    const onMessage = (message: PageMessage, reply: Reply) => this.#hear(message, reply)
    const { origin, parcelFolder } = around
    // Without an origin the page is not linked: `send` then goes nowhere and `#hear` is not
    // called.
    this.#tell = origin ? linkPage({ session, origin, mainFrameId: id, parcelFolder, onMessage }) : () => {}
    this.on('crashed', () => (this.#state = 'crashed'))
    this.on('closed', () => (this.#state = 'closed'))
    this.#closed = new Promise((resolve) => this.on('closed', resolve))
    if (!options.popupPaths) session.on('Page.windowOpen', ({ url }) => this.emit('navigation-refused', url))
    this.#holdCloseBack()
  }

  /** Sets the page up while it waits for us, lets it run, and resolves when its document stands. */
  async load(theme: ThemeSource): Promise<void> {
    // Listens before the page may run, or a fast document could be parsed before anyone waits for
    // it.
    const loaded = new Promise((resolve) => this.session.on('Page.domContentEventFired', resolve))
    await this.setUp(theme)
    await this.session.send('Runtime.runIfWaitingForDebugger')
    // A window closed while loading fires no more document events, so its end must settle the wait
    // too.
    await Promise.race([loaded, this.#closed])
    this.watchForHangs()
  }

  /**
   * `isSetUp` resolves only if `prepare` succeeds; after a failure it stays pending, and the error
   * goes to the caller of `load`.
   */
  protected async setUp(theme: ThemeSource): Promise<void> {
    await this.prepare(theme)
    this.#noteSetUp()
  }

  /**
   * All of this must be done before `load` lets the page run, above all the bridge script, which
   * has to be registered before the first document is made.
   */
  protected async prepare(theme: ThemeSource): Promise<void> {
    const { session, options } = this
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Inspector.enable'),
      this.around.origin && this.#bridge(this.around.origin),
      options.background &&
        session.send('Emulation.setDefaultBackgroundColorOverride', { color: rgb(options.background) }),
      this.applyTheme(theme),
      this.#place(),
    ])
  }

  isClosed() {
    return this.#state === 'closed'
  }

  isCrashed() {
    return this.#state === 'crashed'
  }

  /**
   * Events for a crashed or closed window are dropped, not kept for later.
   */
  send(channel: string, payload?: unknown) {
    if (this.#state === 'open') this.#tell({ kind: 'event', channel, payload })
  }

  /**
   * Only a minimized window is restored, so a maximized one keeps its state.
   */
  async focus() {
    const { connection } = this.around
    const { bounds } = await connection.send('Browser.getWindowBounds', { windowId: this.#frameId })
    if (bounds.windowState === 'minimized') await this.#setFrame({ windowState: 'normal' })
    await connection.send('Target.activateTarget', { targetId: this.id })
  }

  async workArea(): Promise<Rectangle> {
    return (await this.session.send('Runtime.evaluate', { expression: WORK_AREA, returnByValue: true })).result.value
  }

  // CSS zoom would break layouts in viewport units. With no size given, the viewport follows the window.
  async setZoom(scale: number) {
    const metrics = { width: 0, height: 0, deviceScaleFactor: 0, mobile: false, scale }
    if (scale === 1) await this.session.send('Emulation.clearDeviceMetricsOverride')
    else await this.session.send('Emulation.setDeviceMetricsOverride', metrics)
  }

  async applyTheme(theme: ThemeSource) {
    const features = [{ name: 'prefers-color-scheme', value: theme === 'system' ? '' : theme }]
    await this.session.send('Emulation.setEmulatedMedia', { features })
  }

  /**
   * The mark is set before the command, so that a question before unloading is accepted and not
   * taken for a wish to close. The next parsed document clears it.
   */
  async reload() {
    this.isLeaving = true
    await this.session.send('Page.reload')
    if (this.isCrashed()) this.#state = 'open'
  }

  async openDevTools() {
    await this.around.connection.send('Target.openDevTools', { targetId: this.id })
  }

  async copyImage(png: Uint8Array) {
    await callInPage(this, this.around.pageScript, 'copyImage', Buffer.from(png).toString('base64'), true)
  }

  /**
   * Resolves only when 'closed' has been heard, not when the command is accepted; until then the
   * close is repeated about every second.
   */
  async destroy() {
    // The browser forgets a close that meets the start of a navigation, so it is told again.
    do {
      await this.around.connection.send('Target.closeTarget', { targetId: this.id }).catch(ignoreGone)
    } while (!(await endsWithin(CLOSE_AGAIN_MS, this.#closed)))
  }

  /**
   * The state is looked at again after the ping, since a ping also settles when the page goes
   * away, and that must not count as an answer.
   */
  async responds(withinMs: number): Promise<boolean> {
    return this.#state === 'open' && (await endsWithin(withinMs, this.#ping())) && this.#state === 'open'
  }

  #ping() {
    return this.session.send('Runtime.evaluate', { expression: '0' }).catch(ignoreGone)
  }

  /**
   * The wrapping function keeps the names of the page script out of the page's globals, while
   * `bridgeScript` still sees `desktopHost`. It runs only where `preload` returns a host.
   */
  async #bridge(origin: string) {
    const { path, chords = [], title, icon, popupPaths, bridgeScript = '' } = this.options
    const settings: PageSettings = { origin, path, chords, title, icon, popupPaths }
    const source = `(() => {\n${this.around.pageScript}
const desktopHost = desktopPage.preload(${JSON.stringify(settings)})
if (desktopHost) {\n${bridgeScript}\n}\n})()`
    await Promise.all([
      this.session.send('Runtime.addBinding', { name: SEND_BINDING }),
      this.session.send('Page.addScriptToEvaluateOnNewDocument', { source }),
    ])
  }

  /**
   * Decides what becomes of a page that asks before unloading. During a reload, or when nobody
   * listens for 'close-requested', it may go. Otherwise it is held, and the listener is told and
   * has to close the window itself.
   */
  #holdCloseBack() {
    const { session } = this
    session.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
      if (frameId === this.id && navigationType.startsWith('reload')) this.isLeaving = true
    })
    session.on('Page.domContentEventFired', () => {
      this.isLeaving = false
      if (this.isCrashed()) this.#state = 'open'
      // The engine asks before closing only after a user gesture.
      if (this.around.origin) session.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(ignoreGone)
    })
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') return
      const accept = this.isLeaving || !this.#events.hasListeners('close-requested')
      session.send('Page.handleJavaScriptDialog', { accept }).catch(ignoreGone)
      if (!accept) this.emit('close-requested', undefined)
    })
  }

  /**
   * Runs until the window is closed. A crashed page is not pinged and counts as answering, so that
   * a crash is not reported as a hang as well.
   */
  protected watchForHangs() {
    const check = async () => {
      if (this.isClosed()) return
      const ping = this.isCrashed() ? Promise.resolve() : this.#ping()
      if (!(await endsWithin(HANG_AFTER_MS, ping))) {
        this.emit('unresponsive', undefined)
        // Waits for the same ping without a limit, so one hang gives one 'unresponsive', however
        // long it lasts.
        await ping
        if (this.#state === 'open') this.emit('responsive', undefined)
      }
      setTimeout(check, PING_EVERY_MS).unref()
    }
    void check()
  }

  #hear(message: PageMessage, reply: Reply) {
    if (message.kind === 'request') void this.#answer(message, reply)
    else if (message.kind === 'key') this.emit('key', message.chord)
    else if (message.kind === 'navigation') this.emit('navigation-refused', message.address)
    else if (message.kind === 'state') {
      if (message.state === 'focused') this.focusedAt = Date.now()
      this.emit(message.state, undefined)
    } else this.#keepMinimumSize().catch(ignoreGone)
  }

  /**
   * The `id` goes back with the answer so that the page can match it to its request. A handler
   * that throws, at once or later, becomes a failure message.
   */
  async #answer({ id, channel, payload }: Extract<PageMessage, { kind: 'request' }>, reply: Reply) {
    try {
      reply({ kind: 'answer', id, value: await this.around.answer(channel, payload, this) })
    } catch (error) {
      reply({ kind: 'failure', id, message: error instanceof Error ? error.message : String(error) })
    }
  }

  /**
   * The order matters: the window number is needed by every `#setFrame`, bounds can only be set on
   * a window in the normal state, and minimizing comes last because placing would undo it.
   */
  async #place() {
    const { place, hidden } = this.options
    const { windowId } = await this.around.connection.send('Browser.getWindowForTarget', { targetId: this.id })
    this.#frameId = windowId
    if (place) {
      const { bounds, minSize } = place(await this.workArea())
      this.#minSize = minSize
      await this.#setFrame({ windowState: 'normal' })
      await this.#setFrame(bounds)
    }
    if (hidden) await this.#setFrame({ windowState: 'minimized' })
  }

  // The browser knows no minimum size, so a window made too small is put back.
  async #keepMinimumSize() {
    if (!this.#minSize) return
    const { bounds } = await this.around.connection.send('Browser.getWindowBounds', { windowId: this.#frameId })
    if (bounds.windowState !== 'normal') return
    const width = Math.max(bounds.width ?? 0, this.#minSize.width)
    const height = Math.max(bounds.height ?? 0, this.#minSize.height)
    // With a minimum of 800 by 600, a window of 700 by 650 becomes 800 by 650. One that is large
    // enough gets no command, so the correction does not set off another.
    if (width !== bounds.width || height !== bounds.height) await this.#setFrame({ width, height })
  }

  #setFrame(bounds: Partial<Rectangle> | { windowState: 'normal' | 'minimized' }) {
    return this.around.connection.send('Browser.setWindowBounds', { windowId: this.#frameId, bounds })
  }
}

/**
 * Expects "#" and six hex digits: "#1e90ff" gives r 30, g 144, b 255.
 */
function rgb(hex: string) {
  const value = Number.parseInt(hex.slice(1), 16)
  return { r: value >> 16, g: (value >> 8) & 255, b: value & 255 }
}
