/**
 * Who may call a channel: the main frame of the studio's own interface page alone, or also that of the canvas window or
 * of a window on the web origin.
 */
export type SenderGroup = 'own-page' | 'own-page-or-canvas' | 'own-page-or-web-origin'

export type ChannelName = `plotvane:${string}`

export interface Failure {
  success: false
  /** A sentence for the user. Absent when a dialog was merely closed, so test `canceled` first. */
  error?: string
  code?: string
  canceled?: boolean
}

/** What every channel answers: its own fields (mostly `result`), or a failure with the extra fields it names. */
export type Envelope<Fields = unknown, FailureFields = unknown> =
  ({ success: true; canceled?: boolean } & Fields) | (Failure & Partial<FailureFields>)

export interface OfProject {
  projectId: string
}

interface RequestChannel<Request = unknown, Answer = unknown> {
  name: ChannelName
  /** The error text when the cause of a failure carries no message. */
  fallback: string
  sender: SenderGroup
  /** Never set; it carries the types. */
  types?: { request: Request; answer: Answer }
}

interface HostEvent<Payload = unknown> {
  name: ChannelName
  /** Never set; it carries the type. */
  types?: { payload: Payload }
}

export function request<Request, Fields = unknown, FailureFields = unknown>(
  name: ChannelName,
  fallback: string,
  sender: SenderGroup = 'own-page',
): RequestChannel<Request, Envelope<Fields, FailureFields>> {
  return { name, fallback, sender }
}

export function hostEvent<Payload>(name: ChannelName): HostEvent<Payload> {
  return { name }
}
