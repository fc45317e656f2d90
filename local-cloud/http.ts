import { once } from 'node:events'
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http'
import { abortable, deferred, delay } from '@shared/async/waits'
import type { UnknownRecord } from '@shared/values'
import type { Delivery } from './faults'

const MAX_BODY_BYTES = 64 * 1024 * 1024

/** Thrown by a route; it becomes the cloud's error answer. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    message: string,
    readonly details?: UnknownRecord,
    readonly headers?: Record<string, string>,
  ) {
    super(message)
  }
}

/** Answers the pieces of a body as they arrive, and refuses the rest once there is more than `maxBytes`. */
export type Body = (maxBytes: number) => AsyncIterable<Buffer>

export function bodyOf(request: IncomingMessage): Body {
  return async function* (maxBytes) {
    let size = 0
    // To destroy the request would close the connection before the refusal has gone out.
    for await (const chunk of request.iterator({ destroyOnReturn: false })) {
      size += chunk.length
      if (size > maxBytes) throw new Refusal(413, '请求内容过大')
      yield chunk
    }
  }
}

export async function readBody(body: Body, maxBytes = MAX_BODY_BYTES): Promise<Buffer> {
  const chunks: Buffer[] = []
  for await (const chunk of body(maxBytes)) chunks.push(chunk)
  return Buffer.concat(chunks)
}

export async function readForm(body: Buffer, type = ''): Promise<FormData> {
  if (!body.length || !type.startsWith('multipart/form-data')) return new FormData()
  return new Response(new Uint8Array(body), { headers: { 'content-type': type } }).formData().catch(() => {
    throw new Refusal(400, '无法解析表单内容')
  })
}

type Chunks = Iterable<string | Uint8Array> | AsyncIterable<string | Uint8Array>

/** The answer to one request. Every route writes through it, so every route can be disturbed in the same ways. */
export class Answer {
  private delivery: Delivery = {}
  /** Whether the connection was closed from this side. */
  hungUp = false
  /** What every answer of a kind carries, whoever makes it. */
  readonly headers: OutgoingHttpHeaders = {}
  private readonly closed = new AbortController()
  /** Aborts when the connection has gone. */
  readonly signal = this.closed.signal

  constructor(private readonly response: ServerResponse) {
    response.once('close', () => this.closed.abort())
  }

  /** Applies what disturbs an answer before it is made. True when the request is done with. */
  async disturb(delivery: Delivery): Promise<boolean> {
    this.delivery = { ...this.delivery, ...delivery }
    if (delivery.stall === 'headers') await this.stall()
    if (delivery.close === 'at-once') {
      this.hangUp()
      return true
    }
    if (!delivery.status) return false
    const body = delivery.body ?? { error: { message: `本地云模拟故障（${delivery.status}）` } }
    if (typeof body === 'string') await this.send(delivery.status, 'text/plain; charset=utf-8', body)
    else if (body instanceof Uint8Array) await this.send(delivery.status, 'application/octet-stream', body)
    else await this.json(body, delivery.status)
    return true
  }

  json(value: unknown, status = 200, headers: OutgoingHttpHeaders = {}): Promise<void> {
    return this.send(status, 'application/json; charset=utf-8', JSON.stringify(value), headers)
  }

  send(
    status: number,
    type: string,
    body: string | Uint8Array | Uint8Array[],
    headers: OutgoingHttpHeaders = {},
  ): Promise<void> {
    const [first = new Uint8Array(), ...rest] = typeof body === 'string' ? [Buffer.from(body)] : [body].flat()
    // Two halves give a stall or a cut "in the body" a place to happen.
    const middle = first.length >> 1
    return this.stream(status, type, [first.subarray(0, middle), first.subarray(middle), ...rest], headers)
  }

  events(chunks: Chunks): Promise<void> {
    return this.stream(200, 'text/event-stream; charset=utf-8', chunks, { 'cache-control': 'no-cache' })
  }

  async stream(status: number, type: string, chunks: Chunks, headers: OutgoingHttpHeaders = {}): Promise<void> {
    const { response, signal } = this
    const { close, stall, afterChunks = 1, chunkDelayMs, keepOpen } = this.delivery
    if (close === 'before-answer') return this.hangUp()
    if (stall === 'answer') await this.stall()
    response.writeHead(status, { 'content-type': type, ...this.headers, ...headers, ...this.delivery.headers })
    response.flushHeaders()
    let written = 0
    for await (const chunk of chunks) {
      if (written === afterChunks && close === 'in-body') return this.hangUp()
      if (written === afterChunks && stall === 'body') await this.stall()
      if (chunkDelayMs) await delay(chunkDelayMs, signal)
      signal.throwIfAborted()
      if (!response.write(chunk)) await once(response, 'drain', { signal })
      written++
    }
    if (!keepOpen) response.end()
  }

  hangUp(): void {
    this.hungUp = true
    this.response.socket?.destroySoon()
  }

  private stall(): Promise<unknown> {
    return abortable(this.delivery.until ?? deferred().promise, this.signal)
  }
}
