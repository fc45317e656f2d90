// A utility process never sees a token: it hands each model request to the host, and pulls the answer piece by piece.

export const MAX_REQUEST_BYTES = 2 * 1024 * 1024

export interface RelayRequest {
  type: 'http-request'
  id: string
  jobId: string
  projectId: string
  model: string
  body: string
}

export type RelayCall = RelayRequest | { type: 'http-pull' | 'http-abort'; id: string }

/** What a failed request's error carries besides its message. */
export interface RelayFailureFields {
  statusCode?: number
  retryAfterMs?: number
  responseReceived?: boolean
  code?: string
  /** It never left the machine, so it cannot have been billed. */
  requestNotSent?: boolean
}

export type RelayAnswer =
  | { type: 'http-head'; id: string; status: number; headers: [string, string][] }
  | { type: 'http-chunk'; id: string; bytes: Uint8Array }
  | { type: 'http-end'; id: string }
  | ({ type: 'http-error'; id: string; message: string } & RelayFailureFields)

export function isRelayMessage<Message extends { type: string }>(
  message: Message,
): message is Extract<Message, { type: `http-${string}` }> {
  return typeof message?.type === 'string' && message.type.startsWith('http-')
}
