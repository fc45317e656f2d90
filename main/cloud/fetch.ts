import { randomUUID } from 'node:crypto'
import { WORKSPACE_CLOUD_SYNC_PROTOCOL_HEADER, WORKSPACE_CLOUD_SYNC_PROTOCOL_VERSION } from '@shared/cloud/headers'
import { isSameAccount } from '@shared/cloud/scope'
import type { CloudScope, PublicSession } from '@shared/cloud/types'
import { getErrorMessage } from '@shared/logging/error-message'
import { sanitizeLog } from '@shared/logging/redact'
import { asText, errorCode, isOneOf } from '@shared/values'
import { discardBody } from './answers'
import {
  cloudError,
  duskmereLoginRequiredError,
  refreshFailedError,
  STORAGE_FAILURES,
  scopeChangedError,
} from './errors'
import { type CloudHeaders, currentBillingProject } from './headers'
import { assertSamePayer } from './payer'
import type { SessionRefresher } from './session/refresh'
import type { SessionStore } from './session/store'
import type { StoredSession } from './session/stored-session'
import type { ConnectionPools } from './transport/clients'
import type { CloudPresence } from './transport/presence'
import { type CloudRequestInit, isStreamBody } from './transport/request'
import { withWorkspaceTransportRetry } from './transport/retry'
import {
  chooseTransport,
  classifyRequest,
  type LongTransportOptions,
  type RequestKind,
  WORKSPACE_SYNC_PATH,
} from './transport/routing'

export interface CloudFetchOptions extends LongTransportOptions {
  billingProjectId?: string
  /** The request is refused, unsent, when the account or the team is no longer this one. */
  expectedScope?: CloudScope
  retryOnUnauthorized?: boolean
}

/** Answers for every status; the caller checks it. */
export type CloudFetch = (path: string, init?: CloudRequestInit, options?: CloudFetchOptions) => Promise<Response>

const DOT_SEGMENT = /\/(?:\.|%2e){1,2}(?:[/?#]|$)/i

interface Dependencies {
  store: SessionStore
  refresher: SessionRefresher
  headers: CloudHeaders
  pools: ConnectionPools
  presence: Pick<CloudPresence, 'assert'>
}

interface Call {
  path: string
  init: CloudRequestInit
  options: CloudFetchOptions
  kind: RequestKind
  requestId: string
  billingHeaders: Record<string, string>
}

export function assertExpectedCloudScope(session: PublicSession | null, expected: CloudScope): void {
  const holds =
    session?.user.id === expected.userId &&
    session.activeOrganizationId === (expected.organizationId ?? null) &&
    session.activeTeamId === (expected.teamId ?? null)
  if (!holds) throw scopeChangedError()
}

function buildHeaders(call: Call, accountHeaders: Record<string, string>, attempt: number): Headers {
  const headers = new Headers(call.init.headers)
  for (const [name, value] of Object.entries({ ...call.billingHeaders, ...accountHeaders })) headers.set(name, value)
  if (call.path.startsWith(WORKSPACE_SYNC_PATH)) {
    headers.set(WORKSPACE_CLOUD_SYNC_PROTOCOL_HEADER, String(WORKSPACE_CLOUD_SYNC_PROTOCOL_VERSION))
  }
  if (call.kind.isWorkspace) {
    headers.set('x-client-request-id', call.requestId)
    headers.set('x-client-request-attempt', String(attempt + 1))
  }
  return headers
}

function transportError({ path, kind, requestId }: Call, failures: string[], cause: unknown): Error {
  const operation = kind.operationId ? ` operationId=${kind.operationId}` : ''
  const message = `云端请求失败（${kind.method} ${path}${operation} requestId=${requestId}）：${failures.join('；') || '传输层异常'}`
  return cloudError(sanitizeLog(message), { code: 'CLOUD_TRANSPORT_ERROR', cause })
}

async function sendWithSession(
  { store, headers: source, pools, presence }: Dependencies,
  call: Call,
  session: StoredSession,
) {
  const { path, init, options, kind, requestId } = call
  const failures: string[] = []

  async function operation(attempt: number): Promise<Response> {
    if (options.expectedScope) {
      assertExpectedCloudScope(session, options.expectedScope)
      assertExpectedCloudScope(store.current, options.expectedScope)
    }
    if (kind.isOrder) assertSamePayer(session)
    const { label, send, isOrdinary } = chooseTransport(kind, attempt, options, pools)
    const headers = buildHeaders(call, source.authHeaders(session), attempt)
    if (!isOrdinary) headers.set('x-client-transport', label)
    try {
      await presence.assert(session.cloudBaseUrl)
      return await send(session.cloudBaseUrl + path, { ...init, method: kind.method, headers })
    } catch (error) {
      const message = getErrorMessage(error, '传输层异常')
      const attemptName = `request=${requestId} attempt=${attempt + 1} transport=${label} ${kind.method} ${path}`
      console.warn(sanitizeLog(`[workspace-cloud] ${attemptName} failed: ${message}`))
      failures.push(`${label}: ${message}`)
      throw error
    }
  }

  try {
    return await withWorkspaceTransportRetry({ retryable: kind.isRetryable, signal: init.signal, operation })
  } catch (error) {
    throw kind.isWorkspace && errorCode(error) !== 'CLOUD_SCOPE_CHANGED' ? transportError(call, failures, error) : error
  }
}

/** The session to try after the cloud refused the access token of `refused`. */
async function renewedSession({ store, refresher }: Dependencies, refused: StoredSession): Promise<StoredSession> {
  const stored = await store.reload()
  if (stored && stored.accessToken !== refused.accessToken) return stored
  const refreshed = await refresher.refreshDuskmereSession().catch((cause) => {
    const message = getErrorMessage(cause)
    console.warn('[cloud-auth] access token refresh failed:', message)
    if (['AUTH_SESSION_EXPIRED', 'AUTH_SESSION_REFRESH_FAILED'].includes(errorCode(cause))) throw cause
    throw refreshFailedError(`砚舟写作登录续期失败：${message}`, { cause })
  })
  if (refreshed) return refreshed
  const authReason = store.unavailableReason
  if (isOneOf(authReason, STORAGE_FAILURES))
    throw refreshFailedError('本地登录凭据暂时无法读取，请稍后重试。', { authReason })
  throw duskmereLoginRequiredError(authReason)
}

export function createCloudFetch(dependencies: Dependencies): CloudFetch {
  return async (path, init = {}, options = {}) => {
    // Appended to the base address, anything else could name another host.
    if (!path.startsWith('/')) throw new Error(`云端请求路径必须以 / 开头：${path}`)
    // An id that is ".." would lead the request to another operation.
    if (DOT_SEGMENT.test(path)) throw new Error('云端请求路径无效')
    const formProjectId = init.body instanceof FormData ? asText(init.body.get('projectId')) : ''
    const projectId = options.billingProjectId || currentBillingProject() || formProjectId
    const billingHeaders = path.startsWith('/api/desktop/')
      ? await dependencies.headers.billingProjectRequestHeaders(projectId)
      : {}
    const session = await dependencies.refresher.ensureDuskmereSession()
    const call = { path, init, options, kind: classifyRequest(path, init), requestId: randomUUID(), billingHeaders }

    const response = await sendWithSession(dependencies, call, session)
    if (response.status !== 401 || options.retryOnUnauthorized === false) return response
    const renewed = await renewedSession(dependencies, session).catch(async (error) => {
      await discardBody(response)
      throw error
    })
    // One account's request must never land in another, and a stream is spent.
    if (!isSameAccount(session, renewed) || isStreamBody(init.body)) return response
    await discardBody(response)
    return sendWithSession(dependencies, call, renewed)
  }
}
