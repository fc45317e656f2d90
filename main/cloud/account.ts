import { randomUUID } from 'node:crypto'
import { LOCAL_PROOF_HEADER, proveLocally } from '@main/support/local-cloud-key'
import { withTimeoutSignal } from '@main/support/timeout-signal'
import { parseCanvasBalance } from '@shared/cloud/balance'
import { findValidTeamMembership, isSameAccount, normalizeScopeId } from '@shared/cloud/scope'
import { isLoopbackUrl } from '@shared/cloud/service-url'
import type { ActiveScope, CloudBalanceSnapshot, LoginRequest, PublicSession } from '@shared/cloud/types'
import { withoutSecret } from '@shared/logging/redact'
import { asRecord, errorCode, errorMessage } from '@shared/values'
import { discardBody, readErrorText, readJson } from './answers'
import { cloudError } from './errors'
import type { CloudFetch } from './fetch'
import type { SessionRefresher } from './session/refresh'
import { singleFlight } from './session/single-flight'
import type { SessionStore } from './session/store'
import {
  buildSessionFromLogin,
  type CloudLogin,
  isCloudUser,
  readLoginAnswer,
  readMemberships,
  resolveDuskmereCloudBaseUrl,
  type StoredSession,
  toPublicSession,
} from './session/stored-session'
import type { CloudPresence } from './transport/presence'

const LOGIN_TIMEOUT_MS = 30_000
const LOGOUT_TIMEOUT_MS = 8000
const BALANCE_TIMEOUT_MS = 8000

type Presence = Pick<CloudPresence, 'assert'>

function postJson(url: string, body: unknown, signal: AbortSignal, headers?: Record<string, string>) {
  // A redirect would carry the password or the token to an address that nobody has checked.
  return fetch(url, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...headers },
    body: JSON.stringify(body),
    redirect: 'manual',
    signal,
  })
}

/** Lets a local cloud of this system user make the account. */
function localProofHeader(baseUrl: string, username: string, password: string): Record<string, string> {
  if (!isLoopbackUrl(baseUrl)) return {}
  return { [LOCAL_PROOF_HEADER]: proveLocally('account', Number(new URL(baseUrl).port), username, password) }
}

function requestLogin(
  presence: Presence,
  baseUrl: string,
  credentials: Omit<LoginRequest, 'cloudBaseUrl'> & { deviceId: string; accountId?: string },
): Promise<CloudLogin> {
  return withTimeoutSignal(LOGIN_TIMEOUT_MS, '登录请求超时，请检查网络后重试。', async (signal) => {
    const headers = localProofHeader(baseUrl, credentials.username, credentials.password)
    const url = `${baseUrl}/api/desktop/auth/login`
    const response = await presence
      .assert(baseUrl)
      .then(() => postJson(url, credentials, signal, headers))
      .catch((error) => {
        if (errorCode(error) === 'LOCAL_CLOUD_REPLACED') throw error
        signal.throwIfAborted()
        const detail = errorMessage(asRecord(error).cause) || errorMessage(error)
        throw new Error(`无法连接云服务（${baseUrl}）：${detail}`, { cause: error })
      })
    if (!response.ok) {
      throw cloudError(withoutSecret(await readErrorText(response), credentials.password), { status: response.status })
    }
    const login = readLoginAnswer(await readJson(response))
    if (!login) throw new Error('砚舟写作登录失败：云端的回答不完整，请稍后重试')
    return login
  })
}

interface SignInDependencies {
  store: SessionStore
  presence: Presence
  defaultBaseUrl: string
  authHeaders(session: StoredSession): Record<string, string>
}

export function createSignIn({ store, presence, defaultBaseUrl, authHeaders }: SignInDependencies) {
  // Of overlapping sign-ins and sign-outs, the last one to begin wins.
  let latestOperation = 0

  async function loginDuskmere({
    username: typedName,
    password,
    cloudBaseUrl,
    ...wishes
  }: LoginRequest): Promise<PublicSession> {
    const username = typedName.trim()
    if (!username || !password) throw new Error('请输入砚舟写作账号和密码。')
    const operation = ++latestOperation
    const previous = await store.load()
    const baseUrl = resolveDuskmereCloudBaseUrl(cloudBaseUrl ?? '', previous?.cloudBaseUrl ?? defaultBaseUrl)
    const deviceId = previous?.deviceId ?? `plotvane-${randomUUID()}`
    // A local cloud whose accounts are lost makes this one anew. The jobs and orders of this machine belong to its id.
    const last = isLoopbackUrl(baseUrl) ? await store.readLastUser() : undefined
    const accountId = last?.name === username ? last.id : undefined
    const login = await requestLogin(presence, baseUrl, { username, password, deviceId, accountId, ...wishes })
    if (operation !== latestOperation) {
      throw cloudError('登录状态已发生变化，已忽略过期的登录响应。', { code: 'AUTH_SESSION_OPERATION_SUPERSEDED' })
    }
    const team = (await store.readTeams())[login.user.id] ?? previous
    return toPublicSession(await store.save(buildSessionFromLogin(baseUrl, deviceId, login, team)))
  }

  /** Signs out here first; the cloud is told afterwards, as far as it can be reached. */
  async function logoutDuskmere(): Promise<void> {
    latestOperation++
    const session = await store.load()
    await store.signOut('explicit-logout')
    if (!session) return
    const body = { refreshToken: session.refreshToken, revokeAll: false, deviceId: session.deviceId }
    const url = `${session.cloudBaseUrl}/api/desktop/auth/logout`
    const tell = () => postJson(url, body, AbortSignal.timeout(LOGOUT_TIMEOUT_MS), authHeaders(session))
    await presence
      .assert(session.cloudBaseUrl)
      .then(tell)
      .then(discardBody, () => {})
  }

  return { loginDuskmere, logoutDuskmere }
}

interface AccountDependencies {
  store: SessionStore
  ensureSession: SessionRefresher['ensureDuskmereSession']
  cloudFetch: CloudFetch
}

async function rereadAccount({ store, cloudFetch }: AccountDependencies): Promise<PublicSession> {
  const asked = await store.require()
  const response = await cloudFetch('/api/desktop/auth/me')
  if (!response.ok) throw cloudError(`读取云账号失败：${await readErrorText(response)}`, { status: response.status })
  const { user, memberships } = asRecord(await response.json())
  const withAnswer = (stored: StoredSession) => ({
    ...stored,
    user: isCloudUser(user) ? user : stored.user,
    memberships: Array.isArray(memberships) ? readMemberships(memberships) : stored.memberships,
  })
  return toPublicSession(
    await store.update((stored) => (isSameAccount(stored, asked) ? withAnswer(stored) : undefined)),
  )
}

/** Without a team it falls back to the account's first one. */
function withActiveScope(session: StoredSession, scope: Partial<ActiveScope>): StoredSession {
  const organizationId = normalizeScopeId(scope.activeOrganizationId)
  const teamId = normalizeScopeId(scope.activeTeamId)
  if (organizationId && teamId && !findValidTeamMembership(session.memberships, organizationId, teamId)) {
    throw new Error('当前账号不属于该团队，请刷新账号状态后重试。')
  }
  return { ...session, activeOrganizationId: organizationId, activeTeamId: teamId }
}

export function createAccount(dependencies: AccountDependencies) {
  const { store, ensureSession, cloudFetch } = dependencies

  async function getDuskmerePublicSession(): Promise<PublicSession | null> {
    const session = await store.load()
    return session && toPublicSession(session)
  }

  async function setDuskmereActiveScope(scope: Partial<ActiveScope>): Promise<PublicSession> {
    return toPublicSession(await store.update((stored) => withActiveScope(stored, scope)))
  }

  async function fetchDesktopBalance(): Promise<CloudBalanceSnapshot> {
    const asked = await ensureSession()
    const init = { headers: { Accept: 'application/json' }, signal: AbortSignal.timeout(BALANCE_TIMEOUT_MS) }
    const response = await cloudFetch('/api/user/balance', init)
    if (!response.ok) {
      await discardBody(response)
      throw new Error('Cloud balance unavailable')
    }
    const body = await readJson(response)
    if (!isSameAccount(asked, await store.load())) throw new Error('Cloud balance account changed')
    return parseCanvasBalance(body)
  }

  return {
    getDuskmerePublicSession,
    activeWorkspaceTeamId: async () => (await store.load())?.activeTeamId ?? '',
    fetchDuskmereMe: singleFlight(() => rereadAccount(dependencies)),
    setDuskmereActiveScope,
    fetchDesktopBalance,
  }
}
