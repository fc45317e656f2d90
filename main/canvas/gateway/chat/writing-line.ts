import type { CloudModelEntry } from '@shared/cloud/types'
import { asText, isRecord, recordList, type UnknownRecord } from '@shared/values'
import type { GatewayExchange } from '../exchange'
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
function canvasAgentResponsesRequest(request: ChatRequest): UnknownRecord {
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

const DEFAULT_PROJECT_ID = 'tidewren-canvas'
const TIMEOUT_MS = 600_000

/** Asks a writing model of the cloud, in the protocol of its line. The answer is the cloud's own. */
export function requestWritingLine(
  { gateway, projectId, request, hungUp }: GatewayExchange,
  { value, writing }: CloudModelEntry,
  chat: ChatRequest,
): Promise<Response> {
  const isStreamed = chat.stream === true
  const asked = { ...chat, model: value.trim(), stream: isStreamed }
  const requestId = request.headers['x-request-id']
  return gateway.options.cloudFetch(
    '/api/desktop/writing/llm',
    {
      method: 'POST',
      headers: {
        accept: isStreamed ? 'text/event-stream' : 'application/json',
        'content-type': 'application/json',
        ...(typeof requestId === 'string' && { 'x-request-id': requestId }),
      },
      body: JSON.stringify({
        projectId: projectId || DEFAULT_PROJECT_ID,
        action: 'writing_agent',
        requestKind: isStreamed ? 'stream' : 'chat',
        timeoutMs: TIMEOUT_MS,
        requestBody: writing?.protocol === 'responses' ? canvasAgentResponsesRequest(asked) : asked,
      }),
      signal: hungUp,
    },
    { longWritingTransport: true },
  )
}
