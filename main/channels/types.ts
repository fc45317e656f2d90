import type { AnswerOf, EventMember, EventOf, RequestMember, RequestOf } from '@shared/channels'

export interface ChannelSender {
  /** The window whose page made the request. */
  windowId: string
}

/** A handler answers the envelope or throws; a thrown error becomes the failure envelope. */
export type ChannelHandler<M extends RequestMember> = (
  request: RequestOf<M>,
  sender: ChannelSender,
) => AnswerOf<M> | Promise<AnswerOf<M>>

/** All that a subject of the host needs to speak with pages. */
export interface HostChannels {
  handle<M extends RequestMember>(member: M, handler: ChannelHandler<M>): void
  /** Tells every open window, but for the one named. */
  broadcast<M extends EventMember>(member: M, payload: EventOf<M>, options?: { exceptWindowId?: string }): void
  send<M extends EventMember>(windowId: string, member: M, payload: EventOf<M>): void
  /** Answers what the canvas window's page asks, by the channel's name. It may call the channels of its group alone. */
  answerCanvas(channel: string, request: unknown, windowId: string): Promise<unknown>
}
