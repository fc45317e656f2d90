// The canvas window's bridge script. The desktop layer runs it before the page's own scripts, in the canvas page only.
import type { PageHost } from '@desktop/wire'
import type { CanvasBalanceState } from '@shared/canvas/balance'
import type { CanvasBootstrapRequest, CanvasTaskRequest } from '@shared/canvas/requests'
import type { VqCanvasEvent } from '@shared/canvas/session'
import { CANVAS_BALANCE_EVENT, canvasEvents } from '@shared/channels/canvas'
import { type AskHost, createAskHost } from './ask-host'
import { installBalanceCard } from './balance-card'
import { installVqCanvasBranding } from './branding'
import { installPerformanceSampling } from './performance'
import { installLocalMediaSettingsNavigation } from './settings-navigation'
import { watchTidewrenSettings } from './settings-watcher'

/** Only plain data goes to the host. */
const jsonCopy = <T>(value: T): T => (value == null ? value : JSON.parse(JSON.stringify(value)))

/** What the canvas page finds on its window. */
function createPageObjects(ask: AskHost, host: PageHost) {
  // Each call resolves to the host's envelope, so the page has to look at `success` instead of
  // catching a rejected request.
  const vqCanvas = {
    bootstrap: (request: CanvasBootstrapRequest) => ask('bootstrapVqCanvas', jsonCopy(request)),
    submitTask: (request: CanvasTaskRequest) => ask('submitVqCanvasTask', jsonCopy(request)),
    getStatus: () => ask('getVqCanvasStatus'),
    jimengLocal: Object.freeze({
      getStatus: () => ask('getVqCanvasJimengStatus'),
      // The page passes a bare string; the channel takes an object.
      saveAndValidate: (sessionId: string) => ask('saveAndValidateVqCanvasJimeng', { sessionId }),
      validate: () => ask('validateVqCanvasJimeng'),
      clear: () => ask('clearVqCanvasJimeng'),
    }),
  }
  const tidewrenDesktop = {
    showItemInFolder: (path: string) => ask('showVqCanvasItemInFolder', path),
    /** Answers the function that ends the subscription. */
    onBackendState: (listener: (state: string) => void) =>
      host.on(canvasEvents.onVqCanvasEvent.name, (payload) => {
        const event = payload as VqCanvasEvent
        // Other kinds of event on this channel are dropped. The state `starting` reaches the page
        // as `reconnecting`, the others under their own names.
        if (event.type === 'state') listener(event.state === 'starting' ? 'reconnecting' : event.state)
      }),
  }
  // Freezing is shallow, which is why `jimengLocal` is frozen on its own above.
  return { vqCanvas: Object.freeze(vqCanvas), tidewrenDesktop: Object.freeze(tidewrenDesktop) }
}

declare const desktopHost: PageHost

/**
 * The page's objects and the installers below share this one function.
 */
const ask = createAskHost(desktopHost)
// The object's keys become the names on the window. Properties defined this way are neither
// writable nor configurable, so a page script can neither reassign nor delete them.
for (const [name, value] of Object.entries(createPageObjects(ask, desktopHost))) {
  Object.defineProperty(globalThis, name, { value, enumerable: true })
}
// These calls are made before the page has been parsed. Branding, settings navigation and the
// balance card put off their work on the document until it is ready, while sampling listens from
// the start.
installVqCanvasBranding()
watchTidewrenSettings(ask)
installLocalMediaSettingsNavigation(ask)
installPerformanceSampling(ask)
// The result of `on` is handed back, because the card calls it on `pagehide` to end the
// subscription.
installBalanceCard(ask, (listener) =>
  desktopHost.on(CANVAS_BALANCE_EVENT, (state) => listener(state as CanvasBalanceState)),
)
