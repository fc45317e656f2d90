import { isSentTo } from './cookies'
import type { Partition, SiteCookie } from './types'

const SAME_SITE: Record<string, SiteCookie['sameSite']> = { none: 'no_restriction', lax: 'lax', strict: 'strict' }

/** The folder of the request's path, which a cookie without a path of its own is for. */
const defaultPath = ({ pathname }: URL) => pathname.slice(0, pathname.lastIndexOf('/')) || '/'

/** A line of `Set-Cookie` in the answer to `url`. Nothing for a cookie that the site may not set. */
export function parseSetCookie(line: string, url: URL, now = Date.now()): SiteCookie | undefined {
  const [pair = '', ...rest] = line.split(';')
  const equals = pair.indexOf('=')
  if (equals < 1) return undefined
  const attributes = new Map(
    rest.map((part) => {
      const [key = '', ...value] = part.split('=')
      return [key.trim().toLowerCase(), value.join('=').trim()]
    }),
  )
  const domain = attributes.get('domain')?.replace(/^\./, '').toLowerCase()
  const path = attributes.get('path')
  const maxAge = Number.parseInt(attributes.get('max-age') ?? '', 10)
  const lasting = maxAge > 0 ? now + maxAge * 1000 : 0
  const expires = Number.isNaN(maxAge) ? Date.parse(attributes.get('expires') ?? '') : lasting
  const cookie: SiteCookie = {
    name: pair.slice(0, equals).trim(),
    value: pair.slice(equals + 1).trim(),
    domain: domain ? `.${domain}` : url.hostname,
    path: path?.startsWith('/') ? path : defaultPath(url),
    secure: attributes.has('secure'),
    httpOnly: attributes.has('httponly'),
    sameSite: SAME_SITE[attributes.get('samesite')?.toLowerCase() ?? ''] ?? 'unspecified',
    // A date that has passed, with which a site takes a cookie back; 0 would stand for none.
    ...(!Number.isNaN(expires) && { expirationDate: Math.max(1, expires / 1000) }),
    hostOnly: !domain,
  }
  return isSentTo({ ...cookie, path: '/' }, url) ? cookie : undefined
}

/**
 * A request of the host with the partition's cookies and user agent, which keeps the cookies of the answer. It follows
 * no redirect. Hold the partition around several requests, or its browser starts and ends with each.
 */
export async function fetchInPartition(
  partition: Pick<Partition, 'cookies' | 'setCookies' | 'userAgent'>,
  address: string,
  init: Omit<RequestInit, 'redirect' | 'headers'> & { headers?: Record<string, string> } = {},
): Promise<Response> {
  const [cookies, userAgent] = await Promise.all([partition.cookies(address), partition.userAgent()])
  const headers = new Headers({ 'user-agent': userAgent, ...init.headers })
  if (cookies.length) headers.set('cookie', cookies.map(({ name, value }) => `${name}=${value}`).join('; '))
  const response = await fetch(address, { ...init, headers, redirect: 'error' })
  const received = response.headers.getSetCookie().flatMap((line) => parseSetCookie(line, new URL(address)) ?? [])
  if (received.length) await partition.setCookies(received)
  return response
}
