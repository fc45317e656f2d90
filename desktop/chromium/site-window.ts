/*
 * Drives a window on an outside site through its session, and tells its owner how each navigation
 * ends. `load` sets the window up while the page is still held and lets it run afterwards. From
 * then on the browser's events keep the address current, and `mayShow` goes by that address when
 * it judges where a popup may go.
 */
import type { SiteWindow, SiteWindowOptions, ThemeSource } from '../types'
import { mayPopUp } from '../wire'
import { callPageFunction } from './call-page-function'
import { ChromiumWindow, type WindowSurroundings } from './chromium-window'
import { ignoreGone } from './patience'
import type { Session } from './protocol'

const WORLD = 'desktop'

/** A window on an outside site. What the layer does in its page runs in a world that the page cannot reach. */
export class ChromiumSiteWindow extends ChromiumWindow implements SiteWindow {
  #address = ''
  #isErrorPage = false
  /**
   * A failed load shows in two events: first the reason, then the navigation to an error page. The
   * reason waits here in between, and is reset after each navigation of the main frame so that a
   * later failure does not report it.
   */
  #lastFault = 'ERR_FAILED'
  #titleScript?: string

  constructor(
    id: string,
    session: Session,
    readonly site: SiteWindowOptions,
    readonly userAgent: string | undefined,
    around: Omit<WindowSurroundings, 'origin' | 'answer'>,
    readonly isPopup = false,
  ) {
    const { place, hidden, background, chords, bridge, popups } = site
    super(
      id,
      session,
      { place, hidden, background, chords, bridgeScript: bridge?.script, popupPaths: popups?.paths },
      {
        ...around,
        origin: bridge?.origin,
        answer: (channel, payload) => bridge?.answer(channel, payload, this),
      },
    )
    this.#followPage()
  }

  /** Resolves before the page begins to load, so that whoever opened the window hears everything. */
  override async load(theme: ThemeSource) {
    await this.setUp(theme)
    // Promise callbacks that are due run before this one, so code that awaits `load` can add its
    // listeners first.
    setImmediate(() => {
      this.session.send('Runtime.runIfWaitingForDebugger').catch(ignoreGone)
      this.watchForHangs()
    })
  }

  address() {
    return this.#address
  }

  /** A popup begins with a page that may open in one. From then on it stays on its site like any other window. */
  mayShow(address: URL): boolean {
    const { bridge, popups, mayNavigate } = this.site
    if (!this.isBlankPopup()) return mayNavigate(address)
    return mayPopUp(address, { origin: bridge?.origin ?? '', popupPaths: popups?.paths })
  }

  isBlankPopup(): boolean {
    // The address changes only when a navigation has taken place, so a popup's first request is
    // still judged as that of a blank one.
    return this.isPopup && (!this.#address || this.#address === 'about:blank')
  }

  navigate(url: string) {
    this.isLeaving = true
    this.session.send('Page.navigate', { url }).catch(ignoreGone)
  }

  async setTitle(title: string) {
    const identifier = this.#titleScript
    // A registered script runs in every new document, so the earlier one has to go or both titles
    // would be held.
    if (identifier) await this.session.send('Page.removeScriptToEvaluateOnNewDocument', { identifier })
    // The line breaks in `source` keep a bundle that ends in a line comment from swallowing the
    // call. `runImmediately` covers the document that is already there.
    const script = await this.session.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `(() => {\n${this.around.pageScript}\ndesktopPage.holdTitle(${JSON.stringify(title)})\n})()`,
      worldName: WORLD,
      runImmediately: true,
    })
    this.#titleScript = script.identifier
  }

  callFunction(source: string, ...args: unknown[]) {
    return callPageFunction(this.session, source, args)
  }

  protected override async prepare(theme: ThemeSource) {
    const { session, userAgent } = this
    // `Network.loadingFailed` comes only after `Network.enable`; the sizes of 0 spare the browser
    // from buffering response bodies. Where there is no user agent or title, the list holds a
    // plain value, which `Promise.all` lets through.
    await Promise.all([
      super.prepare(theme),
      session.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }),
      userAgent && session.send('Emulation.setUserAgentOverride', { userAgent }),
      this.site.title !== undefined && this.setTitle(this.site.title),
    ])
  }

  #followPage() {
    const { session } = this
    session.on('Network.loadingFailed', ({ type, errorText, canceled }) => {
      if (type !== 'Document') return
      this.#lastFault = errorText.replace('net::', '')
      // The old page stays.
      if (canceled) this.isLeaving = false
    })
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return
      // On an error page `unreachableUrl` is the address that failed, which is the one to report.
      this.#address = frame.unreachableUrl ?? frame.url
      this.#isErrorPage = frame.unreachableUrl !== undefined
      if (this.#isErrorPage) this.emit('load-failed', { address: this.#address, code: this.#lastFault })
      this.#lastFault = 'ERR_FAILED'
    })
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId !== this.id) return
      this.isLeaving = false
      this.#address = url
      this.emit('navigated-in-page', url)
    })
    session.on('Page.loadEventFired', () => {
      // Error pages fire this event too, and have been told as `load-failed` already.
      if (!this.#isErrorPage) this.emit('loaded', undefined)
    })
  }
}
