import { parseJson } from '@shared/values'

const REQUEST_TIMEOUT_MS = 30_000

interface BackendRequest {
  method: string
  url: string
  headers: Record<string, string>
  /** Sent as JSON. */
  body?: unknown
  signal?: AbortSignal
}

interface BackendAnswer {
  status: number
  /** The parsed JSON, any other text as it stands, or nothing. */
  body: unknown
}

export type HttpTransport = (request: BackendRequest) => Promise<BackendAnswer>

function readBody(text: string): unknown {
  const parsed = parseJson(text)
  return parsed === undefined ? text : parsed
}

export function createDefaultHttpTransport(): HttpTransport {
  return async ({ method, url, headers, body, signal = AbortSignal.timeout(REQUEST_TIMEOUT_MS) }) => {
    const response = await fetch(url, {
      method,
      headers,
      body: body === undefined ? undefined : JSON.stringify(body),
      signal,
      // A redirect would take the token elsewhere.
      redirect: 'manual',
    })
    const text = await response.text()
    return { status: response.status, body: text.trim() ? readBody(text) : undefined }
  }
}
