import type { SiteCookie } from '@desktop/types'
import { isSiteDomain } from './addresses'

const IP_MONITOR_AUTH_COOKIE_NAMES = [
  'sessionid',
  'sessionid_ss',
  'sid_tt',
  'sid_guard',
  'uid_tt',
  'uid_tt_ss',
  'passport_auth_status',
  'passport_auth_status_ss',
  'session_tlb_tag',
  'sid_ucp_v1',
  'ssid_ucp_v1',
]

export const isLoginCookie = ({ name, domain }: Pick<SiteCookie, 'name' | 'domain'>, siteOrigin: string): boolean =>
  IP_MONITOR_AUTH_COOKIE_NAMES.includes(name) && isSiteDomain(domain, siteOrigin)
