// Reads a model server's answer in the chat form, streamed or whole.

import { randomUUID } from 'node:crypto'
import { getErrorMessage } from '@shared/logging/error-message'
import {
  asRecord,
  asText,
  finiteNumber,
  isRecord,
  parseJson,
  recordList,
  trimmedList,
  type UnknownRecord,
} from '@shared/values'
import type { Piece, ToolCall, Usage } from './completion'
import { contentText } from './request'

interface StreamedCall extends ToolCall {
  index: unknown
}

/** The calls with one fragment more. Some servers number every call 0, or none: there a name with a new id begins the next. */
function joinToolCall(calls: StreamedCall[], fragment: UnknownRecord): StreamedCall[] {
  const { index, id, function: called } = fragment
  const name = asText(asRecord(called).name)
  const { arguments: given } = asRecord(called)
  const input = isRecord(given) ? JSON.stringify(given) : asText(given)

  const at = calls.findLastIndex((call) => index === undefined || call.index === index)
  const last = calls[at]
  if (!last || (last.name && name && last.id !== id)) {
    return [...calls, { index, id: asText(id) || `call_${randomUUID()}`, name, arguments: input }]
  }
  return calls.with(at, { ...last, name: last.name || name, arguments: last.arguments + input })
}

const isWholeCall = (call: ToolCall) => parseJson(call.arguments) !== undefined

const DONE = Symbol('done')

/** The words of single servers. Any other word means that the answer has come to its natural end. */
const LIMIT_FINISH = /length|max.*tokens/
const FILTER_FINISH = /filter|sensitive|safety|refus|prohibited|blocklist/
const FAILED_FINISH = /error|abort|insufficient/

async function* readLines(body: ReadableStream<Uint8Array>): AsyncGenerator<string> {
  const reader = body.getReader()
  const decoder = new TextDecoder()
  /** The pieces of a line that has not ended. A whole answer may come as one line, which is not searched anew for each. */
  let rest: string[] = []
  try {
    for (let read = await reader.read(); !read.done; read = await reader.read()) {
      const [end = '', ...lines] = decoder.decode(read.value, { stream: true }).split('\n')
      rest.push(end)
      if (lines.length === 0) continue
      yield rest.join('')
      rest = lines.splice(-1)
      yield* lines
    }
    yield rest.join('')
  } finally {
    await reader.cancel().catch(() => {})
  }
}

/** Whatever the content type says: some servers stream as plain text, and some answer a wish for a stream as a whole. */
async function* readPayloads(body: ReadableStream<Uint8Array>): AsyncGenerator<UnknownRecord | typeof DONE> {
  const whole: string[] = []
  for await (const line of readLines(body)) {
    const [, field, data = ''] = /^(data|error|event|id|retry|):(.*)$/s.exec(line.trimEnd()) ?? []
    if (field === undefined) whole.push(line)
    else if (field === 'error') yield { error: data }
    else if (field !== 'data') yield {}
    else yield data.trim() === '[DONE]' ? DONE : asRecord(parseJson(data))
  }
  const payload = asRecord(parseJson(whole.join('\n')))
  if (Object.keys(payload).length > 0) yield payload
  if (Array.isArray(payload.choices)) yield DONE
}

function readUsage(usage: UnknownRecord): Usage {
  return {
    inputTokens: finiteNumber(usage.prompt_tokens) ?? 0,
    outputTokens: finiteNumber(usage.completion_tokens) ?? 0,
    reasoningTokens: finiteNumber(asRecord(usage.completion_tokens_details).reasoning_tokens),
    cachedTokens: finiteNumber(asRecord(usage.prompt_tokens_details).cached_tokens),
  }
}

/** What a server complains of in an answer that claims to have succeeded. */
function complaintOf(payload: UnknownRecord): string | undefined {
  if (payload.error || payload.object === 'error') return getErrorMessage(payload.error ?? payload)
  if (Array.isArray(payload.choices) || payload.usage) return undefined
  const { status_code: code, status_msg: status } = asRecord(payload.base_resp)
  const { msg, message, detail } = payload
  return trimmedList([code && status, msg, message, detail])[0]
}

function toEnding(reason: string, refuses: boolean, calls: StreamedCall[]) {
  if (FAILED_FINISH.test(reason)) throw new Error(`回答中途失败（${reason}）`)
  if (LIMIT_FINISH.test(reason)) return { finishReason: 'length', cutsCall: !calls.every(isWholeCall) }
  if (refuses || FILTER_FINISH.test(reason)) return { finishReason: 'content_filter' }
  return { finishReason: calls.length ? 'tool_calls' : 'stop' }
}

/** Throws when the answer reports an error or breaks off, so that half a text is never passed on as a whole one. */
export async function* readChatAnswer(response: Response): AsyncGenerator<Piece> {
  let calls: StreamedCall[] = []
  let reason: string | undefined
  let refuses = false
  let usage: Usage | undefined
  for await (const payload of response.body ? readPayloads(response.body) : []) {
    if (payload === DONE) {
      reason ??= ''
      break
    }
    const complaint = complaintOf(asRecord(payload))
    if (complaint) throw new Error(complaint)
    const [choice = {}] = recordList(asRecord(payload).choices)
    const message = asRecord(choice.delta ?? choice.message)
    const reasoning = asText(message.reasoning_content) || asText(message.reasoning)
    const text = contentText(message.content)
    if (reasoning) yield { kind: 'reasoning', delta: reasoning }
    if (text) yield { kind: 'text', delta: text }
    if (!reasoning && !text) yield { kind: 'pulse' }
    // What is said there is no text of the answer, and need not be understood.
    refuses ||= asText(message.refusal).trim() !== ''
    calls = recordList(message.tool_calls).reduce(joinToolCall, calls)
    reason = asText(choice.finish_reason).toLowerCase() || reason
    const counts = asRecord(payload).usage ?? choice.usage
    if (isRecord(counts)) usage = readUsage(counts)
  }
  if (reason === undefined) throw new Error('回答不完整或格式无法识别')
  const ending = toEnding(reason, refuses, calls)
  if (!ending.cutsCall) for (const { index, ...call } of calls) yield { kind: 'tool-call', call }
  yield { kind: 'end', ...ending, usage }
}
