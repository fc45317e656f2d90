import type { Protocol } from 'devtools-protocol'
import type { ThemeSource } from '../types'
import type { Browser } from './browser'
import type { ChromiumWindow } from './chromium-window'
import { endsWithin, ignoreGone } from './patience'
import type { Session } from './protocol'

const OPEN_LIMIT_MS = 60_000

interface WindowMaker<Options, Window> {
  addressOf(options: Options): string
  createWindow(id: string, session: Session, options: Options): Window
  /** A window that the page of another has opened, and that loads when it is told to. Without one it is closed. */
  createPopup?(id: string, session: Session, opener: Window): Window | undefined
}

interface WindowOpener<Options, Window> {
  /**
   * The window with this main frame, once it is set up. Its document has to wait for that: the engine says of a new page
   * that it waits for us, and loads it all the same. On a busy machine it would come up without its way to the host.
   */
  windowOfFrame(frameId: string): Promise<Window | undefined>
  /** `onCreated` runs before the page does, so that no request comes from a window that nobody knows. */
  open(options: Options, theme: ThemeSource, onCreated?: (window: Window) => void): Promise<Window>
}

/**
 * Takes every new page of the browser in hand: the one that was asked for becomes a window, and so does a popup that may
 * open. Any other is closed.
 */
export async function startWindowOpener<Options, Window extends ChromiumWindow>(
  browser: Browser,
  { addressOf, createWindow, createPopup }: WindowMaker<Options, Window>,
): Promise<WindowOpener<Options, Window>> {
  const { connection } = browser
  const windows = new Map<string, Window>()
  let expecting: ((page: Protocol.Target.AttachedToTargetEvent) => void) | undefined
  let lastOpening: Promise<unknown> = Promise.resolve()

  function closed(id = '') {
    const window = windows.get(id)
    windows.delete(id)
    window?.emit('closed', undefined)
  }

  connection.on('Target.attachedToTarget', (page) => {
    const { targetId, openerId, url } = page.targetInfo
    if (expecting && !openerId) return expecting(page)
    const opener = windows.get(openerId ?? '')
    const popup = opener && createPopup?.(targetId, connection.session(page.sessionId), opener)
    if (popup) return void windows.set(targetId, popup)
    // It must run before it can close, or its opener hangs.
    connection.session(page.sessionId).send('Runtime.runIfWaitingForDebugger').catch(ignoreGone)
    if (!url.startsWith('devtools:')) connection.send('Target.closeTarget', { targetId }).catch(ignoreGone)
  })
  connection.on('Target.detachedFromTarget', ({ targetId }) => closed(targetId))
  connection.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
    windows.get(targetId)?.emit('crashed', { reason: status.replaceAll(' ', '-'), exitCode: errorCode })
  })
  void connection.closed.then(() => [...windows.keys()].forEach(closed))

  const pages = [{ type: 'page' }, { exclude: true }]
  await connection.send('Target.setDiscoverTargets', { discover: true, filter: pages })
  await connection.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: pages,
  })

  async function create(options: Options): Promise<Window> {
    const created = new Promise<Window>((resolve, reject) => {
      expecting = ({ sessionId, targetInfo: { targetId } }) => {
        expecting = undefined
        const window = createWindow(targetId, connection.session(sessionId), options)
        windows.set(targetId, window)
        resolve(window)
      }
      browser.launchWindow(addressOf(options)).catch(reject)
    })
    const inTime = await endsWithin(OPEN_LIMIT_MS, created)
    expecting = undefined
    if (!inTime) throw new Error('浏览器没有打开窗口')
    return created
  }

  return {
    async windowOfFrame(frameId) {
      const window = windows.get(frameId)
      await window?.isSetUp
      return window
    },
    async open(options, theme, onCreated) {
      // One at a time, since a new page does not say who asked for it.
      const opening = lastOpening.then(() => create(options))
      lastOpening = opening.catch(() => {})
      const window = await opening
      onCreated?.(window)
      const loading = window.load(theme)
      if (!(await endsWithin(OPEN_LIMIT_MS, loading))) throw new Error('窗口的页面没有载入')
      await loading
      return window
    },
  }
}
