/*
 * Translates cookies between the browser's protocol and the layer's own form, one function for
 * each direction. A domain without a leading dot marks a cookie as host-only, and on the way back
 * such a cookie is given by a URL instead of a domain.
 */
import type { Protocol } from 'devtools-protocol'
import { bareDomain } from '../cookies'
import type { SiteCookie } from '../types'

const SAME_SITE = { None: 'no_restriction', Lax: 'lax', Strict: 'strict' } as const
const SAME_SITE_VALUE = { no_restriction: 'None', lax: 'Lax', strict: 'Strict', unspecified: undefined } as const

export function fromBrowserCookie(cookie: Protocol.Network.Cookie): SiteCookie {
  const { name, value, domain, path, secure, httpOnly, sameSite, session, expires } = cookie
  return {
    name,
    value,
    domain,
    path,
    secure,
    httpOnly,
    sameSite: sameSite ? SAME_SITE[sameSite] : 'unspecified',
    ...(!session && { expirationDate: expires }),
    hostOnly: !domain.startsWith('.'),
  }
}

/**
 * A secure host-only cookie with the path `/a` gets an `https` URL that ends in `/a`. Without an
 * `expirationDate`, `expires` stays undefined and the cookie lasts for the session.
 */
export function toBrowserCookie(cookie: SiteCookie): Protocol.Network.CookieParam {
  const { name, value, domain, path, secure, httpOnly, sameSite, expirationDate, hostOnly } = cookie
  return {
    name,
    value,
    // A cookie with a domain of its own is for the subdomains too.
    ...(hostOnly ? { url: `${secure ? 'https' : 'http'}://${bareDomain(cookie)}${path}` } : { domain }),
    path,
    secure,
    httpOnly,
    sameSite: SAME_SITE_VALUE[sameSite],
    expires: expirationDate,
  }
}
