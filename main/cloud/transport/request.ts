type CloudBody = string | Uint8Array | ArrayBuffer | URLSearchParams | Blob | FormData | AsyncIterable<Uint8Array>

/** A request as all three transports take it. */
export interface CloudRequestInit {
  method?: string
  headers?: RequestInit['headers']
  body?: CloudBody | null
  signal?: AbortSignal | null
  /** "error" is for an answer that must come from the address itself, "manual" for whoever checks where it leads. */
  redirect?: 'error' | 'manual'
}

export type Transport = (url: string, init: CloudRequestInit) => Promise<Response>

/** A stream can be sent only once. */
export function isStreamBody(body: unknown): body is AsyncIterable<Uint8Array> {
  return typeof body === 'object' && body !== null && Symbol.asyncIterator in body
}
