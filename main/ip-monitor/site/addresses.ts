// What belongs to the listing site, whose origin is a setting.
import { ipMonitorList } from './list-api'

export const loginStatusAddress = (siteOrigin: string): string =>
  `${siteOrigin}/mp/agw/media/user_login_status_api?is_new_register=true&aid=791322`

// The site expects the unfilled placeholder.
export const businessLoginAddress = (siteOrigin: string): string =>
  `${siteOrigin}/api/origin/cp/user/login/v2/v:version?aid=791322`

/** The site is reached with "www." and without. */
const bareOrigin = (siteOrigin: string) => siteOrigin.replace('://www.', '://')

/** A page that the login window may show. */
export function isSiteAddress(address: string, siteOrigin: string): boolean {
  if (!URL.canParse(address)) return false
  const { origin, username, password } = new URL(address)
  return !username && !password && [siteOrigin, bareOrigin(siteOrigin)].includes(origin)
}

export function isListAddress(address: string, siteOrigin: string): boolean {
  if (!URL.canParse(address)) return false
  const { origin, pathname, username, password } = new URL(address)
  return !username && !password && `${origin}${pathname}` === ipMonitorList(siteOrigin)
}

/** Whether a cookie's domain is the site's or lies within it. */
export function isSiteDomain(domain: string, siteOrigin: string): boolean {
  const site = new URL(bareOrigin(siteOrigin)).hostname
  const name = domain.replace(/^\./, '').toLowerCase()
  return name === site || name.endsWith(`.${site}`)
}
