/*
 * Matches cookies to request addresses by domain, scheme and path; `isSentTo` compares domains in
 * the form `bareDomain` gives them.
 */
import type { SiteCookie } from './types'

export const bareDomain = ({ domain }: Pick<SiteCookie, 'domain'>) => domain.replace(/^\./, '').toLowerCase()

/** Whether a request to the address carries the cookie. */
export function isSentTo(cookie: SiteCookie, { protocol, hostname, pathname }: URL): boolean {
  const domain = bareDomain(cookie)
  if (hostname !== domain && (cookie.hostOnly || !hostname.endsWith(`.${domain}`))) return false
  if (cookie.secure && protocol !== 'https:' && hostname !== 'localhost' && hostname !== '127.0.0.1') return false
  // The added slash keeps matches to whole path segments: `/docs` covers `/docs` and `/docs/a`,
  // but not `/docsearch`.
  return pathname === cookie.path || pathname.startsWith(cookie.path.endsWith('/') ? cookie.path : `${cookie.path}/`)
}
