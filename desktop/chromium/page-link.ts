import {
  createPieceJoiner,
  type HostMessage,
  type PageMessage,
  RECEIVE_FUNCTION,
  SEND_BINDING,
  toPieces,
} from '../wire'
import { ignoreGone } from './patience'
import type { Session } from './protocol'

export type Reply = (message: HostMessage) => void

interface LinkOptions {
  session: Session
  origin: string
  mainFrameId: string
  /** `reply` reaches the document that spoke, and no later one. */
  onMessage(message: PageMessage, reply: Reply): void
}

/** The line to a window's page. It hears and tells the main frame of our own origin, in its default world, only. */
export function linkPage({ session, origin, mainFrameId, onMessage }: LinkOptions): Reply {
  let page: { contextId: number; join: (piece: string) => PageMessage | undefined; reply: Reply } | undefined

  const replyTo = (uniqueContextId: string) => (message: HostMessage) => {
    for (const piece of toPieces(message)) {
      // Text rather than a literal, in which a "__proto__" key would set the prototype.
      const expression = `${RECEIVE_FUNCTION}(${JSON.stringify(piece)})`
      session.send('Runtime.evaluate', { uniqueContextId, expression, silent: true }).catch(ignoreGone)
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
