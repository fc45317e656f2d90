import { asText, recordList, type UnknownRecord } from '@shared/values'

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
export function canvasAgentToolHistory(messages: readonly UnknownRecord[]): UnknownRecord[] {
  const ordered: UnknownRecord[] = []
  for (let index = 0; index < messages.length; ) {
    const turn = receiptsFirst(messages, index)
    ordered.push(messages[index]!, ...(turn?.messages ?? []))
    index = turn?.end ?? index + 1
  }
  return ordered
}
