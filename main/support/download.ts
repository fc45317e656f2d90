import { retry } from '@shared/async/retry'
import { tellingMimeType } from './media-types'
import { withTimeoutSignal } from './timeout-signal'

const MAX_DOWNLOAD_BYTES = 50 * 1024 * 1024
/** What lies there was mostly paid for, and must not be lost with one connection. */
const PAUSES_MS = [500, 1500]

interface SizeLimit {
  maxBytes?: number
  tooLargeMessage?: string
}

export interface DownloadOptions extends SizeLimit {
  /** Covers the whole download, so that a server that only trickles cannot hold the caller. */
  timeoutMs: number
  timeoutMessage: string
  /** One before each further attempt after a broken connection. */
  pausesMs?: readonly number[]
  signal?: AbortSignal
  headers?: Record<string, string>
  /** Throws to refuse the answer, by its status or type, before its body is read. */
  check(response: Response): void | Promise<void>
}

/** The content type without its parameters, in lower case; empty when the answer names none that says anything. */
export const contentTypeOf = (response: Response) => tellingMimeType(response.headers.get('content-type'))

type Chunks = AsyncIterable<Uint8Array> | Iterable<Uint8Array>

/** The chunks as they come, until there are too many, whatever length was declared. */
export async function* limitBytes(chunks: Chunks, maxBytes: number, tooLargeError: () => Error) {
  let size = 0
  for await (const chunk of chunks) {
    size += chunk.length
    if (size > maxBytes) throw tooLargeError()
    yield chunk
  }
}

export async function readLimited(chunks: Chunks, maxBytes: number, tooLargeError: () => Error): Promise<Buffer> {
  const read: Uint8Array[] = []
  for await (const chunk of limitBytes(chunks, maxBytes, tooLargeError)) read.push(chunk)
  return Buffer.concat(read)
}

export function readLimitedBody(response: Response, limit: SizeLimit = {}): Promise<Buffer> {
  const { maxBytes = MAX_DOWNLOAD_BYTES, tooLargeMessage = '下载的文件过大' } = limit
  return readLimited(response.body ?? [], maxBytes, () => new Error(tooLargeMessage))
}

/** A plain GET that follows redirects and carries nothing of the account. */
export function download(url: string, options: DownloadOptions): Promise<{ bytes: Buffer; contentType: string }> {
  async function receive(signal: AbortSignal) {
    const response = await fetch(url, { signal, headers: options.headers })
    try {
      await options.check(response)
      return { bytes: await readLimitedBody(response, options), contentType: contentTypeOf(response) }
    } finally {
      await response.body?.cancel().catch(() => {})
    }
  }
  const { timeoutMs, timeoutMessage, pausesMs = PAUSES_MS } = options
  // So the HTTP client tells of a broken connection. What `check` refuses is no better the next time.
  const isPassing = (error: unknown) => error instanceof TypeError
  const persist = (signal: AbortSignal) => retry(() => receive(signal), { pauses: pausesMs, isPassing, signal })
  return withTimeoutSignal(timeoutMs, timeoutMessage, persist, options.signal)
}
