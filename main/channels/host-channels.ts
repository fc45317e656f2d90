import { PAGE_ORIGIN } from '@desktop/origin'
import type { AppWindow, Desktop } from '@desktop/types'
import { HOST_EVENTS, REQUEST_CHANNELS, type RequestMember } from '@shared/channels'
import { answerRequest } from './envelope'
import { createGuestAnswers } from './guest-answers'
import type { HostChannels, RequestingPage } from './types'

const ownPageIn = (window: AppWindow): RequestingPage => ({
  isClosed: () => window.isClosed(),
  address: () => `${PAGE_ORIGIN}/`,
  send: (channel, payload) => window.send(channel, payload),
})

/**
 * The channel table, served over the desktop layer. Its handlers hear the studio's own page and no other sender:
 * no frame, popup or foreign page gets as far as that. Windows on other pages come through `answerCanvas` and
 * `answerWebPage`.
 */
export function createHostChannels(desktop: Pick<Desktop, 'handle' | 'windows'>): HostChannels {
  const handled = new Set<RequestMember>()
  const guests = createGuestAnswers()
  return {
    handle(member, handler) {
      const { name } = REQUEST_CHANNELS[member]
      if (handled.has(member)) throw new Error(`${name} has two handlers`)
      handled.add(member)
      guests.admit(member, handler)
      desktop.handle(name, (request, window) => answerRequest(member, handler, request, { windowId: window.id }))
    },
    answerCanvas: guests.answerCanvas,
    answerWebPage: guests.answerWebPage,
    handleBare(channel, handler) {
      desktop.handle(channel, (payload, window) => guests.answerBare(channel, payload, ownPageIn(window)))
      return guests.handleBare(channel, handler)
    },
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
