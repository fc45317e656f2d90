import { getErrorMessage } from '@shared/logging/error-message'
import { sanitizeLog } from '@shared/logging/redact'
import { trimmedText } from '@shared/values'

const AI_REQUEST_TIMEOUT_MS = 180_000
const SHOWN_BODY_LENGTH = 4000

export interface AiRequest {
  url: string
  init?: RequestInit
  /** Opens the error texts, such as "图片下载". */
  providerLabel: string
  externalSignal?: AbortSignal
  /** Runs until the answer's headers arrive. Zero means no limit. */
  timeoutMs?: number
}

export async function readErrorMessage(response: Response, label: string): Promise<string> {
  const body = await response.text().catch(() => '')
  const requestId = trimmedText(response.headers.get('x-request-id'))
  const detail = getErrorMessage(body, '') || body.trim() || `${response.status} ${response.statusText}`
  return `${label} 请求失败：${sanitizeLog(detail, SHOWN_BODY_LENGTH)}${requestId && `（请求ID：${requestId}）`}`
}

/** A request to a provider that does not go through the model kit. Answers only a successful response. */
export async function performAiRequest(request: AiRequest): Promise<Response> {
  const { url, init, providerLabel, externalSignal, timeoutMs = AI_REQUEST_TIMEOUT_MS } = request
  const timeout = new AbortController()
  const timer = timeoutMs > 0 ? setTimeout(() => timeout.abort(), timeoutMs) : undefined
  try {
    const signal = externalSignal ? AbortSignal.any([externalSignal, timeout.signal]) : timeout.signal
    const response = await fetch(url, { ...init, signal })
    if (!response.ok) throw new Error(await readErrorMessage(response, providerLabel))
    return response
  } catch (error) {
    if (error !== timeout.signal.reason || externalSignal?.aborted) throw error
    throw new Error(`${providerLabel} 请求超时，请检查网络、代理或模型服务状态。`)
  } finally {
    clearTimeout(timer)
  }
}
