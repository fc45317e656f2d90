import { asText, isOneOf, isRecord, recordList, type UnknownRecord } from '@shared/values'
import { canvasAgentToolHistory } from './tool-history'

const ROLES = ['system', 'user', 'assistant', 'tool'] as const
const TEXT_PARTS = ['input_text', 'output_text', 'text']
const IMAGE_PARTS = ['input_image', 'image_url']
const SECRET_NAME = /^(?:(?:api|access|secret)[-_]?key|authorization|token|password|credential)$/i

export interface ChatRequest extends UnknownRecord {
  messages: UnknownRecord[]
}

function toChatPart({ type, text, image_url: image, url: ownUrl, detail }: UnknownRecord): UnknownRecord[] {
  if (isOneOf(type, TEXT_PARTS)) return [{ type: 'text', text: asText(text) }]
  if (!isOneOf(type, IMAGE_PARTS)) return []
  const url = asText(image) || asText(isRecord(image) && image.url) || asText(ownUrl)
  return url ? [{ type: 'image_url', image_url: { url, detail: asText(detail, 'auto') } }] : []
}

function toChatMessage({ role, content }: UnknownRecord): UnknownRecord[] {
  if (typeof content !== 'string' && !Array.isArray(content)) return []
  return [
    {
      role: isOneOf(role, ROLES) ? role : 'user',
      content: typeof content === 'string' ? content : recordList(content).flatMap(toChatPart),
    },
  ]
}

/** The request with a list of messages, whichever of the two protocols it was written for; nothing when it has none. */
export function normalizeManagedAgentRequestBody(body: unknown): ChatRequest | undefined {
  if (!isRecord(body)) return undefined
  if (Array.isArray(body.messages)) return { ...body, messages: canvasAgentToolHistory(recordList(body.messages)) }
  const { input, previous_response_id, response_format, ...rest } = body
  const messages = asText(input).trim() ? [{ role: 'user', content: input }] : recordList(input).flatMap(toChatMessage)
  return messages.length ? { ...rest, messages } : undefined
}

/** A copy without fields that name credentials. A schema no longer requires what it has lost. */
export function stripManagedAgentSecrets<Value>(value: Value): Value
export function stripManagedAgentSecrets(value: unknown): unknown {
  if (Array.isArray(value)) return value.map((entry) => stripManagedAgentSecrets(entry))
  if (!isRecord(value)) return value
  const kept = Object.entries(value).filter(([name]) => !SECRET_NAME.test(name))
  const copy = Object.fromEntries(kept.map(([name, member]) => [name, stripManagedAgentSecrets(member)]))
  if (!isRecord(value.properties) || !Array.isArray(value.required)) return copy
  return { ...copy, required: value.required.filter((name) => !SECRET_NAME.test(asText(name))) }
}
