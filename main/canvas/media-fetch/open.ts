import { bareMimeType } from '@main/support/media-types'
import { resolvePublicAddresses } from './addresses'
import { ALLOWED_MIMES, OTHER_MIME_NAMES } from './media-kinds'
import { defaultRequest } from './request'
import type { ManagedMediaDependencies, ManagedMediaResponse, MediaRequestInit } from './types'

const MANAGED_CANVAS_REFERENCE_MAX_REDIRECTS = 5
const MANAGED_CANVAS_REFERENCE_TIMEOUT_MS = 30_000
const REDIRECT_STATUSES = [301, 302, 303, 307, 308]

/** Ordinary https addresses only: no other scheme, port or login. */
export function assertSafeReferenceUrl(source: string): URL {
  if (!URL.canParse(source)) throw new Error('MANAGED_REFERENCE_URL_INVALID')
  const url = new URL(source)
  if (url.protocol !== 'https:') throw new Error('MANAGED_REFERENCE_HTTPS_REQUIRED')
  if (url.username || url.password) throw new Error('MANAGED_REFERENCE_CREDENTIALS_REJECTED')
  if (url.port) throw new Error('MANAGED_REFERENCE_PORT_REJECTED')
  return url
}

/** The first answer that is no redirect. Every hop is checked and pinned anew. */
export async function openPublicMedia(
  source: URL,
  init: MediaRequestInit = {},
  dependencies: ManagedMediaDependencies = {},
): Promise<ManagedMediaResponse> {
  const { request = defaultRequest } = dependencies
  let url = source
  for (let hop = 0; ; hop++) {
    const addresses = await resolvePublicAddresses(url.hostname, dependencies)
    const response = await request(url, addresses, MANAGED_CANVAS_REFERENCE_TIMEOUT_MS, init)
    if (!REDIRECT_STATUSES.includes(response.status)) return response
    response.cancel()
    const location = response.headers.get('location')?.trim()
    if (!location) throw new Error('MANAGED_REFERENCE_REDIRECT_LOCATION_MISSING')
    if (hop === MANAGED_CANVAS_REFERENCE_MAX_REDIRECTS) throw new Error('MANAGED_REFERENCE_REDIRECT_LIMIT')
    if (!URL.canParse(location, url.href)) throw new Error('MANAGED_REFERENCE_REDIRECT_INVALID')
    url = assertSafeReferenceUrl(new URL(location, url).href)
  }
}

/** A response that fails a check is ended before the failure goes on. */
export function checkResponse(response: ManagedMediaResponse, check: () => void): void {
  try {
    check()
  } catch (error) {
    response.cancel()
    throw error
  }
}

export function parseContentLength(headers: Headers): number | undefined {
  const text = headers.get('content-length')?.trim()
  if (!text) return undefined
  if (!/^\d+$/.test(text) || !Number.isSafeInteger(Number(text))) {
    throw new Error('MANAGED_REFERENCE_CONTENT_LENGTH_INVALID')
  }
  return Number(text)
}

export function parseContentRangeTotal(headers: Headers): number | undefined {
  const text = headers.get('content-range')?.trim()
  if (!text) return undefined
  const [, total] = /^bytes\s+(?:\d+-\d+|\*)\/(\d+|\*)$/i.exec(text) ?? []
  if (total === '*') return undefined
  if (!total || !Number.isSafeInteger(Number(total))) throw new Error('MANAGED_REFERENCE_CONTENT_RANGE_INVALID')
  return Number(total)
}

export function allowedMime(headers: Headers, kind: keyof typeof ALLOWED_MIMES): string {
  const stated = bareMimeType(headers.get('content-type') ?? '')
  const mimeType = OTHER_MIME_NAMES.get(stated) ?? stated
  if (!ALLOWED_MIMES[kind].includes(mimeType)) throw new Error('MANAGED_REFERENCE_MIME_REJECTED')
  return mimeType
}

/** The body as it arrives. It fails as soon as it has grown too large, whatever length was declared. */
export async function* cappedBody(
  { body, cancel }: ManagedMediaResponse,
  maxBytes: number,
): AsyncGenerator<Uint8Array> {
  let size = 0
  try {
    for await (const chunk of body) {
      size += chunk.length
      if (size > maxBytes) throw new Error('MANAGED_REFERENCE_TOO_LARGE')
      yield chunk
    }
  } finally {
    cancel()
  }
}
