import type { WritingGatewayFetch, WritingGatewayOptions } from '@main/cloud/writing/gateway'
import { NEVER_CONNECTED } from '@shared/ai/line-faults'
import { sanitizeLog } from '@shared/logging/redact'
import { asRecord, dropUndefined, errorCode, errorMessage, finiteNumber } from '@shared/values'
import {
  MAX_REQUEST_BYTES,
  type RelayAnswer,
  type RelayCall,
  type RelayFailureFields,
  type RelayRequest,
} from './messages'

const MAX_OPEN = 5
const MAX_ERROR_LENGTH = 800
const REFUSED = { code: 'RELAY_REFUSED', requestNotSent: true }
const ACCOUNT_REFUSALS = ['CLOUD_SCOPE_CHANGED', 'AUTH_LOGIN_REQUIRED']

export interface ModelRelayOptions {
  gateway: WritingGatewayFetch
  /** Throws to refuse. Answers the project that is billed, and whether only one account will do. */
  authorize(request: RelayRequest): Promise<WritingGatewayOptions>
  /** False while the host is closing or changing accounts. */
  isAccepting?(): boolean
  send(answer: RelayAnswer): void
}

interface OpenRequest {
  jobId: string
  controller: AbortController
  reader?: ReadableStreamDefaultReader<Uint8Array>
  isReading: boolean
}

function codesOf(error: unknown, depth = 0): string[] {
  return error && depth < 8 ? [errorCode(error), ...codesOf(asRecord(error).cause, depth + 1)] : []
}

function describeFailure(error: unknown): RelayFailureFields {
  const fields = asRecord(error)
  if (ACCOUNT_REFUSALS.includes(errorCode(error))) return REFUSED
  // The request waited for a new token, and none came.
  if (errorCode(error) === 'AUTH_SESSION_REFRESH_FAILED') return { code: errorCode(error), requestNotSent: true }
  const statusCode = finiteNumber(fields.statusCode ?? fields.status)
  const unreached = codesOf(error).find((code) => NEVER_CONNECTED.test(code))
  return dropUndefined({
    statusCode,
    retryAfterMs: finiteNumber(fields.retryAfterMs),
    responseReceived: statusCode !== undefined,
    code: unreached ?? (errorCode(error) || undefined),
    requestNotSent: unreached !== undefined || fields.requestNotSent === true || undefined,
  })
}

/** The host's half, one for each utility process. It never repeats a request, and holds one piece of a body at most. */
export function createModelRelay({ gateway, authorize, isAccepting = () => true, send }: ModelRelayOptions) {
  const open = new Map<string, OpenRequest>()

  function sendError(id: string, text: string, fields: RelayFailureFields): void {
    send({ type: 'http-error', id, message: sanitizeLog(text).slice(0, MAX_ERROR_LENGTH), ...fields })
  }

  function abort(id: string): void {
    const request = open.get(id)
    open.delete(id)
    request?.controller.abort()
    request?.reader?.cancel().catch(() => {})
  }

  async function forward(message: RelayRequest): Promise<void> {
    const { id, jobId, model, body } = message
    if (!isAccepting() || open.size >= MAX_OPEN || Buffer.byteLength(body) > MAX_REQUEST_BYTES) {
      return sendError(id, '模型并发或请求大小超过限制', REFUSED)
    }
    const request: OpenRequest = { jobId, controller: new AbortController(), isReading: false }
    const { signal } = request.controller
    open.set(id, request)
    let isAuthorized = false
    try {
      const billing = await authorize(message)
      if (signal.aborted || !isAccepting()) throw new Error('账号作用域已停止接受模型请求')
      isAuthorized = true
      const settings = { model, aiTimeoutSeconds: 600, aiDeadlineMode: 'client-controlled' } as const
      const response = await gateway(settings, undefined, { body, signal }, billing)
      if (signal.aborted) return await response.body?.cancel()
      if (!response.body) throw new Error('模型响应没有正文流')
      request.reader = response.body.getReader()
      const type = response.headers.get('content-type') ?? 'application/json'
      send({ type: 'http-head', id, status: response.status, headers: [['content-type', type]] })
    } catch (error) {
      if (!open.delete(id)) return
      sendError(id, errorMessage(error, '模型请求失败'), isAuthorized ? describeFailure(error) : REFUSED)
    }
  }

  async function pull(id: string): Promise<void> {
    const request = open.get(id)
    if (!request?.reader || request.isReading) return
    request.isReading = true
    try {
      const { done, value } = await request.reader.read()
      if (!open.has(id)) return
      request.isReading = false
      if (done) open.delete(id)
      send(done ? { type: 'http-end', id } : { type: 'http-chunk', id, bytes: value })
    } catch (error) {
      if (open.delete(id)) sendError(id, errorMessage(error, '模型流已中断'), { responseReceived: true })
    }
  }

  return {
    receive(call: RelayCall): void {
      if (call.type === 'http-request') void forward(call)
      else if (call.type === 'http-pull') void pull(call.id)
      else abort(call.id)
    },
    /** Ends the open requests, all or those of one job, and tells the utility why. The relay stays usable. */
    abortAll(reason: string, jobId?: string): void {
      for (const [id, request] of [...open]) {
        if (jobId !== undefined && request.jobId !== jobId) continue
        abort(id)
        sendError(id, reason, { responseReceived: request.reader !== undefined })
      }
    },
  }
}
