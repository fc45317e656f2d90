import type { Desktop } from '@desktop/types'
import { HOST_EVENTS, REQUEST_CHANNELS, type RequestMember } from '@shared/channels'
import { createCanvasAnswers } from './canvas-answers'
import { answerRequest } from './envelope'
import type { HostChannels } from './types'

/**
 * The channel table, served over the desktop layer. Its handlers hear the studio's own page and no other sender:
 * no frame, popup or foreign page gets as far as that. What the canvas window sends comes through `answerCanvas`.
 */
export function createHostChannels(desktop: Pick<Desktop, 'handle' | 'windows'>): HostChannels {
  const handled = new Set<RequestMember>()
  const canvas = createCanvasAnswers()
  return {
    handle(member, handler) {
      const { name } = REQUEST_CHANNELS[member]
      if (handled.has(member)) throw new Error(`${name} has two handlers`)
      handled.add(member)
      canvas.admit(member, handler)
      desktop.handle(name, (request, window) => answerRequest(member, handler, request, { windowId: window.id }))
    },
    answerCanvas: canvas.answerCanvas,
    broadcast(member, payload, { exceptWindowId } = {}) {
      for (const window of desktop.windows()) {
        if (window.id !== exceptWindowId) window.send(HOST_EVENTS[member].name, payload)
      }
    },
    send(windowId, member, payload) {
      const window = desktop.windows().find(({ id }) => id === windowId)
      window?.send(HOST_EVENTS[member].name, payload)
    },
  }
}
