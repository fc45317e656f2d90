import { randomInt, randomUUID } from 'node:crypto'
import { clockLeadOf } from '@main/support/clock-lead'
import { withTimeoutSignal } from '@main/support/timeout-signal'
import { retry } from '@shared/async/retry'
import { isSameAccount } from '@shared/cloud/scope'
import { asRecord, errorMessage, isRecord, trimmedText } from '@shared/values'
import { discardBody, readErrorText, readJson } from '../answers'
import { cloudError, refreshFailedError, scopeChangedError } from '../errors'
import type { CloudPresence } from '../transport/presence'
import { rawHttpRequest } from '../transport/raw'
import { singleFlight } from './single-flight'
import type { SessionStore } from './store'
import { buildSessionFromLogin, readLoginAnswer, type StoredSession, shouldRefresh } from './stored-session'

type Presence = Pick<CloudPresence, 'assert'>

const RETRY_PAUSES_MS = [250, 500]
const ATTEMPT_TIMEOUT_MS = 60_000

/** Only these refusals end a session. Any other may be a passing fault of the cloud or of a proxy. */
const TERMINAL_AUTH_CODES = new Set([
  'DESKTOP_AUTH_INVALID_REFRESH',
  'DESKTOP_AUTH_SESSION_REVOKED',
  'DESKTOP_AUTH_REAUTH_REQUIRED',
  'DESKTOP_AUTH_DEVICE_MISMATCH',
  'DESKTOP_AUTH_REFRESH_OPERATION_CONFLICT',
  'DESKTOP_AUTH_ACCOUNT_DISABLED',
])

async function requestNewTokens(session: StoredSession, presence: Presence): Promise<Response> {
  const { cloudBaseUrl, refreshToken, deviceId, pendingRefreshOperationId: operationId } = session
  const post = (signal: AbortSignal) =>
    rawHttpRequest(`${cloudBaseUrl}/api/desktop/auth/refresh`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ refreshToken, deviceId, operationId }),
      signal,
    })
  async function send(_attempt: number, isLast: boolean): Promise<Response> {
    await presence.assert(cloudBaseUrl)
    const response = await withTimeoutSignal(ATTEMPT_TIMEOUT_MS, '请求超时', post)
    if (response.status < 500 || isLast) return response
    await discardBody(response)
    throw new Error(`HTTP ${response.status}`)
  }
  return retry(send, { pauses: RETRY_PAUSES_MS.map((ms) => ms + randomInt(150)) }).catch((cause) => {
    throw refreshFailedError(`刷新砚舟写作登录令牌失败：${errorMessage(cause, '传输层异常')}`, { cause })
  })
}

function authCodeOf(answer: unknown): string {
  const body = asRecord(answer)
  const details = [asRecord(body.error).details, body.details].find(isRecord)
  return trimmedText(details?.authCode) || trimmedText(body.authCode)
}

/** Answers a newer session where one has been saved meanwhile; else it throws. */
async function handleRefusal(store: SessionStore, session: StoredSession, response: Response): Promise<StoredSession> {
  const authCode = authCodeOf(await readJson(response.clone()))
  if (!TERMINAL_AUTH_CODES.has(authCode))
    throw refreshFailedError(`刷新砚舟写作登录失败：${await readErrorText(response)}`)
  if (await store.signOut('refresh-rejected', session)) {
    throw cloudError('砚舟写作登录状态已失效（服务端已明确拒绝当前设备会话），请重新登录。', {
      code: 'AUTH_SESSION_EXPIRED',
      authReason: 'refresh-rejected',
      authCode,
    })
  }
  const stored = await store.reload()
  if (stored && stored.refreshToken !== session.refreshToken) return stored
  throw refreshFailedError('刷新砚舟写作登录状态时本地凭据暂时不可用，请稍后重试。')
}

/** On a machine whose clock is a day ahead, every new token would else look expired, and each request ask for another. */
interface CloudClock {
  leadMs: number
}

async function refresh(store: SessionStore, presence: Presence, clock: CloudClock, loaded: StoredSession) {
  const isRenewed = (stored: StoredSession) =>
    stored.refreshToken !== loaded.refreshToken && !shouldRefresh(stored, clock.leadMs)
  // The id is on disk before the cloud hears it: an answer lost in a crash can then be asked for again.
  const session = await store
    .update((stored) =>
      isRenewed(stored) || stored.pendingRefreshOperationId
        ? undefined
        : { ...stored, pendingRefreshOperationId: randomUUID() },
    )
    .catch((cause) => {
      if (asRecord(cause).code === 'AUTH_LOGIN_REQUIRED') throw cause
      throw refreshFailedError('无法安全保存登录续期状态，请稍后重试。', { cause })
    })
  if (isRenewed(session)) return session

  const response = await requestNewTokens(session, presence)
  clock.leadMs = clockLeadOf(response)
  if (response.status === 401 || response.status === 403) return handleRefusal(store, session, response)
  if (!response.ok) throw refreshFailedError(`砚舟写作刷新登录失败：${await readErrorText(response)}`)
  const login = readLoginAnswer(await readJson(response))
  if (!login) throw refreshFailedError('砚舟写作刷新登录失败：云端的回答不完整，请重新登录')
  return store.saveIfCurrent(session, (stored) =>
    buildSessionFromLogin(stored.cloudBaseUrl, stored.deviceId, login, stored),
  )
}

export type SessionRefresher = ReturnType<typeof createSessionRefresher>

export function createSessionRefresher(store: SessionStore, presence: Presence) {
  const clock: CloudClock = { leadMs: 0 }
  const refreshOnce = singleFlight((session: StoredSession) => refresh(store, presence, clock, session))

  async function refreshDuskmereSession(): Promise<StoredSession | null> {
    const session = await store.load()
    return session && refreshOnce(session)
  }

  /** A session whose access token is good for a request. */
  async function ensureDuskmereSession({ forceRefresh = false } = {}): Promise<StoredSession> {
    const session = await store.require()
    if (!forceRefresh && !shouldRefresh(session, clock.leadMs)) return session
    const refreshed = await refreshOnce(session)
    // What one account began must not be sent, and billed, under another that signed in meanwhile.
    if (!isSameAccount(session, refreshed)) throw scopeChangedError()
    return refreshed
  }

  return { refreshDuskmereSession, ensureDuskmereSession }
}
