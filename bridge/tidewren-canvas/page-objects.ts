/*
 * Builds the two frozen objects through which the canvas page talks to the host. Requests go
 * through `ask` and come back as envelopes; those whose content the page composes are first
 * reduced to a JSON copy. Backend states take the other way, from the host's event to the page's
 * listener.
 */
import type { PageHost } from '@desktop/wire'
import type { CanvasBootstrapRequest, CanvasTaskRequest } from '@shared/canvas/requests'
import type { VqCanvasEvent } from '@shared/canvas/session'
import { canvasEvents } from '@shared/channels/canvas'
import type { AskHost } from './ask-host'

/** Only plain data goes to the host. */
const jsonCopy = <T>(value: T): T => (value == null ? value : JSON.parse(JSON.stringify(value)))

/** What the canvas page finds on its window. */
export function createPageObjects(ask: AskHost, host: PageHost) {
  const vqCanvas = {
    // Copying through JSON drops functions and undefined members, and throws on a cycle before
    // anything is sent.
    bootstrap: (request: CanvasBootstrapRequest) => ask('bootstrapVqCanvas', jsonCopy(request)),
    submitTask: (request: CanvasTaskRequest) => ask('submitVqCanvasTask', jsonCopy(request)),
    getStatus: () => ask('getVqCanvasStatus'),
    jimengLocal: Object.freeze({
      getStatus: () => ask('getVqCanvasJimengStatus'),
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
        // Events of other types never reach the listener, and `starting` is passed on as
        // `reconnecting`.
        if (event.type === 'state') listener(event.state === 'starting' ? 'reconnecting' : event.state)
      }),
  }
  // Each object is frozen by itself, the nested one included, since freezing does not reach
  // inward.
  return { vqCanvas: Object.freeze(vqCanvas), tidewrenDesktop: Object.freeze(tidewrenDesktop) }
}
