import { readErrorText, withTimeoutSignal } from '@main/cloud/answers'
import { createConnectionPool } from '@main/cloud/transport/clients'
import { secureServiceUrl } from '@shared/cloud/service-url'
import { REDACTED, sanitizeLog } from '@shared/logging/redact'
import { asRecord, asText, errorMessage, trimmedText, type UnknownRecord } from '@shared/values'
import { Refusal } from '../http'
import { readChatAnswer } from './chat-answer'
import { toChatRequest } from './chat-request'
import type { Piece, Pieces } from './completion'

export interface UpstreamOptions {
  /** An OpenAI-compatible endpoint: its origin, its base (`…/v1`), or the whole address of its chat completions. */
  url: string
  key?: string
  /** Serves every line. Without it, a line's own model name is sent. */
  model?: string
}

export function upstreamFromEnvironment(env: NodeJS.ProcessEnv): UpstreamOptions | undefined {
  const url = trimmedText(env.PLOTVANE_MODEL_URL)
  return url ? { url, key: trimmedText(env.PLOTVANE_MODEL_KEY), model: trimmedText(env.PLOTVANE_MODEL) } : undefined
}

function chatCompletionsUrl(address: string): string {
  const base = secureServiceUrl(address, '模型服务（PLOTVANE_MODEL_URL）')
  const { pathname, search } = new URL(address)
  if (base.endsWith('/chat/completions')) return base + search
  return `${base}${pathname === '/' ? '/v1' : ''}/chat/completions${search}`
}

export type Upstream = ReturnType<typeof createUpstream>

export function createUpstream({ url, key, model }: UpstreamOptions) {
  const endpoint = chatCompletionsUrl(url)
  const headers = { 'Content-Type': 'application/json', ...(key && { Authorization: `Bearer ${key}` }) }
  // A model on the author's own machine may think for longer than any default limit.
  const pool = createConnectionPool({ headersTimeout: 0, bodyTimeout: 0 })
  const withoutKey = (text: string) => sanitizeLog(key ? text.replaceAll(key, REDACTED) : text)

  function toRefusal(error: unknown): Refusal {
    if (error instanceof Refusal) return error
    return new Refusal(
      502,
      withoutKey(`模型服务调用失败：${errorMessage(asRecord(error).cause) || errorMessage(error)}`),
    )
  }

  async function send(request: UnknownRecord, signal: AbortSignal): Promise<Response> {
    const body = JSON.stringify(toChatRequest(request, model || asText(request.model).replace(/^.*::/, '')))
    const response = await pool.fetch(endpoint, { method: 'POST', headers, body, signal })
    if (response.ok) return response
    const message = withoutKey(`模型服务返回 ${response.status}：${await readErrorText(response)}`)
    const retryAfter = response.headers.get('retry-after')
    // From the cloud, 401 means that the author's session has expired; here it is the model key that is wrong.
    throw new Refusal(
      response.status === 401 ? 403 : response.status,
      message,
      undefined,
      retryAfter ? { 'retry-after': retryAfter } : {},
    )
  }

  async function* read(response: Response): AsyncGenerator<Piece> {
    try {
      yield* readChatAnswer(response)
    } catch (error) {
      throw toRefusal(error)
    }
  }

  return {
    /** `limitMs` bounds the wait for the answer to begin. The signal ends the request at the model as well. */
    async complete(request: UnknownRecord, signal: AbortSignal, limitMs = 0): Promise<Pieces> {
      try {
        return read(await withTimeoutSignal(limitMs, '等待回答超时', (limited) => send(request, limited), signal))
      } catch (error) {
        throw toRefusal(error)
      }
    },
    close: pool.close,
  }
}
