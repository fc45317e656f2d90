import { asRecord, errorCode, errorMessage, finiteNumber, isRecord, trimmedList } from '@shared/values'
import { JimengError } from './error'
import { jimengRequest } from './requests'
import { jimengSettings } from './settings'

interface JimengCredit {
  giftCredit: number
  purchaseCredit: number
  vipCredit: number
  totalCredit: number
}

interface LiveStatus {
  valid: boolean
  /** A later check may succeed. */
  retryable: boolean
  code?: string
  message?: string
}

const SESSION_EXPIRED = 'JIMENG_SESSION_EXPIRED'
const SIGNS_OF_EXPIRY = /session|token|login|passport|登录|过期|失效|无效/i

const postAsImagePage = (uri: string, sessionId: string, data: unknown) =>
  jimengRequest('POST', uri, sessionId, {
    data,
    headers: { Referer: `${jimengSettings().baseUrl}/ai-tool/image/generate` },
  })

export async function getCredit(sessionId: string): Promise<JimengCredit> {
  const { credit } = asRecord(await postAsImagePage('/commerce/v1/benefits/user_credit', sessionId, {}))
  if (!isRecord(credit)) throw new JimengError('API_ERROR', '即梦没有返回积分')
  const giftCredit = finiteNumber(credit.gift_credit) ?? 0
  const purchaseCredit = finiteNumber(credit.purchase_credit) ?? 0
  const vipCredit = finiteNumber(credit.vip_credit) ?? 0
  return { giftCredit, purchaseCredit, vipCredit, totalCredit: giftCredit + purchaseCredit + vipCredit }
}

/** Claims the daily credit when there is none left. */
export async function ensureCredit(sessionId: string): Promise<void> {
  const { totalCredit } = await getCredit(sessionId)
  if (totalCredit > 0) return
  await postAsImagePage('/commerce/v1/benefits/credit_receive', sessionId, { time_zone: 'Asia/Shanghai' })
}

const isLiveUserId = (id: unknown) =>
  typeof id === 'number' ? Number.isFinite(id) && id > 0 : typeof id === 'string' && !['', '0'].includes(id.trim())

function liveStatusOf(account: unknown): LiveStatus {
  const { user_id, message, errmsg, data } = asRecord(account)
  const inner = asRecord(data)
  if (isLiveUserId(user_id) || isLiveUserId(inner.user_id)) return { valid: true, retryable: false }
  const [reason = ''] = trimmedList([message, errmsg, inner.message, inner.description])
  const { error_code = 0 } = inner
  const hasExpired = Number(error_code) !== 0 || SIGNS_OF_EXPIRY.test(reason)
  return {
    valid: false,
    retryable: !hasExpired,
    code: hasExpired ? SESSION_EXPIRED : 'JIMENG_VALIDATION_UNAVAILABLE',
    message: reason || '即梦账户验证未返回用户信息',
  }
}

/** Never rejects. */
export async function getTokenLiveStatusResult(sessionId: string): Promise<LiveStatus> {
  try {
    const params = { account_sdk_source: 'web' }
    return liveStatusOf(await jimengRequest('POST', '/passport/account/info/v2', sessionId, { params }))
  } catch (error) {
    const code = error instanceof JimengError ? errorCode(error) : 'JIMENG_NETWORK_ERROR'
    return { valid: false, retryable: code !== SESSION_EXPIRED, code, message: errorMessage(error) }
  }
}
