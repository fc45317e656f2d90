import { readJson } from '@main/cloud/answers'
import { readServerEvents } from '@main/cloud/tasks/event-stream'
import { TERMINAL_EVENTS } from '@main/cloud/writing/stream-observer'
import { contentTypeOf } from '@main/support/download'
import {
  asRecord,
  asText,
  finiteNumber,
  isOneOf,
  isRecord,
  parseJson,
  recordList,
  type UnknownRecord,
} from '@shared/values'

const TEXT_EVENTS = ['response.output_text.delta', 'response.refusal.delta']
const REASONING_EVENTS = ['response.reasoning_summary_text.delta', 'response.reasoning_text.delta']

type FinishReason = 'stop' | 'tool_calls' | 'length' | 'content_filter' | 'error'

function finishReasonOf(status: unknown, response: UnknownRecord, callCount: number): FinishReason {
  if (status === 'completed') return callCount ? 'tool_calls' : 'stop'
  const { reason } = asRecord(response.incomplete_details)
  if (status !== 'incomplete') return 'error'
  if (reason === 'content_filter') return reason
  return reason === 'max_output_tokens' ? 'length' : 'error'
}

function usageOf({ usage }: UnknownRecord) {
  const { input_tokens, output_tokens } = asRecord(usage)
  const [input, output] = [finiteNumber(input_tokens) ?? 0, finiteNumber(output_tokens) ?? 0]
  return { prompt_tokens: input, completion_tokens: output, total_tokens: input + output }
}

const toToolCall = ({ call_id, name, arguments: input }: UnknownRecord) => ({
  id: call_id,
  type: 'function',
  function: { name, arguments: input },
})

function toCompletion(response: UnknownRecord) {
  const output = recordList(response.output)
  const parts = output.filter(({ type }) => type === 'message').flatMap(({ content }) => recordList(content))
  const text = parts.map((part) => asText(part.text) || asText(part.refusal)).join('')
  const calls = output.filter(({ type }) => type === 'function_call').map(toToolCall)
  const message = { role: 'assistant', content: text || null, ...(calls.length && { tool_calls: calls }) }
  return {
    object: 'chat.completion',
    choices: [{ index: 0, message, finish_reason: finishReasonOf(response.status, response, calls.length) }],
    usage: usageOf(response),
  }
}

const chunk = (delta: object, finishReason: FinishReason | null = null, more: object = {}) => ({
  object: 'chat.completion.chunk',
  choices: [{ index: 0, delta, finish_reason: finishReason }],
  ...more,
})

async function* toChunks(body: AsyncIterable<Uint8Array>, onDiagnostic: (text: string) => void) {
  let callCount = 0
  let hasFailed = false
  let last: UnknownRecord = {}

  function failure(code: string, message: string) {
    hasFailed = true
    return { error: { code, message } }
  }

  for await (const { data } of readServerEvents(body, undefined, Number.POSITIVE_INFINITY)) {
    if (!data || data === '[DONE]') continue
    const event = asRecord(parseJson(data))
    const { type, delta, item } = event
    if (isOneOf(type, TEXT_EVENTS)) yield chunk({ content: asText(delta) })
    else if (isOneOf(type, REASONING_EVENTS)) yield chunk({ reasoning_content: asText(delta) })
    else if (type === 'response.output_item.done' && isRecord(item) && item.type === 'function_call') {
      yield chunk({ tool_calls: [{ index: callCount++, ...toToolCall(item) }] })
    } else if (type === 'response.failed') {
      const { code } = asRecord(asRecord(event.response).error)
      onDiagnostic(`Agent upstream failed: ${asText(code) || 'unknown'}`)
      yield failure('CANVAS_AGENT_UPSTREAM_FAILED', 'Cloud model service failed to complete this request.')
    } else if (!type || type === 'error') {
      onDiagnostic('Agent Responses decoder rejected an upstream event')
      yield failure('CANVAS_AGENT_RESPONSE_INVALID', 'Cloud Agent response failed or could not be decoded.')
    }
    if (!isOneOf(type, TERMINAL_EVENTS)) continue
    last = event
    break
  }

  const response = asRecord(last.response)
  const reason = finishReasonOf(asText(last.type).slice('response.'.length), response, callCount)
  onDiagnostic(`Agent Responses finish=${reason}, tools=${callCount}, failed=${hasFailed}`)
  yield chunk({}, hasFailed ? 'error' : reason, { usage: usageOf(response) })
}

async function* toEventStream(body: AsyncIterable<Uint8Array>, onDiagnostic: (text: string) => void) {
  for await (const value of toChunks(body, onDiagnostic)) yield Buffer.from(`data: ${JSON.stringify(value)}\n\n`)
  yield Buffer.from('data: [DONE]\n\n')
}

/** The answer of a Responses line in the form of a chat completion, streamed when it came as a stream. */
export async function adaptCanvasAgentResponse(
  reply: Response,
  onDiagnostic: (text: string) => void,
): Promise<Response> {
  if (!reply.ok || !reply.body) return reply
  const headers = new Headers(reply.headers)
  headers.delete('content-length')
  headers.delete('content-encoding')
  if (contentTypeOf(reply) === 'text/event-stream') {
    headers.set('content-type', 'text/event-stream; charset=utf-8')
    return new Response(ReadableStream.from(toEventStream(reply.body, onDiagnostic)), { status: reply.status, headers })
  }
  const response = await readJson(reply)
  if (!isRecord(response)) throw new Error('CANVAS_AGENT_RESPONSE_INVALID')
  headers.set('content-type', 'application/json')
  return new Response(JSON.stringify(toCompletion(response)), { status: reply.status, headers })
}
