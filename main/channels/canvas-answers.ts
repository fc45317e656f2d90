import { REQUEST_CHANNELS, type RequestMember } from '@shared/channels'
import { answerRequest } from './envelope'
import type { ChannelHandler, ChannelSender, HostChannels } from './types'

/** The canvas window reaches the channels of its group, and learns of no other whether it exists. */
export function createCanvasAnswers() {
  const answers = new Map<string, (request: unknown, sender: ChannelSender) => Promise<unknown>>()
  const answerCanvas: HostChannels['answerCanvas'] = async (channel, request, windowId) =>
    answers.get(channel)?.(request, { windowId }) ?? { success: false, error: '砚舟画布 请求来源无效' }
  return {
    answerCanvas,
    admit<M extends RequestMember>(member: M, handler: ChannelHandler<M>) {
      const { name, sender } = REQUEST_CHANNELS[member]
      if (sender !== 'own-page-or-canvas') return
      answers.set(name, (request, from) => answerRequest(member, handler, request, from))
    },
  }
}
