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

/** A page that shows in a window. `SiteWindow` is one. */
export interface RequestingPage {
  isClosed(): boolean
  /** Of the main frame, now. */
  address(): string
  send(channel: string, payload?: unknown): void
}

export interface BareSender {
  page: RequestingPage
  /** The frame that sent the request; none when it is gone. */
  frame?: { isMainFrame: boolean; address: string }
}

/** What it answers or throws reaches the page as it is. It hears every page of the application and judges the sender. */
export type BareHandler = (payload: unknown, sender: BareSender) => unknown

/** All that a subject of the host needs to speak with pages. */
export interface HostChannels {
  handle<M extends RequestMember>(member: M, handler: ChannelHandler<M>): void
  /** Tells every open window, but for the one named. */
  broadcast<M extends EventMember>(member: M, payload: EventOf<M>, options?: { exceptWindowId?: string }): void
  send<M extends EventMember>(windowId: string, member: M, payload: EventOf<M>): void
  /** Answers what the canvas window's page asks, by the channel's name. It may call the channels of its group alone. */
  answerCanvas(channel: string, request: unknown, windowId: string): Promise<unknown>
  /** For channels that are not in the table, since they answer no envelope. The function answered takes them away. */
  handleBare(channel: string, handler: BareHandler): () => void
  /** Answers what a page of the web origin asks: on the channels of its group, and on the bare ones. */
  answerWebPage(channel: string, request: unknown, window: RequestingPage & { readonly id: string }): Promise<unknown>
}
