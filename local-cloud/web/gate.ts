import type { IncomingHttpHeaders } from 'node:http'
import { asText } from '@shared/values'
import { Refusal } from '../http'

const PROTOCOL_VERSION = '7'
export const CSRF_COOKIE = 'vq_csrf_token'

export interface RequestHead {
  method: string
  path: string
  headers: IncomingHttpHeaders
}

export function cookiesOf({ cookie = '' }: IncomingHttpHeaders): Map<string, string> {
  return new Map(
    cookie.split(';').map((part) => {
      const [name = '', ...value] = part.split('=')
      return [name.trim(), value.join('=').trim()]
    }),
  )
}

export const isWebPath = (path: string) => path.startsWith('/api/vq-web/')

/** The studio's host sends no origin. A web page does, and must not spend the author's model key. */
export function assertNoWebPage({ headers }: RequestHead): void {
  if (headers.origin) throw new Refusal(403, '本地云不接受来自网页的请求')
}

/** A web page that is not the studio's own must not spend the author's model key, nor read the works. */
export function assertOwnOrigin({ path, headers }: RequestHead): void {
  const isForeign = headers.origin !== undefined && headers.origin !== `http://${headers.host}`
  // Pictures and scripts of other pages are fetched without an origin. Following a link here is nobody's harm.
  const isFetchedFrom =
    path.startsWith('/api/') && ['cross-site', 'same-site'].includes(asText(headers['sec-fetch-site']))
  if (isForeign || isFetchedFrom) throw new Refusal(403, '本地云不接受来自其他网页的请求')
}

const isRead = ({ method }: RequestHead) => method === 'GET' || method === 'HEAD'

/** Another site can make the browser send the cookies, but cannot read the token among them. */
export function assertCsrfToken(head: RequestHead): void {
  const token = cookiesOf(head.headers).get(CSRF_COOKIE)
  if (!isRead(head) && (!token || head.headers['x-vq-csrf-token'] !== token))
    throw new Refusal(403, '页面已过期，请刷新后重试')
}

/** The browser itself asks for pictures and event streams, without a version. */
export function assertProtocol(head: RequestHead): void {
  const version = head.headers['x-vq-protocol-version']
  if (version !== PROTOCOL_VERSION && !(version === undefined && isRead(head)))
    throw new Refusal(426, '页面已过期，请刷新后重试')
}
