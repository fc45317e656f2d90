import https from 'node:https'
import { isIP } from 'node:net'
import { normalizeHost, pinnedLookup } from './addresses'
import { ALLOWED_MIMES } from './media-kinds'
import type { ManagedMediaDependencies } from './types'

const HEADERS = { Accept: ALLOWED_MIMES.media.join(','), 'User-Agent': 'VQ-Canvas/1.0' }

function headersFromIncoming(incoming: NodeJS.Dict<string[]>): Headers {
  const headers = new Headers()
  for (const [name, values = []] of Object.entries(incoming)) {
    for (const value of values) headers.append(name, value)
  }
  return headers
}

/** Over a connection of its own to one of the given addresses. It answers when the headers have arrived. */
export const defaultRequest: NonNullable<ManagedMediaDependencies['request']> = (url, addresses, timeoutMs, init) =>
  new Promise((resolve, reject) => {
    const host = normalizeHost(url.hostname)
    const request = https.request({
      host,
      port: 443,
      path: url.pathname + url.search,
      method: init.method ?? 'GET',
      headers: { ...HEADERS, ...init.headers },
      agent: false,
      lookup: pinnedLookup(addresses),
      rejectUnauthorized: true,
      servername: isIP(host) ? '' : host,
      timeout: timeoutMs,
    })
    request.on('timeout', () => request.destroy(new Error('MANAGED_REFERENCE_TIMEOUT')))
    request.on('error', reject)
    request.on('response', (response) => {
      const headers = headersFromIncoming(response.headersDistinct)
      resolve({ status: response.statusCode ?? 0, headers, body: response, cancel: () => void response.destroy() })
    })
    request.end()
  })
