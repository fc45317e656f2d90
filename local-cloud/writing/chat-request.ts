// Nearly every model server speaks the chat form and few the Responses form, so the upstream always gets the former.
import { asRecord, asText, isRecord, recordList, type UnknownRecord } from '@shared/values'
import { toChatToolCall } from './chat-form'
import { contentText, isResponsesForm, messagesOf } from './request'

function toChatContent(content: unknown): unknown {
  const parts = recordList(content)
  // Without a picture the content becomes plain text; a single picture turns the whole content
  // into a list of parts.
  if (!parts.some(({ type }) => type === 'input_image')) return contentText(content)
  return parts.map(({ type, text, image_url: url }) =>
    type === 'input_image' ? { type: 'image_url', image_url: { url } } : { type: 'text', text: asText(text) },
  )
}

/**
 * Turns the flat list of items into messages, in order. An item that is neither a call nor an
 * output and has no role is dropped.
 */
function toChatMessages(items: UnknownRecord[]): UnknownRecord[] {
  const messages: UnknownRecord[] = []
  for (const item of items) {
    if (item.type === 'function_call') {
      const call = toChatToolCall({
        id: asText(item.call_id),
        name: asText(item.name),
        arguments: asText(item.arguments),
      })
      // The calls of one turn stand in one message.
      const last = messages.at(-1)
      // Text followed by calls a and b gives one assistant message with both calls. A call after a
      // tool result finds a tool message last, and so opens a new one.
      if (last?.role === 'assistant') last.tool_calls = [...recordList(last.tool_calls), call]
      else messages.push({ role: 'assistant', content: '', tool_calls: [call] })
    } else if (item.type === 'function_call_output') {
      messages.push({ role: 'tool', tool_call_id: item.call_id, content: contentText(item.output) })
    } else if (item.role) {
      messages.push({ role: item.role, content: toChatContent(item.content) })
    }
  }
  return messages
}

/**
 * Builds a fresh object, so a field of the Responses form that is not named here does not reach
 * the server.
 */
function fromResponsesForm(request: UnknownRecord): UnknownRecord {
  // Here a function's name and parameters stand beside its type, while the chat form nests them
  // under "function". Tools of other types are left out.
  const tools = recordList(request.tools)
    .filter(({ type }) => type === 'function')
    .map(({ type, ...definition }) => ({ type, function: definition }))
  const choice = request.tool_choice
  // Taking the type out leaves the rest of the format, such as name and schema, to become
  // json_schema.
  const { type: formatType, ...schema } = asRecord(asRecord(request.text).format)
  return {
    messages: toChatMessages(messagesOf(request)),
    stream: request.stream,
    temperature: request.temperature,
    top_p: request.top_p,
    max_tokens: request.max_output_tokens,
    reasoning_effort: asRecord(request.reasoning).effort,
    ...(tools.length > 0 && {
      tools,
      tool_choice: isRecord(choice) ? { type: 'function', function: { name: choice.name } } : choice,
    }),
    ...(formatType === 'json_schema' && { response_format: { type: formatType, json_schema: schema } }),
    ...(formatType === 'json_object' && { response_format: { type: formatType } }),
  }
}

/**
 * A request already in the chat form keeps its other fields. The spread comes first so that the
 * model, the messages and the stream settings below win over what the caller sent; even a request
 * with stream false goes out as a stream.
 */
export function toChatRequest(request: UnknownRecord, model: string): UnknownRecord {
  const chat = isResponsesForm(request) ? fromResponsesForm(request) : request
  return {
    ...chat,
    model,
    messages: recordList(chat.messages).map((message) =>
      message.role === 'developer' ? { ...message, role: 'system' } : message,
    ),
    // Most servers refuse a choice among no tools.
    tool_choice: recordList(chat.tools).length > 0 ? chat.tool_choice : undefined,
    // A model that is read along says that it is still at work, and some models only stream.
    stream: true,
    stream_options: { include_usage: true },
  }
}
