import { asText, isOneOf, isRecord, recordList, type UnknownRecord } from '@shared/values'

/** How the canvas begins a message that shows the images which its tools have returned. */
const PREVIEW_TEXT = '以下图片是画布工具返回的当前素材。'

function isPreview({ role, content }: UnknownRecord): boolean {
  const [first, ...images] = recordList(content)
  const isAnnounced = role === 'user' && first?.type === 'text' && first.text === PREVIEW_TEXT
  return isAnnounced && images.length > 0 && images.every(({ type }) => type === 'image_url')
}

/** The messages up to the last receipt for the calls at `start`, receipts first; nothing when others stand between. */
function receiptsFirst(messages: readonly UnknownRecord[], start: number) {
  const ids = recordList(messages[start]?.tool_calls).map(({ id }) => asText(id))
  const pending = new Set(ids)
  if (ids.length < 2 || pending.size < ids.length || pending.has('')) return undefined
  const receipts: UnknownRecord[] = []
  const previews: UnknownRecord[] = []
  let end = start + 1
  for (; pending.size > 0; end++) {
    const message = messages[end]
    if (message?.role === 'tool' && pending.delete(asText(message.tool_call_id))) receipts.push(message)
    else if (message && isPreview(message)) previews.push(message)
    else return undefined
  }
  return { messages: [...receipts, ...previews], end }
}

/** The canvas shows an image right after its tool's receipt, but models want all receipts of a turn in one row. */
function canvasAgentToolHistory(messages: readonly UnknownRecord[]): UnknownRecord[] {
  const ordered: UnknownRecord[] = []
  for (let index = 0; index < messages.length; ) {
    const turn = receiptsFirst(messages, index)
    ordered.push(messages[index]!, ...(turn?.messages ?? []))
    index = turn?.end ?? index + 1
  }
  return ordered
}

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
