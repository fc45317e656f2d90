import type { IncomingMessage, ServerResponse } from 'node:http'
import { parseJson } from '@shared/values'

export interface Exchange {
  method: string
  url: URL
  request: IncomingMessage
  response: ServerResponse
  /** Aborts when the other side leaves before the answer is complete. */
  hungUp: AbortSignal
}

/** A refusal in words for the author. */
export class HttpError extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message)
  }
}

/** A project's assets can make a long list. */
const MAX_BODY_BYTES = 512 * 1024 * 1024

export async function readJson({ request }: Exchange): Promise<unknown> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > MAX_BODY_BYTES) throw new HttpError(413, '请求内容过大')
    chunks.push(chunk)
  }
  const value = parseJson(Buffer.concat(chunks).toString())
  if (value === undefined) throw new HttpError(400, '请求内容无法读取')
  return value
}

export function writeJson({ response }: Pick<Exchange, 'response'>, value: unknown, status = 200): void {
  const body = Buffer.from(JSON.stringify(value))
  response.writeHead(status, {
    'cache-control': 'no-store',
    'content-length': body.length,
    'content-type': 'application/json; charset=utf-8',
  })
  response.end(body)
}
