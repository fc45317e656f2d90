import { asRecord, isRecord, parseJson } from '@shared/values'
import { setWebCsrfToken } from '../transport/csrf'
import { pageFetch, vqWebFetchJson, type WebFetch } from '../transport/fetch-json'
import { failedResult, refusalText, sessionChangedError, VqWebHttpError, type WebResult } from '../transport/http-error'
import { overConnection } from '../transport/lost-connection'
import { makeRawFetch, type RawRequest } from '../transport/raw-fetch'
import { announceWebSessionChange } from '../transport/session-check'
import { dataOf, refusingRecord, sessionOf } from './results'
import type { Fence, SessionScope } from './session-scope'

const AUTH_PATHS = '/api/vq-web/auth/'
const CSRF_HEADER = 'x-vq-csrf-token'

/** One per loaded page: the backend tells by it which state of the works a save was built on. */
export const PAGE_ID = crypto.randomUUID()

/** Each request has an id: browsers send one again whose connection breaks, and the backend must not act twice. */
const pageHeaders = () => ({ 'x-vq-page-id': PAGE_ID, 'x-vq-request-id': crypto.randomUUID() })

/** Both tokens of an answer, and the answer without them. */
async function takeTokens(path: string, response: Response) {
  const headers = new Headers(response.headers)
  const headerToken = headers.get(CSRF_HEADER)?.trim()
  headers.delete(CSRF_HEADER)
  const { status, statusText } = response
  let text: string | null = await response.text()
  const data = path.startsWith(AUTH_PATHS) ? parseJson(text) : undefined
  let bodyToken: string | undefined
  if (isRecord(data) && typeof data.csrfToken === 'string' && data.csrfToken) {
    const { csrfToken, ...rest } = data
    bodyToken = csrfToken
    text = JSON.stringify(rest)
  }
  // These may not be given a body, not even an empty one.
  if ([204, 205, 304].includes(status)) text = null
  return { headerToken, bodyToken, response: new Response(text, { status, statusText, headers }) }
}

/** The answer waits for what it returns. */
type AnswerListener = (headers: Headers) => Promise<void>

/** The adapter's requests: each under a fence, so that no answer, token or refusal outlives its account. */
export function createWebRequests(scope: SessionScope, fetchImpl?: WebFetch) {
  const { captureFence, assertFence, isFenceValid } = scope
  const rawFetch = makeRawFetch(fetchImpl)
  const rawFences = new WeakMap<Response, Fence>()
  const answerListeners = new Set<AnswerListener>()
  const tellAnswered = (headers: Headers) => Promise.all([...answerListeners].map((listener) => listener(headers)))
  let csrfToken = ''

  function acceptToken(token: string): void {
    csrfToken = token
    restoreToken()
  }

  const restoreToken = () => setWebCsrfToken(csrfToken)

  async function send(
    path: string,
    method: string,
    body: unknown,
    projectId: string | null | undefined,
    fence?: Fence,
  ): Promise<WebResult> {
    const stale = () => (fence && !isFenceValid(fence) ? failedResult(sessionChangedError()) : undefined)
    const refused = stale()
    if (refused) return refused
    const client = fetchImpl ?? pageFetch()
    let tokens: { headerToken?: string; bodyToken?: string } = {}
    let answeredHeaders = new Headers()
    const result = await vqWebFetchJson(path, {
      method,
      body,
      headers: pageHeaders(),
      fetchImpl:
        client &&
        (async (address, init) => {
          const { response, ...taken } = await takeTokens(path, await client(address, init))
          tokens = taken
          answeredHeaders = response.headers
          return response
        }),
      ...(projectId !== undefined && { billingProject: { projectId: projectId ?? '' } }),
    })
    if (!stale()) await tellAnswered(answeredHeaders)
    const overtaken = stale()
    if (overtaken) {
      restoreToken()
      return overtaken
    }

    let data = result.ok ? result.data : result.error.details
    if (tokens.bodyToken && isRecord(data)) data = { ...data, csrfToken: tokens.bodyToken }
    const token = tokens.headerToken || tokens.bodyToken?.trim()
    const refusing = refusingRecord(data)
    const hasLoggedOut = !fence && path.endsWith('/logout') && (result.ok ? !refusing : result.status === 401)
    if (token) acceptToken(token)
    else if (hasLoggedOut) acceptToken('')

    if (!result.ok) return failedResult(result.error, result.status > 0 ? data : undefined)
    if (!refusing) return { ...result, data }
    const told = refusalText(refusing.error, refusing.message, asRecord(data).error, asRecord(dataOf(data)).error)
    const { status } = result
    return failedResult(new VqWebHttpError(told ?? 'Web request failed', { status, details: data }), data)
  }

  /** Without `projectId` the page's project is billed, with null nobody. */
  function request(
    path: string,
    method = 'GET',
    body?: unknown,
    projectId?: string | null,
    fence: Fence = captureFence(),
  ): Promise<WebResult> {
    return send(path, method, body, projectId, fence)
  }

  /** Sign-in, sign-out and change of team. Only a success, or the word that nobody is signed in, moves the epoch. */
  function changeSession(path: string, payload: unknown): Promise<WebResult> {
    return scope.runChange(async () => {
      const result = await send(path, 'POST', payload, undefined)
      if (!result.ok && result.status !== 401) return result
      const isSignedOut = !result.ok || path.endsWith('/logout')
      scope.setDraftIdentity(isSignedOut ? undefined : sessionOf(result.data), true)
      announceWebSessionChange()
      return result
    })
  }

  /** Whether the session is still the same, once a change of it that this fence waits for has come to its end. */
  async function settleFence(fence: Fence): Promise<boolean> {
    if (fence.waitForAuthChange && !isFenceValid(fence)) await scope.waitForAuthChange()
    return isFenceValid(fence)
  }

  /** For uploads and streams. Read the answer with `readRawJson`, or as a stream. */
  async function rawRequest(path: string, options: RawRequest = {}, fence: Fence = captureFence()): Promise<Response> {
    assertFence(fence)
    const response = await rawFetch(path, { ...options, headers: { ...options.headers, ...pageHeaders() } })
    const isValid = await settleFence(fence)
    if (!isValid || options.signal?.aborted) {
      await response.body?.cancel().catch(() => {})
      if (isValid) throw options.signal?.reason ?? new Error('Web request canceled')
      restoreToken()
      throw sessionChangedError()
    }
    rawFences.set(response, fence)
    await tellAnswered(response.headers)
    return response
  }

  /** The parsed answer, envelope included. Throws for a refusal. */
  async function readRawJson(response: Response, given?: Fence): Promise<unknown> {
    const fence = rawFences.get(response)
    rawFences.delete(response)
    if (!fence || (given && given.epoch !== fence.epoch))
      throw new VqWebHttpError('Web response did not come from the authenticated transport', {
        code: 'INVALID_RESPONSE',
      })
    const { ok: isSuccess, status } = response
    let text = ''
    try {
      text = await overConnection(response.text())
    } catch (error) {
      if ((await settleFence(fence)) && isSuccess) throw error
    }
    if (!(await settleFence(fence))) {
      restoreToken()
      throw sessionChangedError()
    }
    const parsed = text.trim() ? parseJson(text) : {}
    if (parsed === undefined && isSuccess) JSON.parse(text)
    const data = parsed ?? text

    const token = response.headers.get(CSRF_HEADER)?.trim()
    if (token) acceptToken(token)
    const { error, message } = asRecord(data)
    const refusing = refusingRecord(data)
    if (isSuccess && !refusing) return data
    const inner = asRecord(dataOf(data))
    const told = isSuccess
      ? (refusalText(refusing?.error, refusing?.message, error) ?? 'Web request failed')
      : (refusalText(error, message, inner.error, inner.message, typeof data === 'string' && data.trim()) ??
        `HTTP ${status}`)
    throw new VqWebHttpError(told, { status, details: data })
  }

  return {
    request,
    changeSession,
    settleFence,
    rawRequest,
    readRawJson,
    /** Hears of every answer that the page may take. */
    onAnswer: (listener: AnswerListener) => void answerListeners.add(listener),
  }
}
