import { MANAGED_CANVAS_REFERENCE_MAX_BYTES } from './limits'
import type { ALLOWED_MIMES } from './media-kinds'
import {
  allowedMime,
  assertSafeReferenceUrl,
  cappedBody,
  checkResponse,
  openPublicMedia,
  parseContentLength,
  parseContentRangeTotal,
} from './open'
import type { ManagedMediaDependencies, ManagedMediaResponse, MediaRequestInit } from './types'

interface StreamOptions extends MediaRequestInit {
  kind: keyof typeof ALLOWED_MIMES
  maxBytes?: number
  dependencies?: ManagedMediaDependencies
}

/** For a player: with ranges, and with the body as it arrives. Whoever does not read the body cancels it. */
export async function openManagedCanvasMediaStream(
  source: string,
  { kind, method = 'GET', headers, maxBytes = MANAGED_CANVAS_REFERENCE_MAX_BYTES, dependencies }: StreamOptions,
): Promise<ManagedMediaResponse> {
  const url = assertSafeReferenceUrl(source.trim())
  if (method !== 'GET' && method !== 'HEAD') throw new Error('MANAGED_REFERENCE_METHOD_REJECTED')
  const response = await openPublicMedia(url, { method, headers }, dependencies)
  checkResponse(response, () => {
    if (![200, 206, 416].includes(response.status)) throw new Error(`MANAGED_REFERENCE_HTTP_${response.status}`)
    const sizes = [parseContentLength(response.headers), parseContentRangeTotal(response.headers)]
    if (sizes.some((size = 0) => size > maxBytes)) throw new Error('MANAGED_REFERENCE_TOO_LARGE')
    if (response.status !== 416) allowedMime(response.headers, kind)
  })
  const hasContent = method === 'GET' && response.status !== 416
  return hasContent ? { ...response, body: cappedBody(response, maxBytes) } : response
}
