/*
 * Sets up the page's end of the bridge to the host. `preload` takes the binding away from the
 * global object, decides whether this document may use it, and wires keys, window manners and
 * requests to the same `tell`. Outgoing messages are cut into pieces; incoming ones are joined in
 * `receive` and go either to channel listeners or to the request that waits under their id.
 */
import {
  createPieceJoiner,
  type HostMessage,
  type PageHost,
  type PageMessage,
  type PageSettings,
  RECEIVE_FUNCTION,
  SEND_BINDING,
  toPieces,
} from '../wire'
import { guardKeys } from './keys'
import { behaveAsWindow } from './window-manners'

/** Runs in every document before its own scripts. Only the window's own page gets the way to the host. */
export function preload(settings: PageSettings): PageHost | undefined {
  const binding: ((piece: string) => void) | undefined = Reflect.get(globalThis, SEND_BINDING)
  // Removed before the check below, so that frames and foreign pages lose it as well.
  Reflect.deleteProperty(globalThis, SEND_BINDING)
  // When the settings name no path, any page of the origin counts as the window's own.
  const isOwnPage = location.origin === settings.origin && location.pathname === (settings.path ?? location.pathname)
  if (!binding || window !== top || !isOwnPage) return undefined

  const tell = (message: PageMessage) => {
    for (const piece of toPieces(JSON.stringify(message))) binding(piece)
  }
  guardKeys(settings.chords, (chord) => tell({ kind: 'key', chord }))
  behaveAsWindow(settings, tell)
  return connect(tell)
}

function connect(tell: (message: PageMessage) => void): PageHost {
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  const listeners = new Map<string, Set<(payload: unknown) => void>>()
  const join = createPieceJoiner<HostMessage>()
  let lastId = 0

  function dispatch(channel: string, payload: unknown) {
    // Goes over a copy, so listeners may unsubscribe while it runs. An error in one is reported
    // and the others still get the payload.
    for (const listener of [...(listeners.get(channel) ?? [])]) {
      try {
        listener(payload)
      } catch (error) {
        reportError(error)
      }
    }
  }

  function receive(piece: string) {
    const message = join(piece)
    // A piece that does not complete a message ends here.
    if (!message) return
    if (message.kind === 'event') return dispatch(message.channel, message.payload)
    const call = waiting.get(message.id)
    // An id is settled once; a later answer with the same id finds no call and is ignored.
    waiting.delete(message.id)
    if (message.kind === 'answer') call?.resolve(message.value)
    else call?.reject(new Error(message.message))
  }
  // Defined without further flags, the property is read-only and cannot be deleted, so page
  // scripts cannot replace it.
  Object.defineProperty(globalThis, RECEIVE_FUNCTION, { value: receive })

  return {
    invoke: (channel, payload) =>
      new Promise((resolve, reject) => {
        // Ids start at 1 and tie each answer to its request, so answers may come back in any
        // order.
        const id = ++lastId
        tell({ kind: 'request', id, channel, payload })
        waiting.set(id, { resolve, reject })
      }),
    on(channel, listener) {
      const known = listeners.get(channel) ?? new Set()
      listeners.set(channel, known.add(listener))
      return () => void known.delete(listener)
    },
    listenerCount: (channel) => listeners.get(channel)?.size ?? 0,
  }
}
