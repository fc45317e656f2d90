import { asText, isRecord, recordList, type UnknownRecord } from '@shared/values'
import type { ChatRequest } from './request'

function toResponsesPart(part: UnknownRecord, role: unknown): UnknownRecord {
  if (part.type === 'text') return { type: role === 'assistant' ? 'output_text' : 'input_text', text: part.text }
  if (part.type !== 'image_url' || !isRecord(part.image_url)) throw new Error('CANVAS_AGENT_CONTENT_UNSUPPORTED')
  const { url, detail } = part.image_url
  return { type: 'input_image', image_url: url, detail: asText(detail) || 'auto' }
}

function toInputItems({ role, content, tool_call_id, tool_calls }: UnknownRecord): UnknownRecord[] {
  if (role === 'tool') return [{ type: 'function_call_output', call_id: tool_call_id, output: content ?? '' }]
  const said = Array.isArray(content) ? recordList(content).map((part) => toResponsesPart(part, role)) : content
  const calls = recordList(tool_calls).map(({ id, function: called }) => {
    const { name, arguments: input } = isRecord(called) ? called : {}
    return { type: 'function_call', call_id: id, name, arguments: input }
  })
  return said ? [{ role, content: said }, ...calls] : calls
}

function toResponsesTool(tool: UnknownRecord): UnknownRecord {
  if (tool.type !== 'function' || !isRecord(tool.function)) return tool
  return { type: 'function', ...tool.function, strict: tool.function.strict ?? false }
}

function toResponsesChoice(choice: unknown): unknown {
  const isForced = isRecord(choice) && choice.type === 'function' && isRecord(choice.function)
  return isForced && isRecord(choice.function) ? { type: 'function', name: choice.function.name } : choice
}

/** The same request for a line that speaks the Responses protocol. */
export function canvasAgentResponsesRequest(request: ChatRequest): UnknownRecord {
  const {
    messages,
    stream_options,
    max_tokens,
    max_completion_tokens,
    max_output_tokens,
    reasoning_effort: effort,
    tools,
    tool_choice: choice,
    ...rest
  } = request
  const limit = max_output_tokens ?? max_completion_tokens ?? max_tokens
  return {
    ...rest,
    input: messages.flatMap(toInputItems),
    store: false,
    ...(limit ? { max_output_tokens: limit } : {}),
    ...(effort ? { reasoning: { ...(isRecord(rest.reasoning) && rest.reasoning), effort } } : {}),
    ...(Array.isArray(tools) && { tools: recordList(tools).map(toResponsesTool) }),
    ...(choice !== undefined && { tool_choice: toResponsesChoice(choice) }),
  }
}
