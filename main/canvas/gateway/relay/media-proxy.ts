import { openManagedCanvasMediaStream } from '@main/canvas/media-fetch/stream'
import { errorMessage, trimmedText } from '@shared/values'
import { writeJson } from '../answers'
import type { GatewayExchange } from '../exchange'
import { readRangeHeaders, sendMedia } from '../media-answer'

const MANAGED_CANVAS_MEDIA_PROXY_MAX_BYTES = 1024 ** 3
const MAX_URL_LENGTH = 8192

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
export async function handleManagedMediaProxy(exchange: GatewayExchange) {
  const { gateway, method, url, response } = exchange
  const source = trimmedText(url.searchParams.get('url'))
  if (!source || source.length > MAX_URL_LENGTH) {
    const error = 'CANVAS_MEDIA_PROXY_URL_INVALID'
    return writeJson(response, 400, { success: false, error, message: '远程媒体地址无效。' })
  }
  const headers = readRangeHeaders(exchange)
  if (!headers) return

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

  await sendMedia(exchange, media).catch(() => {})
}
