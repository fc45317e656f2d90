import type { AnswerOf, EventMember, EventOf, RequestMember, RequestOf } from '@shared/channels'
import { answerRequest } from './envelope'
import { createGuestAnswers } from './guest-answers'
import type { HostChannels } from './types'

export interface SentEvent {
  member: EventMember
  payload: unknown
  /** Set when the event went to one window only. */
  windowId?: string
  exceptWindowId?: string
}

export interface MemoryChannels extends HostChannels {
  /** Calls a channel as a page would: through JSON, with a thrown error answered as the failure envelope. */
  invoke<M extends RequestMember>(member: M, request: RequestOf<M>, windowId?: string): Promise<AnswerOf<M>>
  /** The same, but without the journey through JSON, for a caller that sends the answer on as text. */
  answer(member: RequestMember, request: unknown, windowId: string): Promise<unknown>
  readonly sent: SentEvent[]
  /** The payloads of one event so far, in order. */
  events<M extends EventMember>(member: M): EventOf<M>[]
}

const throughJson = <T>(value: T): T => JSON.parse(JSON.stringify({ value })).value

/** Channels without windows. Whoever names no `onSent` finds the events in `sent`, as the tests of a subject do. */
export function createMemoryChannels(onSent?: (event: SentEvent) => void): MemoryChannels {
  const handlers = new Map<RequestMember, (request: unknown, windowId: string) => Promise<unknown>>()
  const guests = createGuestAnswers()
  const sent: SentEvent[] = []
  const note = onSent ?? ((event) => void sent.push({ ...event, payload: throughJson(event.payload) }))

  async function answer(member: RequestMember, request: unknown, windowId: string): Promise<unknown> {
    const handler = handlers.get(member)
    if (!handler) throw new Error(`No handler for ${member}`)
    return handler(request, windowId)
  }

  return {
    sent,
    handle(member, handler) {
      guests.admit(member, handler)
      handlers.set(member, (request, windowId) => answerRequest(member, handler, request, { windowId }))
    },
    answerCanvas: guests.answerCanvas,
    answerWebPage: guests.answerWebPage,
    handleBare: guests.handleBare,
    broadcast: (member, payload, options) => note({ member, payload, ...options }),
    send: (windowId, member, payload) => note({ member, payload, windowId }),
    answer,
    async invoke<M extends RequestMember>(member: M, request: RequestOf<M>, windowId = 'window-1') {
      return throughJson(await answer(member, throughJson(request), windowId)) as AnswerOf<M>
    },
    events: <M extends EventMember>(member: M) =>
      sent.filter((event) => event.member === member).map((event) => event.payload as EventOf<M>),
  }
}
