import { withTimeoutSignal } from '@main/support/timeout-signal'
import { isUntakenStatus } from '@shared/ai/line-faults'
import { REMEDY, SLOW_MODEL_ADVICE } from '@shared/ai/remedy'
import { withoutSecret } from '@shared/logging/redact'
import { asRecord, asText, recordList, trimmedText, type UnknownRecord } from '@shared/values'
import { Refusal } from '../http'
import { trustsHomeNetwork } from '../model-address'
import { createAnswerRoom } from './answer-room'
import { readChatAnswer } from './chat-answer'
import { toChatRequest } from './chat-request'
import type { Piece, Pieces } from './completion'
import { createTokenCount } from './counted-tokens'
import { createThoughtKeeper } from './kept-thoughts'
import { createModelLine } from './model-line'
import { createThoughtLifter } from './think-tags'
import { DEFAULT_MAX_TOKENS, type UpstreamOptions } from './upstream-options'
import { liftWrittenCalls } from './written-calls'

/** A shorter one is the stand-in that a local server asks for, and may well be a word of the story. */
const SHORTEST_REAL_KEY = 12
const TOO_SLOW = `等待回答超时${REMEDY}${SLOW_MODEL_ADVICE}`

const SAID_NOTHING = `模型没有返回正文${REMEDY}请重试；如果总是这样，请检查 .env 中的 PLOTVANE_MODEL 是不是对话模型`

const UNITS: Record<string, number> = { k: 1000, m: 1_000_000 }

/** As model pages write it, too: 32k, 32,000 and 1M. */
function tokenCount(text = ''): number | undefined {
  const [, amount, unit = ''] = /^(\d+(?:\.\d+)?)([km]?)$/.exec(text.toLowerCase().replace(/[\s,]/g, '')) ?? []
  return Math.round(Number(amount) * (UNITS[unit] ?? 1)) || undefined
}

export function upstreamFromEnvironment(env: NodeJS.ProcessEnv): UpstreamOptions | undefined {
  const url = trimmedText(env.PLOTVANE_MODEL_URL)
  if (!url) return undefined
  return {
    url,
    key: trimmedText(env.PLOTVANE_MODEL_KEY),
    model: trimmedText(env.PLOTVANE_MODEL),
    contextWindow: tokenCount(env.PLOTVANE_MODEL_CONTEXT),
    maxTokens: tokenCount(env.PLOTVANE_MODEL_MAX_TOKENS),
    trustsHomeNetwork: trustsHomeNetwork(env),
  }
}

/** For so long a failure can still be told with its status. Then whoever waits learns that the model is thinking. */
const QUIET_MS = 15_000

/** Resolves once the answer has begun or, where nobody reads along, once it is whole. `hear` is told of each piece. */
async function begin(pieces: AsyncGenerator<Piece>, isReadAlong: boolean, hear: () => void): Promise<Pieces> {
  const askedAt = performance.now()
  const first: Piece[] = []
  for (let next = await pieces.next(); !next.done; next = await pieces.next()) {
    if (!isReadAlong) hear()
    const isQuiet = !isReadAlong || performance.now() - askedAt < QUIET_MS
    if (next.value.kind === 'pulse' && isQuiet) continue
    first.push(next.value)
    if (isReadAlong) break
  }
  return (async function* () {
    yield* first
    yield* pieces
  })()
}

export type Upstream = ReturnType<typeof createUpstream>

export function createUpstream(options: UpstreamOptions) {
  const { key, model, maxTokens = DEFAULT_MAX_TOKENS } = options
  const line = createModelLine(options)
  const thoughts = createThoughtKeeper()
  const liftThoughts = createThoughtLifter()
  const askWithRoom = createAnswerRoom(maxTokens)
  const count = createTokenCount()

  /** Relays put their complaints, and the key with them, into the answer's text. */
  function withoutEchoedKey(piece: Piece): Piece {
    return 'delta' in piece ? { ...piece, delta: withoutSecret(piece.delta, key, SHORTEST_REAL_KEY) } : piece
  }

  async function* read(response: Response, chat: UnknownRecord): AsyncGenerator<Piece> {
    const { model, messages } = chat
    // After a tool's result the studio knows how to get an answer from a model that falls silent.
    let isSilent = recordList(messages).every(({ role }) => role !== 'tool')
    let hasAnswered = false
    try {
      const pieces = liftWrittenCalls(liftThoughts(thoughts.listen(readChatAnswer(response)), model), chat)
      for await (const piece of pieces) {
        if (piece.kind === 'end' && piece.usage) count.compare(chat, piece.usage)
        if (isSilent && piece.kind === 'end' && piece.finishReason === 'stop') throw new Error(SAID_NOTHING)
        isSilent &&= piece.kind === 'pulse'
        hasAnswered ||= piece.kind !== 'pulse'
        yield withoutEchoedKey(piece)
      }
    } catch (error) {
      // Whoever has set the time limit words it.
      if (asRecord(error).name === 'AbortError') throw error
      const refusal = line.toRefusal(error)
      // What has begun to answer is paid for, and must not pass for an order that nobody took on.
      throw hasAnswered && isUntakenStatus(refusal.status) ? new Refusal(502, refusal.message) : refusal
    }
  }

  return {
    /**
     * `limitMs` bounds the wait for the answer to begin, and each pause of one that is read whole. The signal ends the
     * request at the model as well.
     */
    complete(request: UnknownRecord, signal: AbortSignal, limitMs = 0): Promise<Pieces> {
      const chat = toChatRequest(request, model || asText(request.model).replace(/^.*::/, ''))
      const begun = async (asked: UnknownRecord, limited: AbortSignal, hear: () => void) => {
        const whole = thoughts.putBack(asked)
        return begin(read(await line.send(whole, limited), whole), request.stream === true, hear)
      }
      return askWithRoom(chat, (asked) =>
        withTimeoutSignal(limitMs, TOO_SLOW, (...limit) => begun(asked, ...limit), signal).catch((error) => {
          throw line.toRefusal(error)
        }),
      )
    },
    asEstimated: count.asEstimated,
    close: line.close,
  }
}
