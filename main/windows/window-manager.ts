import { PAGE_ORIGIN } from '@desktop/origin'
import type { AppWindow } from '@desktop/types'
import type { Host } from '@main/app/host'
import type { LifecycleRunner } from '@main/app/lifecycle'
import { APP_VERSION, PRODUCT_NAME } from '@main/support/installation'
import { logError } from '@main/support/log-error'
import { createCrashWatch } from './crash-watch'
import { ICON_PATH } from './interface-files'
import { createPageFlush } from './page-flush'
import { placeMainWindow } from './placement'
import type { WebMainWindowOptions } from './web-main-window'

interface WindowManager {
  /** Opens the main window, or brings the open one forward. */
  createMainWindow(): Promise<AppWindow>
  /** Has every page save what it holds. False when one could not and the user chose to stay. */
  flushAllPages(): Promise<boolean>
}

interface WindowManagerOptions
  extends Pick<Host, 'desktop' | 'channels' | 'windows' | 'recordAppCrashEvent' | 'env' | 'webOrigin'> {
  lifecycle: Pick<LifecycleRunner, 'flush'>
  getWebCapabilities: WebMainWindowOptions['getCapabilities']
  bridgeScript: string
  /** For the pages of a web origin. */
  loadWebBridgeScript: WebMainWindowOptions['loadBridgeScript']
  withDevTools?: boolean
}

export function createWindowManager(options: WindowManagerOptions): WindowManager {
  const { desktop, channels, windows, lifecycle, recordAppCrashEvent, bridgeScript, webOrigin, withDevTools } = options
  const flushPage = createPageFlush(channels, desktop.dialogs, lifecycle.flush)
  const watchForCrashes = createCrashWatch(desktop.dialogs, recordAppCrashEvent)
  let mainWindow: AppWindow | undefined
  let opening: Promise<AppWindow> | undefined

  function openOutside(address: string) {
    if (address.startsWith(`${PAGE_ORIGIN}/`)) return
    desktop.shell.openExternal(address).catch((error) => logError('[app] a link was not opened:', error))
  }

  async function closeWhenSaved(window: AppWindow) {
    if ((await windows.closeSecondaryWindow()) && (await flushPage(window))) await window.destroy()
  }

  function follow(window: AppWindow) {
    watchForCrashes(window)
    windows.bindWindowToggleShortcut(window)
    window.on('navigation-refused', openOutside)
  }

  /** It keeps what it has not saved by itself, so nothing holds its closing back. */
  async function openOnWeb(origin: string): Promise<AppWindow> {
    const { getWebCapabilities: getCapabilities, loadWebBridgeScript: loadBridgeScript } = options
    const { openWebMainWindow } = await import('./web-main-window')
    return openWebMainWindow({ ...options, origin, getCapabilities, loadBridgeScript, onOpened: follow })
  }

  async function openInterface(): Promise<AppWindow> {
    const window = await desktop.openWindow({
      path: '/',
      title: `${PRODUCT_NAME} v${APP_VERSION}`,
      icon: ICON_PATH,
      background: '#f8f7f4',
      place: placeMainWindow,
      chords: windows.toggleChords,
      bridgeScript,
    })
    follow(window)
    window.on('close-requested', () => void closeWhenSaved(window))
    if (withDevTools) await window.openDevTools().catch((error) => logError('[renderer] no developer tools:', error))
    return window
  }

  async function open(): Promise<AppWindow> {
    mainWindow = await (webOrigin ? openOnWeb(webOrigin) : openInterface())
    return mainWindow
  }

  return {
    async createMainWindow() {
      if (!mainWindow || mainWindow.isClosed()) return (opening ??= open().finally(() => (opening = undefined)))
      // Whoever has put the reload off gets it by starting the studio again.
      if (mainWindow.isCrashed()) await mainWindow.reload()
      await mainWindow.focus()
      return mainWindow
    },
    async flushAllPages() {
      return (await Promise.all(desktop.windows().map(flushPage))).every(Boolean)
    },
  }
}
