// Reads a model server's answer in the chat form, streamed or whole.
import { randomUUID } from 'node:crypto'
import { getErrorMessage } from '@shared/logging/error-message'
import { asRecord, asText, finiteNumber, isRecord, parseJson, recordList, type UnknownRecord } from '@shared/values'
import type { Piece, ToolCall, Usage } from './completion'
import { contentText } from './request'

const DONE = Symbol('done')

/** The words of single servers for the common endings. */
const FINISH_REASONS: Array<[RegExp, string]> = [
  [/^(eos|eos_token|end_turn|stop_sequence)$/, 'stop'],
  [/^(max_tokens|model_length)$/, 'length'],
  [/^(sensitive|safety)$/, 'content_filter'],
]
const FAILED_FINISH = /error|abort|insufficient/

function readFinishReason(value: unknown): string {
  const reason = asText(value).toLowerCase()
  if (FAILED_FINISH.test(reason)) throw new Error(`回答中途失败（${reason}）`)
  return FINISH_REASONS.find(([pattern]) => pattern.test(reason))?.[1] ?? reason
}

async function* readLines(body: ReadableStream<Uint8Array>): AsyncGenerator<string> {
  const reader = body.getReader()
  const decoder = new TextDecoder()
  let rest = ''
  try {
    for (let read = await reader.read(); !read.done; read = await reader.read()) {
      const lines = (rest + decoder.decode(read.value, { stream: true })).split('\n')
      rest = lines.pop() ?? ''
      yield* lines
    }
    yield rest
  } finally {
    await reader.cancel().catch(() => {})
  }
}

async function* readPayloads(response: Response): AsyncGenerator<UnknownRecord | typeof DONE> {
  if (!response.body || !response.headers.get('content-type')?.includes('text/event-stream')) {
    const payload = asRecord(parseJson(await response.text()))
    yield payload
    if (Array.isArray(payload.choices)) yield DONE
    return
  }
  for await (const line of readLines(response.body)) {
    if (line.startsWith('error:')) yield { error: line.slice('error:'.length) }
    if (!line.startsWith('data:')) continue
    const data = line.slice('data:'.length).trim()
    yield data === '[DONE]' ? DONE : asRecord(parseJson(data))
  }
}

function readUsage(usage: UnknownRecord): Usage {
  return {
    inputTokens: finiteNumber(usage.prompt_tokens) ?? 0,
    outputTokens: finiteNumber(usage.completion_tokens) ?? 0,
    reasoningTokens: finiteNumber(asRecord(usage.completion_tokens_details).reasoning_tokens),
    cachedTokens: finiteNumber(asRecord(usage.prompt_tokens_details).cached_tokens),
  }
}

function joinToolCalls(calls: Map<unknown, ToolCall>, fragments: unknown): void {
  for (const fragment of recordList(fragments)) {
    const key = fragment.index ?? fragment.id ?? calls.size
    const call = calls.get(key) ?? { id: asText(fragment.id) || `call_${randomUUID()}`, name: '', arguments: '' }
    const { name, arguments: input } = asRecord(fragment.function)
    calls.set(key, { id: call.id, name: call.name || asText(name), arguments: call.arguments + asText(input) })
  }
}

/** Throws when the answer reports an error or breaks off, so that half a text is never passed on as a whole one. */
export async function* readChatAnswer(response: Response): AsyncGenerator<Piece> {
  const calls = new Map<unknown, ToolCall>()
  let finishReason = ''
  let usage: Usage | undefined
  for await (const payload of readPayloads(response)) {
    if (payload === DONE) {
      finishReason ||= calls.size ? 'tool_calls' : 'stop'
      break
    }
    if (payload.error || payload.object === 'error') throw new Error(getErrorMessage(payload.error ?? payload))
    const [choice = {}] = recordList(payload.choices)
    const message = asRecord(choice.delta ?? choice.message)
    const reasoning = asText(message.reasoning_content) || asText(message.reasoning)
    const text = contentText(message.content)
    if (reasoning) yield { kind: 'reasoning', delta: reasoning }
    if (text) yield { kind: 'text', delta: text }
    joinToolCalls(calls, message.tool_calls)
    finishReason = readFinishReason(choice.finish_reason) || finishReason
    const counts = payload.usage ?? choice.usage
    if (isRecord(counts)) usage = readUsage(counts)
  }
  if (!finishReason) throw new Error('回答不完整或格式无法识别')
  for (const call of calls.values()) yield { kind: 'tool-call', call }
  yield { kind: 'end', finishReason, usage }
}
