import type { WritingProtocol } from '@shared/cloud/types'
import {
  asRecord,
  asText,
  isRecord,
  parseJson,
  recordList,
  trimmedList,
  trimmedText,
  type UnknownRecord,
} from '@shared/values'

/** The shape of a model's answer, for the log. It holds none of its text. */
export interface OpenAIResponseSummary {
  protocol: WritingProtocol
  status?: string
  incompleteReason?: string
  outputTypes?: string[]
  contentTypes?: string[]
  finishReasons?: string[]
  visibleTextChars: number
  inputTokens?: number
  outputTokens?: number
  reasoningTokens?: number
}

function isResponsesPayload(payload: unknown): payload is UnknownRecord & { output: unknown[] } {
  return isRecord(payload) && payload.object === 'response' && Array.isArray(payload.output)
}

export function normalizeResponseCreatedAt(value: unknown): number {
  if (typeof value === 'number' && Number.isFinite(value) && value >= 0)
    return value > 1e12 ? Math.trunc(value / 1000) : value
  const time = Date.parse(asText(value))
  return Math.trunc((time >= 0 ? time : Date.now()) / 1000)
}

const lacksAnnotations = (part: unknown) =>
  isRecord(part) && part.type === 'output_text' && !Array.isArray(part.annotations)

function repairMessage(item: unknown, fallbackId: string): unknown {
  if (!isRecord(item) || item.type !== 'message') return item
  const { id, content } = item
  const identified = trimmedText(id) ? item : { ...item, id: fallbackId }
  if (!Array.isArray(content) || !content.some(lacksAnnotations)) return identified
  return {
    ...identified,
    content: content.map((part) => (lacksAnnotations(part) ? { ...part, annotations: [] } : part)),
  }
}

/** Adds what some lines leave out and the model kit insists on. A sound payload is answered as it is. */
export function normalizeOpenAIResponsesPayload(payload: unknown): unknown {
  if (!isResponsesPayload(payload)) return payload
  const createdAt = normalizeResponseCreatedAt(payload.created_at)
  const output = payload.output.map((item, index) =>
    repairMessage(item, `msg_${trimmedText(payload.id) || 'response'}_${index}`),
  )
  const isUnchanged = createdAt === payload.created_at && output.every((item, index) => item === payload.output[index])
  return isUnchanged ? payload : { ...payload, created_at: createdAt, output }
}

const count = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : undefined)
const totalLength = (texts: unknown[]) => texts.reduce<number>((sum, text) => sum + asText(text).length, 0)

export function summarizeOpenAIResponsePayload(payload: unknown): OpenAIResponseSummary | undefined {
  const usage = asRecord(asRecord(payload).usage)
  if (isResponsesPayload(payload)) {
    const items = recordList(payload.output)
    const parts = items.flatMap(({ content }) => recordList(content))
    return {
      protocol: 'responses',
      status: asText(payload.status) || undefined,
      incompleteReason: asText(asRecord(payload.incomplete_details).reason) || undefined,
      outputTypes: trimmedList(items.map(({ type }) => type)),
      contentTypes: trimmedList(parts.map(({ type }) => type)),
      visibleTextChars: totalLength(parts.filter(({ type }) => type === 'output_text').map(({ text }) => text)),
      inputTokens: count(usage.input_tokens),
      outputTokens: count(usage.output_tokens),
      reasoningTokens: count(asRecord(usage.output_tokens_details).reasoning_tokens),
    }
  }
  if (!isRecord(payload) || payload.object !== 'chat.completion' || !Array.isArray(payload.choices)) return undefined
  const choices = recordList(payload.choices)
  return {
    protocol: 'chat-completions',
    finishReasons: trimmedList(choices.map((choice) => choice.finish_reason)),
    visibleTextChars: totalLength(choices.map(({ message }) => asRecord(message).content)),
    inputTokens: count(usage.prompt_tokens),
    outputTokens: count(usage.completion_tokens),
    reasoningTokens: count(asRecord(usage.completion_tokens_details).reasoning_tokens),
  }
}

export async function prepareOpenAIJsonResponse(
  response: Response,
): Promise<{ response: Response; summary?: OpenAIResponseSummary }> {
  if (!response.headers.get('content-type')?.toLowerCase().includes('application/json')) return { response }
  const text = await response.text()
  const payload = parseJson(text)
  const normalized = normalizeOpenAIResponsesPayload(payload)
  const headers = new Headers(response.headers)
  headers.delete('content-length')
  const body = normalized === payload ? text : JSON.stringify(normalized)
  return {
    response: new Response(body || null, { status: response.status, statusText: response.statusText, headers }),
    summary: summarizeOpenAIResponsePayload(payload),
  }
}
