// The transport of last resort: a fresh IPv4 connection per request, sharing nothing with the HTTP clients.
import http, { type ClientRequest, type IncomingMessage } from 'node:http'
import https from 'node:https'
import { pipeline, Readable } from 'node:stream'
import { promisify } from 'node:util'
import zlib from 'node:zlib'
import { asRecord, errorCode, errorMessage } from '@shared/values'
import { type CloudRequestInit, isStreamBody } from './request'

export const RAW_TRANSPORT_LABEL = 'raw-http'

const DEFAULT_HEADERS_TIMEOUT_MS = 30_000
const BODY_IDLE_TIMEOUT_MS = 60_000
const STATUSES_WITHOUT_BODY = [204, 205, 304]

interface RawRequestOptions {
  headersTimeoutMs?: number
  bodyIdleTimeoutMs?: number
}

export class RawHttpTransportError extends Error {
  override readonly name = 'RawHttpTransportError'
  readonly code: string
  readonly hostname: string
  readonly port: number

  constructor(thrown: unknown, url: URL) {
    const cause = thrown instanceof Error ? thrown : new Error(String(thrown))
    const code = errorCode(cause) || 'ERR_NETWORK'
    const port = Number(url.port) || (url.protocol === 'https:' ? 443 : 80)
    super(`${RAW_TRANSPORT_LABEL} ${code} ${url.hostname}:${port}: ${errorMessage(cause, code)}`, { cause })
    this.code = code
    this.hostname = url.hostname
    this.port = port
    const { errno, syscall, address, remoteAddress } = asRecord(cause)
    Object.assign(this, { errno, syscall, address, remoteAddress })
  }
}

const failure = (code: string, message: string, cause?: unknown) =>
  Object.assign(new Error(message, { cause }), { code })

/** Answers when the body is complete; only an event stream is handed over while it flows. */
export async function rawHttpRequest(
  address: string,
  init: CloudRequestInit = {},
  options: RawRequestOptions = {},
): Promise<Response> {
  const url = new URL(address)
  if (url.protocol !== 'http:' && url.protocol !== 'https:')
    throw new Error(`${RAW_TRANSPORT_LABEL} 兜底不支持协议：${url.protocol}`)
  const body = isStreamBody(init.body) ? init.body : await requestBodyBuffer(init.body)
  const headers = new Headers(init.headers)
  headers.set('accept-encoding', 'gzip, deflate')
  headers.set('connection', 'close')
  if (Buffer.isBuffer(body) && !headers.has('content-length')) headers.set('content-length', String(body.length))

  try {
    if (init.signal?.aborted) throw failure('ABORT_ERR', 'request aborted')
    const request = (url.protocol === 'https:' ? https : http).request(url, {
      method: (init.method ?? 'GET').toUpperCase(),
      headers: Object.fromEntries(headers),
      agent: false,
      family: 4,
    })
    const answered = awaitAnswer(request, init.signal, options.headersTimeoutMs ?? DEFAULT_HEADERS_TIMEOUT_MS)
    if (isStreamBody(body)) sendStream(body, request)
    else request.end(body)
    return await toResponse(await answered, options.bodyIdleTimeoutMs ?? BODY_IDLE_TIMEOUT_MS)
  } catch (error) {
    throw new RawHttpTransportError(error, url)
  }
}

async function requestBodyBuffer(body: unknown): Promise<Buffer | undefined> {
  if (body === undefined || body === null) return undefined
  if (typeof body === 'string' || body instanceof URLSearchParams) return Buffer.from(body.toString())
  if (ArrayBuffer.isView(body)) return Buffer.from(body.buffer, body.byteOffset, body.byteLength)
  if (body instanceof ArrayBuffer) return Buffer.from(body)
  if (body instanceof Blob) return Buffer.from(await body.arrayBuffer())
  throw new Error(`${RAW_TRANSPORT_LABEL} 兜底不支持当前请求体类型：${body.constructor?.name}`)
}

function sendStream(body: AsyncIterable<Uint8Array>, request: ClientRequest): void {
  const source = Readable.from(body)
  source.once('error', (error) => request.destroy(error))
  request.once('close', () => source.destroy())
  source.pipe(request)
}

/** Resolves with the headers. The signal goes on guarding the body. */
function awaitAnswer(
  request: ClientRequest,
  signal: CloudRequestInit['signal'],
  timeoutMs: number,
): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    let running: ClientRequest | IncomingMessage = request
    const abort = () => running.destroy(failure('ABORT_ERR', 'request aborted'))
    const timer = setTimeout(
      () => request.destroy(failure('ETIMEDOUT', `headers timeout after ${timeoutMs}ms`)),
      timeoutMs,
    )
    signal?.addEventListener('abort', abort, { once: true })
    request.on('error', reject)
    request.once('response', (answer) => {
      clearTimeout(timer)
      running = answer
      resolve(answer)
    })
    request.once('close', () => {
      clearTimeout(timer)
      signal?.removeEventListener('abort', abort)
      reject(failure('ECONNRESET', 'socket closed before response'))
    })
  })
}

async function toResponse(answer: IncomingMessage, idleTimeoutMs: number): Promise<Response> {
  const headers = new Headers()
  for (const [name, values] of Object.entries(answer.headersDistinct)) {
    for (const value of values ?? []) headers.append(name, value)
  }
  const init = { status: answer.statusCode ?? 0, statusText: answer.statusMessage ?? '', headers }
  if (STATUSES_WITHOUT_BODY.includes(init.status)) {
    answer.destroy()
    return new Response(null, init)
  }
  const encoding = headers.get('content-encoding')?.trim().toLowerCase()
  if (encoding) {
    headers.delete('content-encoding')
    headers.delete('content-length')
  }
  if (headers.get('content-type')?.toLowerCase().includes('text/event-stream')) {
    const events = encoding && encoding !== 'identity' ? pipeline(answer, zlib.createUnzip(), () => {}) : answer
    return new Response(Readable.toWeb(events) as ReadableStream, init)
  }
  const bytes = await readWhole(answer, idleTimeoutMs)
  return new Response(encoding && bytes.length ? await decodeResponseBody(bytes, encoding) : bytes, init)
}

async function readWhole(answer: IncomingMessage, idleTimeoutMs: number): Promise<Buffer<ArrayBuffer>> {
  const idle = setTimeout(
    () => answer.destroy(failure('ETIMEDOUT', `body timeout after ${idleTimeoutMs}ms`)),
    idleTimeoutMs,
  )
  const chunks: Buffer[] = []
  try {
    for await (const chunk of answer) {
      chunks.push(chunk)
      idle.refresh()
    }
  } catch (error) {
    if (errorCode(error) === 'ECONNRESET') throw failure('ECONNRESET', 'response aborted before complete body', error)
    if (errorCode(error) === 'ERR_STREAM_PREMATURE_CLOSE')
      throw failure('ECONNRESET', 'response closed before complete body', error)
    throw error
  } finally {
    clearTimeout(idle)
  }
  if (!answer.complete) throw failure('ECONNRESET', 'response ended before complete body')
  return Buffer.concat(chunks)
}

async function decodeResponseBody(bytes: Buffer<ArrayBuffer>, encoding: string): Promise<Buffer<ArrayBuffer>> {
  try {
    if (encoding === 'identity') return bytes
    if (encoding === 'gzip' || encoding === 'x-gzip') return await promisify(zlib.gunzip)(bytes)
    if (encoding === 'deflate')
      return await promisify(zlib.inflate)(bytes).catch(() => promisify(zlib.inflateRaw)(bytes))
    throw new Error(`unsupported content-encoding: ${encoding}`)
  } catch (cause) {
    throw failure('EBADRESPONSE', `failed to decode ${encoding} response body`, cause)
  }
}
