import { REQUEST_CHANNELS, type RequestMember, type SenderGroup } from '@shared/channels'
import { answerRequest } from './envelope'
import type { BareHandler, ChannelHandler, ChannelSender, HostChannels, RequestingPage } from './types'

type Answer = (request: unknown, sender: ChannelSender) => Promise<unknown>

/**
 * The canvas window and the windows on the web origin reach the channels of their groups, and learn of no other whether
 * it exists.
 */
export function createGuestAnswers() {
  const groups: Record<Exclude<SenderGroup, 'own-page'>, Map<string, Answer>> = {
    'own-page-or-canvas': new Map(),
    'own-page-or-web-origin': new Map(),
  }
  const bareHandlers = new Map<string, BareHandler>()

  const answerCanvas: HostChannels['answerCanvas'] = async (channel, request, windowId) =>
    groups['own-page-or-canvas'].get(channel)?.(request, { windowId }) ?? {
      success: false,
      error: '砚舟画布 请求来源无效',
    }

  /** A window hears its main frame alone, so that is who asks. */
  async function answerBare(channel: string, request: unknown, page: RequestingPage): Promise<unknown> {
    const handler = bareHandlers.get(channel)
    if (!handler) throw new Error(`No handler for ${channel}`)
    return handler(request, { page, frame: { isMainFrame: true, address: page.address() } })
  }

  const answerWebPage: HostChannels['answerWebPage'] = async (channel, request, window) =>
    groups['own-page-or-web-origin'].get(channel)?.(request, { windowId: window.id }) ??
    answerBare(channel, request, window)

  return {
    answerCanvas,
    answerBare,
    answerWebPage,
    admit<M extends RequestMember>(member: M, handler: ChannelHandler<M>) {
      const { name, sender } = REQUEST_CHANNELS[member]
      if (sender === 'own-page') return
      groups[sender].set(name, (request, from) => answerRequest(member, handler, request, from))
    },
    handleBare(channel: string, handler: BareHandler) {
      bareHandlers.set(channel, handler)
      return () => void bareHandlers.delete(channel)
    },
  }
}
