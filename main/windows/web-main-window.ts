import type { SiteWindow } from '@desktop/types'
import type { Host } from '@main/app/host'
import { WEB_ORIGIN_PARTITION, webOriginOptions } from '@main/app/web-origin'
import { passingWebAddress } from '@main/support/local-cloud-key'
import { logError } from '@main/support/log-error'
import {
  CAPABILITIES_ARGUMENT,
  LOOPBACK_ARGUMENT,
  type VqDesktopCapabilities,
} from '@shared/external-jobs/desktop-bridge'
import { placeMainWindow } from './placement'

/** The canvas page of the web edition, which opens in a window of its own. */
const CANVAS_PATHS = ['', '/vq-web'].flatMap((base) =>
  ['/canvas', '/canvas/', '/canvas/index.html'].map((path) => base + path),
)

export interface WebMainWindowOptions extends Pick<Host, 'desktop' | 'channels' | 'windows' | 'env'> {
  origin: string
  /** The script that gives its pages their bridge. */
  loadBridgeScript(): Promise<string>
  /** Read anew for every window. */
  getCapabilities(): VqDesktopCapabilities | undefined
  /** Told of the window, and of each that its pages open. */
  onOpened(window: SiteWindow): void
}

/** As a page of the browser edition's own: on a cloud of this machine the author needs the key to make an account. */
function entranceOf(origin: string, { PLOTVANE_CLOUD_URL = '' }: NodeJS.ProcessEnv): string {
  const isLocalCloud = URL.canParse(PLOTVANE_CLOUD_URL) && new URL(PLOTVANE_CLOUD_URL).origin === origin
  return isLocalCloud && origin.startsWith('http:') ? passingWebAddress(origin) : `${origin}/`
}

function bridgeArguments(origin: string, capabilities?: VqDesktopCapabilities): string[] {
  return [
    ...(origin.startsWith('http:') ? [LOOPBACK_ARGUMENT + origin] : []),
    ...(capabilities ? [CAPABILITIES_ARGUMENT + encodeURIComponent(JSON.stringify(capabilities))] : []),
  ]
}

/** The main window on the web edition. Its pages stay on their origin and see of the host what their bridge offers. */
export async function openWebMainWindow(options: WebMainWindowOptions): Promise<SiteWindow> {
  const { desktop, channels, windows, env, origin, loadBridgeScript, getCapabilities, onOpened } = options
  const bridge = await loadBridgeScript()
  const { allowedOrigins } = webOriginOptions(origin)
  const settings = { argv: bridgeArguments(origin, getCapabilities()), allowedOrigins }
  return desktop.openWebWindow(WEB_ORIGIN_PARTITION, {
    address: entranceOf(origin, env),
    background: '#f8f7f4',
    place: placeMainWindow,
    chords: windows.toggleChords,
    mayNavigate: (address) => address.origin === origin && !address.username && !address.password,
    popupPaths: CANVAS_PATHS,
    bridge: {
      origin,
      script: `const vqDesktopWindow = ${JSON.stringify(settings)};${bridge}`,
      answer: channels.answerWebPage,
    },
    onOpened(window) {
      window.on('load-failed', ({ code }) => logError('[plan-a] Failed to load web app:', code))
      onOpened(window)
    },
  })
}
