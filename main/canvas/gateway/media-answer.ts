import { pipeline } from 'node:stream/promises'
import type { ManagedMediaResponse } from '@main/canvas/media-fetch/types'
import { trimmedText } from '@shared/values'
import type { GatewayExchange } from './exchange'

const MAX_IF_RANGE_LENGTH = 512
/** One range only. */
const RANGE = /^bytes=(?:\d+-\d*|-\d+)$/
const PASSED_HEADERS = ['content-type', 'content-length', 'accept-ranges', 'content-range', 'etag', 'last-modified']

/** What a player asks for, as headers for the source. Nothing when it was refused, which is answered already. */
export function readRangeHeaders({ request, response }: GatewayExchange): Record<string, string> | undefined {
  const range = trimmedText(request.headers.range)
  if (range && !RANGE.test(range)) {
    response.writeHead(416, { 'accept-ranges': 'bytes', 'cache-control': 'no-store', 'content-length': 0 }).end()
    return undefined
  }
  const ifRange = trimmedText(request.headers['if-range']).slice(0, MAX_IF_RANGE_LENGTH)
  return { ...(range && { Range: range }), ...(ifRange && { 'If-Range': ifRange }) }
}

/** Hands a medium on as it arrives. A player that jumps to another place hangs up all the time, which is no failure. */
export async function sendMedia(
  { method, response, hungUp }: GatewayExchange,
  media: ManagedMediaResponse,
): Promise<void> {
  hungUp.addEventListener('abort', media.cancel)
  response.statusCode = media.status
  for (const name of PASSED_HEADERS) {
    const value = media.headers.get(name)
    if (value !== null) response.setHeader(name, value)
  }
  response.setHeader('cache-control', 'no-store')
  response.setHeader('x-vq-canvas-cloud-gateway', '1')
  if (method === 'HEAD') {
    media.cancel()
    response.end()
    return
  }
  try {
    await pipeline(media.body, response)
  } catch (error) {
    media.cancel()
    if (!hungUp.aborted) throw error
  }
}
