/*
 * Sends JSON to the backend and hands back failures as results rather than exceptions, except for
 * a path that is refused. A request has its path checked and its headers built, waits for the
 * session check and goes out. Its answer is read, the session is checked once more, and only then
 * is a new CSRF token kept. The headers and the session check are exported as well, for senders of
 * other bodies.
 */
import { asRecord, errorMessage, parseJson } from '@shared/values'
import { buildVqBillingProjectHeaders, resolveBillingProject } from './billing'
import { getWebCsrfToken, setWebCsrfToken } from './csrf'
import { failedResult, refusalText, sessionChangedError, VqWebHttpError, type WebResult } from './http-error'
import { overConnection } from './lost-connection'
import { keepPageKey, proofHeaders } from './page-key'
import { validateApiPath } from './paths'
import { sealedFetch } from './sealed-fetch'
import { waitForWebSessionCheck } from './session-check'

export type WebFetch = (address: string, init: RequestInit) => Promise<Response>

interface WebFetchOptions {
  method?: string
  headers?: Record<string, string>
  /** A blob is JSON already. */
  body?: unknown
  /** In place of the page's own client. */
  fetchImpl?: WebFetch
  billingProject?: { projectId?: string | null; projectName?: string }
}

const PROTOCOL_VERSION = '7'
const SESSION_PATH = '/api/vq-web/auth/session'
const AUTH_PATHS = '/api/vq-web/auth/'

export const FETCH_MISSING = 'Web transport is unavailable because fetch is not present'

/**
 * Looked up at each call. Without a global fetch it gives undefined, which vqWebFetchJson turns
 * into a TRANSPORT_UNAVAILABLE result.
 */
export const pageFetch = (): WebFetch | undefined => (typeof fetch === 'undefined' ? undefined : sealedFetch)

/** What every request to the backend carries, whatever its body. */
export function requestHeaders(
  path: string,
  method: string,
  billingProject: WebFetchOptions['billingProject'],
): Record<string, string> {
  const { projectId, projectName } = resolveBillingProject(billingProject)
  // Other methods get `false` here, and a missing token is an empty string; spreading either adds
  // no header.
  const csrfToken = ['POST', 'PUT', 'PATCH', 'DELETE'].includes(method.toUpperCase()) && getWebCsrfToken()
  return {
    'x-vq-protocol-version': PROTOCOL_VERSION,
    ...proofHeaders(path),
    ...(csrfToken && { 'x-vq-csrf-token': csrfToken }),
    ...buildVqBillingProjectHeaders(projectId, projectName),
  }
}

/** No request goes out, and no answer comes in, under an account that another tab has changed. */
async function isSessionKept(path: string, retryUnavailable?: boolean): Promise<boolean> {
  // The session path does not wait: a check that reads the session through this module would
  // otherwise wait for itself. The query is cut off first, so `?refresh=1` changes nothing.
  return path.split('?', 1)[0] === SESSION_PATH || waitForWebSessionCheck(retryUnavailable)
}

export async function assertSessionKept(path: string): Promise<void> {
  if (!(await isSessionKept(path))) throw sessionChangedError()
}

function refusal(path: string, status: number, data: unknown): VqWebHttpError {
  const { error, message } = asRecord(data)
  const told = refusalText(error, message)
  if (status === 426)
    return new VqWebHttpError(told ?? '客户端协议版本过旧，请升级后重试', {
      status,
      code: 'UPGRADE_REQUIRED',
      details: data,
    })
  const text = told ?? `HTTP ${status}`
  if (status !== 401) return new VqWebHttpError(text, { status, code: `HTTP_${status}`, details: data })
  // The store knows a lost session by these words. Who signs in has none.
  const worded =
    /登录状态已失效|请重新登录/.test(text) || path === `${AUTH_PATHS}login`
      ? text
      : `${text}（登录状态已失效，请重新登录）`
  return new VqWebHttpError(worded, { status, code: 'UNAUTHORIZED', details: data })
}

/** The one way of JSON to the backend. It throws for a path that is not the backend's, and for nothing else. */
export async function vqWebFetchJson(path: string, options: WebFetchOptions = {}): Promise<WebResult> {
  validateApiPath(path)
  const { method = 'GET', headers, body, fetchImpl = pageFetch(), billingProject } = options
  if (!fetchImpl) return failedResult(new VqWebHttpError(FETCH_MISSING, { code: 'TRANSPORT_UNAVAILABLE' }))
  // Later keys win, so a caller's header gives way to one set here under the same spelling.
  const sent = {
    ...headers,
    Accept: 'application/json',
    ...(body !== undefined && { 'Content-Type': 'application/json' }),
    ...requestHeaders(path, method, billingProject),
  }
  if (!(await isSessionKept(path))) return failedResult(sessionChangedError())

  let response: Response
  try {
    // A redirect rejects like a lost connection does, and both end as a result with status 0.
    response = await overConnection(
      fetchImpl(path, {
        method,
        headers: sent,
        credentials: 'include',
        redirect: 'error',
        ...(body !== undefined && { body: body instanceof Blob ? body : JSON.stringify(body) }),
      }),
    )
  } catch (cause) {
    return failedResult(new VqWebHttpError(errorMessage(cause, 'Web request failed'), { details: cause }))
  }
  keepPageKey(response.headers)
  // A body that breaks off counts as empty, so the status still decides the result.
  const text = await response.text().catch(() => '')
  const data = parseJson(text)
  // The account may have changed while the answer was under way. A check that could not tell is
  // not repeated here, and the answer is then dropped too.
  if (!(await isSessionKept(path, false))) return failedResult(sessionChangedError())

  // The header goes before the body, and the body counts only under the auth paths.
  const token =
    response.headers.get('x-vq-csrf-token') ?? (path.startsWith(AUTH_PATHS) ? asRecord(data).csrfToken : undefined)
  if (token) setWebCsrfToken(token)
  const { ok, status } = response
  // What a refusal carried is found in `error.details`; the result's own `data` stays unset.
  return ok ? { ok, status, data } : failedResult(refusal(path, status, data))
}
