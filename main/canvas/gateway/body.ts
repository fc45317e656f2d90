import type { IncomingMessage } from 'node:http'
import { Readable } from 'node:stream'
import { parseJson } from '@shared/values'

/** Also the size up to which a request can be sent to the cloud a second time. */
export const MAX_REPLAYABLE_BODY_BYTES = 64 * 1024 * 1024

/** A request whose body still has to be read, whatever the gateway has read of it. */
export type UnreadRequest = Readable & Pick<IncomingMessage, 'headers' | 'method' | 'url'>

/** The length that the request declares. "0x10" declares none. */
export function declaredLengthOf({ headers }: Pick<IncomingMessage, 'headers'>): number | undefined {
  const text = headers['content-length'] ?? ''
  return /^\d+$/.test(text) ? Number(text) : undefined
}

/** A body that any number of routes may read. What one has read, the next gets again. */
export class RequestBody {
  readonly #request: UnreadRequest
  readonly #rest: AsyncIterator<Buffer>
  readonly #chunks: Buffer[] = []
  #size = 0
  #hasEnded = false

  constructor(request: UnreadRequest) {
    this.#request = request
    this.#rest = request[Symbol.asyncIterator]()
  }

  async #next(): Promise<Buffer | undefined> {
    const { done, value } = await this.#rest.next()
    if (done) this.#hasEnded = true
    return done ? undefined : value
  }

  /** The whole body. One that is larger than the cap stays readable for whoever streams it. */
  async read(maxBytes = MAX_REPLAYABLE_BODY_BYTES): Promise<Buffer> {
    const isTooLarge = () => Math.max(this.#size, declaredLengthOf(this.#request) ?? 0) > maxBytes
    while (!this.#hasEnded && !isTooLarge()) {
      const chunk = await this.#next()
      if (!chunk) break
      this.#chunks.push(chunk)
      this.#size += chunk.length
    }
    if (isTooLarge()) throw new Error('CANVAS_BODY_NOT_REPLAYABLE')
    const whole = Buffer.concat(this.#chunks)
    this.#chunks.splice(0, this.#chunks.length, whole)
    return whole
  }

  async json(maxBytes?: number): Promise<unknown> {
    const value = parseJson((await this.read(maxBytes)).toString())
    if (value === undefined) throw new Error('CANVAS_BODY_NOT_JSON')
    return value
  }

  /** The whole body as it arrives, once. */
  async *stream(): AsyncGenerator<Buffer> {
    yield* this.#chunks
    for (let chunk = await this.#next(); chunk; chunk = await this.#next()) yield chunk
  }

  unread(): UnreadRequest {
    const { headers, method, url } = this.#request
    return Object.assign(Readable.from(this.stream()), { headers, method, url })
  }
}
