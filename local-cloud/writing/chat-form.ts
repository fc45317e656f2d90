/*
 * Puts a model's answer into the chat form, either whole from a collected completion or as
 * server-sent events while its pieces arrive. Both ways share one envelope and one shape for usage
 * and tool calls; the request side uses that call shape too, for calls in the history.
 */
import { randomUUID } from 'node:crypto'
import { type Completion, type Pieces, PULSE, type ToolCall, type Usage } from './completion'

const head = (object: string, model: string) => ({
  id: `chatcmpl-${randomUUID()}`,
  object,
  created: Math.floor(Date.now() / 1000),
  model,
})

export function toChatToolCall({ id, ...call }: ToolCall) {
  return { id, type: 'function', function: call }
}

/**
 * Reasoning tokens are already within the output, so 100 in and 50 out, 20 of them reasoning,
 * total 150.
 */
function toChatUsage({ inputTokens, outputTokens, reasoningTokens = 0, cachedTokens = 0 }: Usage) {
  return {
    prompt_tokens: inputTokens,
    completion_tokens: outputTokens,
    total_tokens: inputTokens + outputTokens,
    prompt_tokens_details: { cached_tokens: cachedTokens },
    completion_tokens_details: { reasoning_tokens: reasoningTokens },
  }
}

export function chatCompletion({ text, reasoning, toolCalls, finishReason, usage }: Completion, model: string) {
  const message = {
    role: 'assistant',
    content: text,
    reasoning_content: reasoning || undefined,
    tool_calls: toolCalls.length ? toolCalls.map(toChatToolCall) : undefined,
  }
  return {
    ...head('chat.completion', model),
    choices: [{ index: 0, message, finish_reason: finishReason }],
    usage: usage && toChatUsage(usage),
  }
}

export async function* chatEvents(pieces: Pieces, model: string): AsyncGenerator<string> {
  // Made once, because each call of head draws a new id and the chunks of one answer must share
  // theirs.
  const common = head('chat.completion.chunk', model)
  const event = (delta: object, finishReason: string | null = null, usage?: Usage) => {
    const choices = [{ index: 0, delta: { role: 'assistant', ...delta }, finish_reason: finishReason }]
    return `data: ${JSON.stringify({ ...common, choices, usage: usage && toChatUsage(usage) })}\n\n`
  }
  // Each call arrives whole and takes the next index, 0 then 1, so a reader that joins fragments
  // by index keeps them apart.
  let toolCallCount = 0
  for await (const piece of pieces) {
    if (piece.kind === 'pulse') yield PULSE
    else if (piece.kind === 'end') yield event({}, piece.finishReason, piece.usage)
    else if (piece.kind === 'tool-call')
      yield event({ tool_calls: [{ index: toolCallCount++, ...toChatToolCall(piece.call) }] })
    else yield event(piece.kind === 'text' ? { content: piece.delta } : { reasoning_content: piece.delta })
  }
  // Reached only when the pieces run out; a source that throws ends the stream without it.
  yield 'data: [DONE]\n\n'
}
