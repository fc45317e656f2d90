import type { AnswerOf, EventMember, EventOf, RequestMember, RequestOf } from '@shared/channels'
import { answerRequest } from './envelope'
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
  readonly sent: SentEvent[]
  /** The payloads of one event so far, in order. */
  events<M extends EventMember>(member: M): EventOf<M>[]
}

const throughJson = <T>(value: T): T => JSON.parse(JSON.stringify({ value })).value

/** Channels without windows, for the tests of a subject. */
export function createMemoryChannels(): MemoryChannels {
  const handlers = new Map<RequestMember, (request: unknown, windowId: string) => Promise<unknown>>()
  const sent: SentEvent[] = []
  return {
    sent,
    handle(member, handler) {
      handlers.set(member, (request, windowId) => answerRequest(member, handler, request, { windowId }))
    },
    broadcast: (member, payload, options) => void sent.push({ member, payload: throughJson(payload), ...options }),
    send: (windowId, member, payload) => void sent.push({ member, payload: throughJson(payload), windowId }),
    async invoke<M extends RequestMember>(member: M, request: RequestOf<M>, windowId = 'window-1') {
      const handler = handlers.get(member)
      if (!handler) throw new Error(`No handler for ${member}`)
      return throughJson(await handler(throughJson(request), windowId)) as AnswerOf<M>
    },
    events: <M extends EventMember>(member: M) =>
      sent.filter((event) => event.member === member).map((event) => event.payload as EventOf<M>),
  }
}
