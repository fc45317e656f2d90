/*
 * Starts a browser process and builds on it the `Desktop` object that the application works with.
 * Windows come from the opener, requests from their pages reach `answer` and are passed on by
 * channel to what `handle` registered, and network requests go through the interception to
 * `serve`. Two sets hold the open windows and decide which one is active and when the last has
 * gone. The interception and the clipboard permission are awaited before the object is returned,
 * so that no window can be opened through it earlier.
 */
import { createEmitter } from '../emitter'
import { PAGE_ORIGIN } from '../origin'
import { createSystemShell } from '../system/shell'
import type {
  Desktop,
  DesktopEvents,
  PageServer,
  RequestHandler,
  SiteWindow,
  ThemeSource,
  WindowOptions,
} from '../types'
import { type BrowserOptions, startBrowser } from './browser'
import { ChromiumWindow, type WindowSurroundings } from './chromium-window'
import { BOX_PAGE, BOX_PAGE_PATH, createDialogs } from './dialogs'
import { interceptRequests } from './interception'
import { parcelFolderOf } from './parcels'
import { ignoreGone } from './patience'
import { type ChromiumServicesOptions, createChromiumServices } from './services'
import { ChromiumSiteWindow } from './site-window'
import { startWindowOpener } from './window-opener'

interface ChromiumDesktopOptions extends BrowserOptions, ChromiumServicesOptions {
  serve: PageServer
  /** Schemes of addresses that `serve` answers besides: for pictures and media, not for `fetch`. */
  schemes?: string[]
  /** False: paths to save to are asked for inside the window, even where the system has a chooser. */
  useSystemChoosers: boolean
}

export async function startChromiumDesktop(options: ChromiumDesktopOptions): Promise<Desktop> {
  const { pageScript, credentials, useSystemChoosers } = options
  const services = createChromiumServices(options)
  const events = createEmitter<DesktopEvents>()
  const handlers = new Map<string, RequestHandler>()
  const windows = new Set<ChromiumWindow>()
  const webWindows = new Set<ChromiumSiteWindow>()
  let theme: ThemeSource = 'system'
  // Set by `stop` and not reset: it keeps an end that was asked for from being announced as
  // 'browser-exited' or 'window-all-closed'.
  let stopping = false

  const browser = await startBrowser(options)
  const { connection } = browser
  const origin = PAGE_ORIGIN
  const surroundings: WindowSurroundings = {
    connection,
    origin,
    pageScript,
    parcelFolder: parcelFolderOf(options.profileDir),
    // The handler is looked up for each request, so a channel may be registered after its window
    // has opened. The error for an unknown channel goes back to the page as a failure message,
    // through the window's `#answer`.
    answer(channel, payload, sender) {
      const handler = handlers.get(channel)
      if (!handler) throw new Error(`No handler for ${channel}`)
      return handler(payload, sender)
    },
  }
  const opener = await startWindowOpener(browser, {
    addressOf: ({ path }: WindowOptions) => origin + path,
    createWindow: (id, session, windowOptions) => new ChromiumWindow(id, session, windowOptions, surroundings),
  })
  await interceptRequests({
    connection,
    origin,
    schemes: options.schemes ?? [],
    // The box page is answered ahead of `options.serve`, so the application's own server does not
    // see requests for that path.
    serve: async (request) => (request.url.pathname === BOX_PAGE_PATH ? BOX_PAGE : options.serve(request)),
    windowOfFrame: opener.windowOfFrame,
  })
  await connection.send('Browser.setPermission', { origin, permission: { name: 'clipboard-read' }, setting: 'granted' })
  // Judged when the pipe closes: by the time the process has ended, its closed windows may have led to a `stop`.
  void connection.closed.then(async () => stopping || events.emit('browser-exited', await browser.exited))

  // The window leaves its group before both sets are counted. With one window in each set, closing
  // the first emits nothing and closing the second emits 'window-all-closed'.
  function adoptInto<Window extends ChromiumWindow>(group: Set<Window>, window: Window) {
    group.add(window)
    window.on('closed', () => {
      group.delete(window)
      if (!windows.size && !webWindows.size && !stopping) events.emit('window-all-closed', undefined)
    })
  }
  const adopt = (window: ChromiumWindow) => adoptInto(windows, window)
  // Windows focused at 0, 500 and 300 give the second one. Undefined when none is open.
  const activeWindow = () => [...windows, ...webWindows].sort((a, b) => b.focusedAt - a.focusedAt)[0]

  return {
    on: events.on,
    windows: () => [...windows],
    activeWindow,
    openWindow: (windowOptions) => opener.open(windowOptions, theme, adopt),
    async openWebWindow(partition, { popupPaths, onOpened: tell, ...site }) {
      const onOpened = (window: SiteWindow) => {
        if (window instanceof ChromiumSiteWindow) adoptInto(webWindows, window)
        tell(window)
      }
      const window = await services
        .partition(partition)
        .openWindow({ ...site, popups: { paths: popupPaths, onOpened } })
      onOpened(window)
      return window
    },
    webWindows: () => [...webWindows],
    handle: (channel, handler) => void handlers.set(channel, handler),
    setTheme(source) {
      if (source === theme) return
      theme = source
      services.setTheme(source)
      for (const window of windows) window.applyTheme(source).catch(ignoreGone)
    },
    dialogs: createDialogs({
      pageScript,
      useSystemChoosers,
      activeWindow,
      // Without `adopt` the box window stays out of `windows`: it does not become the active
      // window, and its closing does not count as the last.
      openBoxWindow: (windowOptions) => opener.open(windowOptions, theme),
    }),
    shell: createSystemShell(),
    partition: services.partition,
    renderHtml: services.renderHtml,
    credentials,
    async stop() {
      stopping = true
      await Promise.all([services.stop(), browser.stop()])
    },
  }
}
