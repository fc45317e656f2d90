import { withTimeoutSignal } from '@main/support/timeout-signal'
import { sanitizeLog } from '@shared/logging/redact'
import { asRecord, isRecord, parseJson, type UnknownRecord } from '@shared/values'
import type { CloudPresence } from '../../transport/presence'
import { TansyImageRequestError } from '../errors'
import { isHttpUrl } from '../image-data'

const READ_TIMEOUT_MS = 15_000

/** The `configs` of the cloud's runtime configuration. It holds provider keys, so it stays in memory. */
export type DesktopRuntimeConfig = UnknownRecord

/** An absolute endpoint ignores the base, and a "/v1" that both carry stands once. */
export function joinCloudUrl(baseUrl: string, endpoint: string): string {
  const base = baseUrl.trim().replace(/\/+$/, '')
  const path = endpoint.trim()
  if (!path) return base
  if (isHttpUrl(path)) return path
  if (!path.startsWith('/')) return `${base}/${path}`
  return base + (/\/v1$/i.test(base) && /^\/v1\//i.test(path) ? path.slice('/v1'.length) : path)
}

/** Reads with a token of its own, without the session. Without that token nothing is sent and there are no lines. */
export function createRuntimeConfigReader(readToken: string, assertCloudPresent: CloudPresence['assert']) {
  const cache = new Map<string, { etag: string; config: DesktopRuntimeConfig }>()

  async function read(url: string, signal: AbortSignal): Promise<DesktopRuntimeConfig> {
    const cached = cache.get(url)
    const headers = {
      Accept: 'application/json',
      'X-Desktop-Config-Token': readToken,
      ...(cached && { 'If-None-Match': cached.etag }),
    }
    // A redirect would carry the token to another host.
    const response = await fetch(url, { headers, signal, redirect: 'manual' })
    const { status } = response
    const text = await response.text()
    if (status === 304 && cached) return cached.config
    if (!response.ok) {
      throw new TansyImageRequestError(`runtime-config returned HTTP ${status}`, { status, rawBody: sanitizeLog(text) })
    }
    // The parser's own message would quote the text, keys included.
    const payload = parseJson(text)
    if (!isRecord(payload)) throw new Error('云端的作图设置读不出来，请稍后重试')
    const config = asRecord(payload.configs)
    const etag = response.headers.get('etag')
    if (etag) cache.set(url, { etag, config })
    return config
  }

  return async function fetchDesktopRuntimeConfig(cloudBaseUrl: string, signal?: AbortSignal) {
    signal?.throwIfAborted()
    if (!readToken) return {}
    const url = joinCloudUrl(cloudBaseUrl, '/api/desktop/runtime-config')
    await assertCloudPresent(cloudBaseUrl)
    return withTimeoutSignal(READ_TIMEOUT_MS, 'runtime-config 读取超时', (limited) => read(url, limited), signal)
  }
}
