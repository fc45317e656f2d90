import { collectGarbageSoon } from '../system/collect-garbage'
import {
  createPieceJoiner,
  type HostMessage,
  type PageMessage,
  RECEIVE_FUNCTION,
  SEND_BINDING,
  toPieces,
} from '../wire'
import { sendParcel } from './parcels'
import { ignoreGone } from './patience'
import type { Session } from './protocol'

const PARCEL_FROM_UNITS = 256 * 1024
/** As long as a whole library. */
const LITTER_FROM_UNITS = 4 * 1024 * 1024

export type Reply = (message: HostMessage) => void

interface LinkOptions {
  session: Session
  origin: string
  mainFrameId: string
  parcelFolder: string
  /** `reply` reaches the document that spoke, and no later one. */
  onMessage(message: PageMessage, reply: Reply): void
}

/** The line to a window's page. It hears and tells the main frame of our own origin, in its default world, only. */
export function linkPage({ session, origin, mainFrameId, parcelFolder, onMessage }: LinkOptions): Reply {
  let page: { contextId: number; join: (piece: string) => PageMessage | undefined; reply: Reply } | undefined

  function replyTo(uniqueContextId: string): Reply {
    let lastSent = Promise.resolve()

    function sendThroughPipe(text: string) {
      for (const piece of toPieces(text)) {
        // Text rather than a literal, in which a "__proto__" key would set the prototype.
        const expression = `${RECEIVE_FUNCTION}(${JSON.stringify(piece)})`
        session.send('Runtime.evaluate', { uniqueContextId, expression, silent: true }).catch(ignoreGone)
      }
    }

    async function send(text: string) {
      if (text.length < PARCEL_FROM_UNITS) return sendThroughPipe(text)
      // On a full disk the slow way still works.
      await sendParcel(session, uniqueContextId, parcelFolder, text).catch(() => sendThroughPipe(text))
      if (text.length >= LITTER_FROM_UNITS) collectGarbageSoon()
    }

    return (message) => {
      const text = JSON.stringify(message)
      // No message overtakes a parcel.
      lastSent = lastSent.then(() => send(text))
    }
  }

  session.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.auxData?.frameId !== mainFrameId || !context.auxData.isDefault) return
    const isOurs = context.origin === origin
    page = isOurs ? { contextId: context.id, join: createPieceJoiner(), reply: replyTo(context.uniqueId) } : undefined
  })
  session.on('Runtime.executionContextsCleared', () => (page = undefined))
  session.on('Inspector.targetCrashed', () => (page = undefined))
  session.on('Runtime.bindingCalled', ({ name, executionContextId, payload }) => {
    if (name !== SEND_BINDING || executionContextId !== page?.contextId) return
    const message = page.join(payload)
    if (message) onMessage(message, page.reply)
  })
  return (message) => page?.reply(message)
}
