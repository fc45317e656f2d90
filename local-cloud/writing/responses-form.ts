/*
 * Puts a model's answer into the Responses form, either as one finished object or as a stream of
 * server-sent events. Both ways build their items with the same helpers and take status and usage
 * from the same function, so a streamed answer closes in the shape of a whole one. The stream
 * keeps at most one passage open and gathers finished items in a list, whose length is the index
 * of the next item.
 */
import { randomUUID } from 'node:crypto'
import { type Completion, type Ending, type Pieces, PULSE, type ToolCall, type Usage } from './completion'

/**
 * A finish reason that is not listed, such as "stop" or "tool_calls", finds nothing here, and
 * outcome then reports the response as completed.
 */
const INCOMPLETE_REASONS: Record<string, string> = { length: 'max_output_tokens', content_filter: 'content_filter' }

/** An output item that is made of text. */
interface Passage {
  kind: 'text' | 'reasoning'
  id: string
  text: string
}

const newPassage = (kind: Passage['kind'], text = ''): Passage => ({
  kind,
  id: `${kind === 'text' ? 'msg' : 'rs'}_${randomUUID()}`,
  text,
})

/**
 * An empty text gives an empty list of parts, which is how a streamed passage looks when it is
 * announced before its first delta.
 */
function passageItem({ kind, id, text }: Passage, status = 'completed') {
  if (kind === 'reasoning') return { type: 'reasoning', id, summary: text ? [{ type: 'summary_text', text }] : [] }
  return {
    type: 'message',
    id,
    role: 'assistant',
    status,
    content: text ? [{ type: 'output_text', text, annotations: [] }] : [],
  }
}

function toolCallItem({ id, ...call }: ToolCall) {
  return { type: 'function_call', id: `fc_${id}`, call_id: id, ...call, status: 'completed' }
}

function toResponsesUsage({ inputTokens, outputTokens, reasoningTokens = 0, cachedTokens = 0 }: Usage) {
  return {
    input_tokens: inputTokens,
    output_tokens: outputTokens,
    total_tokens: inputTokens + outputTokens,
    input_tokens_details: { cached_tokens: cachedTokens },
    output_tokens_details: { reasoning_tokens: reasoningTokens },
  }
}

const head = (model: string) => ({
  id: `resp_${randomUUID()}`,
  object: 'response',
  created_at: Math.floor(Date.now() / 1000),
  model,
})

function outcome({ finishReason, usage = { inputTokens: 0, outputTokens: 0 } }: Ending) {
  const reason = INCOMPLETE_REASONS[finishReason]
  return {
    status: reason ? 'incomplete' : 'completed',
    incomplete_details: reason ? { reason } : null,
    usage: toResponsesUsage(usage),
  }
}

/**
 * Reasoning comes first, then text, then tool calls; a passage without text leaves no item.
 */
export function wholeResponse(completion: Completion, model: string) {
  const passages = [newPassage('reasoning', completion.reasoning), newPassage('text', completion.text)].filter(
    ({ text }) => text,
  )
  const output = [...passages.map((passage) => passageItem(passage)), ...completion.toolCalls.map(toolCallItem)]
  return { ...head(model), output, ...outcome(completion) }
}

const event = (type: string, fields: object) =>
  `event: response.${type}\ndata: ${JSON.stringify({ type: `response.${type}`, ...fields })}\n\n`

function passageDelta({ kind, id }: Passage, index: number, delta: string): string {
  const place = { item_id: id, output_index: index, delta }
  if (kind === 'text') return event('output_text.delta', { ...place, content_index: 0 })
  return event('reasoning_summary_text.delta', { ...place, summary_index: 0 })
}

/** One chunk per piece, as in the chat form, so that "after two chunks" means the same in both. */
export async function* responsesEvents(pieces: Pieces, model: string): AsyncGenerator<string> {
  const response = head(model)
  const output: object[] = []
  const begin = (item: object) => event('output_item.added', { output_index: output.length, item })
  // push returns the new length, so one less is the index that begin announced, provided no other
  // item was finished in between.
  const finish = (item: object) => event('output_item.done', { output_index: output.push(item) - 1, item })
  // This waits in the buffer and leaves with the first real piece, so it adds no chunk of its own.
  // The event is serialised at once, so it shows the list while still empty.
  let chunk = event('created', { response: { ...response, status: 'in_progress', output } })
  let open: Passage | undefined

  for await (const piece of pieces) {
    // A pulse goes straight out and leaves the buffer alone, so it may even precede the created
    // event.
    if (piece.kind === 'pulse') {
      yield PULSE
      continue
    }
    // Any change of kind closes the open passage, be it to text, a tool call or the end. This must
    // come before the next item begins, or both would get the same index.
    if (open && open.kind !== piece.kind) {
      chunk += finish(passageItem(open))
      open = undefined
    }
    if (piece.kind === 'end') {
      const ending = outcome(piece)
      chunk += event(ending.status, { response: { ...response, output, ...ending } })
    } else if (piece.kind === 'tool-call') {
      const item = toolCallItem(piece.call)
      chunk += begin({ ...item, arguments: '', status: 'in_progress' })
      chunk += event('function_call_arguments.delta', {
        item_id: item.id,
        output_index: output.length,
        delta: item.arguments,
      })
      chunk += finish(item)
    } else {
      if (!open) {
        open = newPassage(piece.kind)
        chunk += begin(passageItem(open, 'in_progress'))
      }
      open.text += piece.delta
      chunk += passageDelta(open, output.length, piece.delta)
    }
    yield chunk
    chunk = ''
  }
}
