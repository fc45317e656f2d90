import { chinaMonth } from '@shared/ip-monitor/calendar'
import { asRecord } from '@shared/values'
import { businessLoginAddress, loginStatusAddress } from './addresses'
import { ipPageUrl, parseIpPage } from './list-api'

/** Whether the list can be read with the login. Throws when the site leaves that open. */
export async function verifyIpLogin(
  siteOrigin: string,
  fetchJson: (address: string) => Promise<unknown>,
): Promise<boolean> {
  const status = asRecord(await fetchJson(loginStatusAddress(siteOrigin)))
  const { is_login: isLoggedIn } = asRecord(status.data)
  if (status.code !== 0 || typeof isLoggedIn !== 'boolean') throw new Error('红果授权状态查询失败，请检查网络后重试')
  if (!isLoggedIn) return false
  const business = asRecord(await fetchJson(businessLoginAddress(siteOrigin)))
  if (business.code !== 0) throw new Error('红果账号已登录，但业务授权未完成，请在原站窗口重试')
  parseIpPage(await fetchJson(ipPageUrl({ siteOrigin, month: chinaMonth(), page: 1, pageSize: 1 })))
  return true
}
