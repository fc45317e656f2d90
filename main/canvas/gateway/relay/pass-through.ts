/*
 * Relays a gateway request to the cloud and hands the cloud's answer back to the canvas.
 * passThrough wraps the whole trip: cloudTarget picks the cloud path and headers, relayToCloud
 * sends the request, and whatever is thrown on the way becomes a failure answer. Whether a body
 * can be sent twice decides how it is sent, whether a 401 may be retried, and which error code the
 * canvas sees after one.
 */
import { discardBody, readJson } from '@main/cloud/answers'
import { getErrorMessage } from '@shared/logging/error-message'
import { asRecord, errorCode } from '@shared/values'
import { answerFailure, streamCloudResponse, writeJson } from '../answers'
import { declaredLengthOf, MAX_REPLAYABLE_BODY_BYTES } from '../body'
import type { GatewayExchange } from '../exchange'

const PASSED_HEADERS = ['accept', 'content-type', 'x-twc-install-id', 'x-request-id', 'idempotency-key']
const LOST_LOGIN_CODES = ['AUTH_LOGIN_REQUIRED', 'AUTH_SESSION_EXPIRED']

function cloudTarget({ gateway, projectId, request, url }: GatewayExchange) {
  const headers: Record<string, string> = {}
  for (const name of PASSED_HEADERS) {
    const value = request.headers[name]
    // A blank or array-valued header is dropped; a kept one goes on untrimmed.
    if (typeof value === 'string' && value.trim()) headers[name] = value
  }
  if (projectId) headers['x-seedance-local-project-id'] = projectId
  if (url.pathname !== '/api/v2/vq/runtime-config') {
    // The full local path stays behind the prefix: /api/v2/x?a=1 becomes
    // /api/desktop/canvas-pro/api/v2/x?a=1.
    return { path: `/api/desktop/canvas-pro${url.pathname}${url.search}`, headers }
  }
  // The config token goes out with this one path and no other.
  headers['x-desktop-config-token'] = gateway.options.desktopConfigReadToken
  return { path: `/api/desktop/runtime-config${url.search}`, headers }
}

/** A code tells more than a text, in which "401" may as well be part of a port or an id. */
function isLoginLost(error: unknown): boolean {
  // The error's own code wins over its cause's. Once a code is found the text is not read, so
  // ECONNREFUSED with "401" in its message is no lost login.
  const code = errorCode(error) || errorCode(asRecord(error).cause)
  return code ? LOST_LOGIN_CODES.includes(code) : /登录|\b401\b/.test(getErrorMessage(error))
}

async function relayToCloud(exchange: GatewayExchange): Promise<void> {
  const { gateway, method, request, response, body, hungUp } = exchange
  const isRead = method === 'GET'
  const length = declaredLengthOf(request)
  // Without a declared length the size is unknown before reading, so such a body is streamed
  // rather than held in memory.
  const isReplaySafe = isRead || (length !== undefined && length <= MAX_REPLAYABLE_BODY_BYTES)
  const { path, headers } = cloudTarget(exchange)
  // What the canvas sends may cost something or be kept, so only a read ends with its caller.
  const init = isRead
    ? { method, headers, signal: hungUp }
    : { method, headers, body: isReplaySafe ? await body.read() : body.stream() }
  // A retry sends the same init again, which a consumed stream could not serve.
  const answer = await gateway.options.cloudFetch(path, init, { retryOnUnauthorized: isReplaySafe })
  if (answer.ok) return streamCloudResponse(answer, response)
  if (answer.status === 401) {
    await discardBody(answer)
    // A streamed body is spent, and the canvas has to send it again.
    const error = isReplaySafe ? 'CANVAS_LOGIN_REQUIRED' : 'CANVAS_UPLOAD_RETRY_REQUIRED'
    return writeJson(response, 401, { success: false, error })
  }
  writeJson(response, answer.status, (await readJson(answer)) ?? { success: false, error: 'EXTERNAL_ERROR' })
}

export async function passThrough(exchange: GatewayExchange): Promise<void> {
  try {
    await relayToCloud(exchange)
  } catch (error) {
    const failure = isLoginLost(error) ? { code: 'CANVAS_LOGIN_REQUIRED', cause: error } : error
    answerFailure(exchange, 'cloud pass-through', failure, {
      fallbackCode: 'CANVAS_CLOUD_UNAVAILABLE',
      fallbackMessage: '画布云端请求失败。',
    })
  }
}
