import { pipeline } from 'node:stream/promises'
import { openManagedCanvasMediaStream } from '@main/canvas/media-fetch/stream'
import { errorMessage, trimmedText } from '@shared/values'
import { writeJson } from '../answers'
import type { GatewayExchange, GatewayRoute } from '../exchange'

const MANAGED_CANVAS_MEDIA_PROXY_MAX_BYTES = 1024 ** 3
const MAX_URL_LENGTH = 8192
const MAX_IF_RANGE_LENGTH = 512
/** One range only. */
const RANGE = /^bytes=(?:\d+-\d*|-\d+)$/
const PASSED_HEADERS = ['content-type', 'content-length', 'accept-ranges', 'content-range', 'etag', 'last-modified']

/** The first pattern that fits the failure of the media fetch tells what to answer. */
const REFUSALS: readonly (readonly [failure: RegExp, status: number, error: string, message: string])[] = [
  [
    /URL_INVALID|HTTPS_REQUIRED|HOST_REJECTED|NON_PUBLIC_ADDRESS|PORT_REJECTED|CREDENTIALS_REJECTED/,
    400,
    'CANVAS_MEDIA_PROXY_URL_INVALID',
    '远程媒体地址未通过安全校验。',
  ],
  [/MIME_REJECTED/, 415, 'CANVAS_MEDIA_PROXY_MIME_REJECTED', '远程媒体格式不受支持。'],
  [/HTTP_404/, 404, 'CANVAS_MEDIA_PROXY_NOT_FOUND', '远程媒体不存在。'],
  [/^/, 502, 'CANVAS_MEDIA_PROXY_UNAVAILABLE', '远程媒体暂时无法读取。'],
]

/** Shows the canvas media that lie anywhere on the internet. */
async function handleManagedMediaProxy({ gateway, method, url, request, response, hungUp }: GatewayExchange) {
  const source = trimmedText(url.searchParams.get('url'))
  if (!source || source.length > MAX_URL_LENGTH) {
    const error = 'CANVAS_MEDIA_PROXY_URL_INVALID'
    return writeJson(response, 400, { success: false, error, message: '远程媒体地址无效。' })
  }
  const range = trimmedText(request.headers.range)
  if (range && !RANGE.test(range)) {
    response.writeHead(416, { 'accept-ranges': 'bytes', 'cache-control': 'no-store', 'content-length': 0 }).end()
    return
  }
  const ifRange = trimmedText(request.headers['if-range']).slice(0, MAX_IF_RANGE_LENGTH)
  const headers = { ...(range && { Range: range }), ...(ifRange && { 'If-Range': ifRange }) }

  const media = await openManagedCanvasMediaStream(source, {
    kind: 'media',
    method,
    headers,
    maxBytes: MANAGED_CANVAS_MEDIA_PROXY_MAX_BYTES,
    dependencies: gateway.options.managedReferenceDownload,
  }).catch((failure) => {
    const [, status, error, message] = REFUSALS.find(([pattern]) => pattern.test(errorMessage(failure)))!
    writeJson(response, status, { success: false, error, message })
  })
  if (!media) return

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
  // A player that jumps to another place hangs up all the time.
  await pipeline(media.body, response).catch(() => media.cancel())
}

export const mediaProxyRoutes: readonly GatewayRoute[] = [
  { methods: ['GET', 'HEAD'], path: '/api/v2/vq/media-proxy', handle: handleManagedMediaProxy },
]
