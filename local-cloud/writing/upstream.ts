import { readErrorText, readRetryAfterMs } from '@main/cloud/answers'
import { createConnectionPool } from '@main/cloud/transport/clients'
import { withTimeoutSignal } from '@main/support/timeout-signal'
import { delay } from '@shared/async/waits'
import { secureServiceUrl } from '@shared/cloud/service-url'
import { sanitizeLog, withoutSecret } from '@shared/logging/redact'
import { asRecord, asText, errorCode, errorMessage, trimmedText, type UnknownRecord } from '@shared/values'
import { Refusal } from '../http'
import { readChatAnswer } from './chat-answer'
import { toChatRequest } from './chat-request'
import type { Piece, Pieces } from './completion'
import { concede } from './concessions'
import { liftThinkTags } from './think-tags'
import { createThinkingRoom } from './thinking-room'

const INVALID_REQUEST = [400, 422]
/** Over its rate limit, or still loading the model. */
const BUSY = [429, 503]
const MAX_WAITS = 3
const FIRST_WAIT_MS = 2000
const LONGEST_WAIT_MS = 30_000
/** A shorter one is the stand-in that a local server asks for, and may well be a word of the story. */
const SHORTEST_REAL_KEY = 12
const TOO_SLOW = '等待回答超时，模型较慢时可在设置中调高「AI 任务时限」'

export interface UpstreamOptions {
  /** An OpenAI-compatible endpoint: its origin, its base (`…/v1`), or the whole address of its chat completions. */
  url: string
  key?: string
  /** Serves every line. Without it, a line's own model name is sent. */
  model?: string
  /** The writing model's window and its output limit, in tokens. */
  contextWindow?: number
  maxTokens?: number
}

const tokenCount = (text = '') => (/^[1-9]\d*$/.test(text.trim()) ? Number(text) : undefined)

export function upstreamFromEnvironment(env: NodeJS.ProcessEnv): UpstreamOptions | undefined {
  const url = trimmedText(env.PLOTVANE_MODEL_URL)
  if (!url) return undefined
  return {
    url,
    key: trimmedText(env.PLOTVANE_MODEL_KEY),
    model: trimmedText(env.PLOTVANE_MODEL),
    contextWindow: tokenCount(env.PLOTVANE_MODEL_CONTEXT),
    maxTokens: tokenCount(env.PLOTVANE_MODEL_MAX_TOKENS),
  }
}

function chatCompletionsUrl(address: string, setting: string): string {
  const base = secureServiceUrl(address, `模型服务（${setting}）`)
  const { pathname, search } = new URL(address)
  if (base.endsWith('/chat/completions')) return base + search
  return `${base}${pathname === '/' ? '/v1' : ''}/chat/completions${search}`
}

export type Upstream = ReturnType<typeof createUpstream>

export function createUpstream({ url, key, model }: UpstreamOptions, setting = 'PLOTVANE_MODEL_URL') {
  const endpoint = chatCompletionsUrl(url, setting)
  const headers = { 'Content-Type': 'application/json', ...(key && { Authorization: `Bearer ${key}` }) }
  // A model on the author's own machine may think for longer than any default limit.
  const pool = createConnectionPool({ headersTimeout: 0, bodyTimeout: 0 })
  const askWithRoom = createThinkingRoom()
  const withoutKey = (text: string) => sanitizeLog(withoutSecret(text, key))

  function toRefusal(error: unknown): Refusal {
    if (error instanceof Refusal) return error
    const { cause } = asRecord(error)
    const isDown = errorCode(cause) === 'ECONNREFUSED'
    const reason = isDown
      ? `连接不上 ${new URL(endpoint).origin}，请确认它已启动`
      : errorMessage(cause) || errorMessage(error)
    return new Refusal(502, withoutKey(`模型服务调用失败：${reason}`))
  }

  async function describeRefusal(response: Response): Promise<Refusal> {
    const { status } = response
    const said = await readErrorText(response)
    const hint = !model && /model/i.test(said) ? '（尚未用 PLOTVANE_MODEL 指定模型名称）' : ''
    const retryAfter = response.headers.get('retry-after')
    // From the cloud, 401 means that the author's session has expired; here it is the model key that is wrong.
    return new Refusal(
      status === 401 ? 403 : status,
      withoutKey(`模型服务返回 ${status}：${said}${hint}`),
      undefined,
      retryAfter ? { 'retry-after': retryAfter } : {},
    )
  }

  /** A refused request has cost nothing, so it may be sent again: later to a busy server, plainer to a strict one. */
  async function send(request: UnknownRecord, signal: AbortSignal, waits = 0): Promise<Response> {
    const response = await pool.fetch(endpoint, { method: 'POST', headers, body: JSON.stringify(request), signal })
    if (response.ok) return response
    const plainer = INVALID_REQUEST.includes(response.status) && concede(request, await response.clone().text())
    const refusal = await describeRefusal(response)
    if (plainer) return send(plainer, signal, waits)

    const waitMs = readRetryAfterMs(response) ?? FIRST_WAIT_MS * 2 ** waits
    if (!BUSY.includes(response.status) || waits === MAX_WAITS || waitMs > LONGEST_WAIT_MS) throw refusal
    await delay(waitMs, signal)
    return send(request, signal, waits + 1)
  }

  /** Relays put their complaints, and the key with them, into the answer's text. */
  function withoutEchoedKey(piece: Piece): Piece {
    return 'delta' in piece ? { ...piece, delta: withoutSecret(piece.delta, key, SHORTEST_REAL_KEY) } : piece
  }

  async function* read(response: Response): AsyncGenerator<Piece> {
    try {
      for await (const piece of liftThinkTags(readChatAnswer(response))) yield withoutEchoedKey(piece)
    } catch (error) {
      throw toRefusal(error)
    }
  }

  return {
    /** `limitMs` bounds the wait for the answer to begin. The signal ends the request at the model as well. */
    complete(request: UnknownRecord, signal: AbortSignal, limitMs = 0): Promise<Pieces> {
      async function ask(chat: UnknownRecord): Promise<Pieces> {
        try {
          return read(await withTimeoutSignal(limitMs, TOO_SLOW, (limited) => send(chat, limited), signal))
        } catch (error) {
          throw toRefusal(error)
        }
      }
      return askWithRoom(toChatRequest(request, model || asText(request.model).replace(/^.*::/, '')), ask)
    },
    close: pool.close,
  }
}
