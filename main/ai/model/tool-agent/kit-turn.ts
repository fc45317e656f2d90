// One turn of an agent, as one streamed call of the model kit. The kit is told of the tools but runs none.
import { FilteredReplyError } from '@shared/ai/reasoning-only'
import { isRecord, recordList } from '@shared/values'
import { type AssistantContent, jsonSchema, type LanguageModelUsage, type ModelMessage, type ToolSet } from 'ai'
import { type Fetch, rewritingFetch } from '../request-rewrite'
import { streamCall } from '../stream-call'
import type { TansyModel } from './tansy-model'
import type { AgentMessage, AssistantReply, Conversation, ReplyUsage, ToolCall, TurnOptions } from './types'

/** Never contacted, and the key is never read: the host signs what it relays. */
const PLACEHOLDERS = { name: 'vq-authorized', baseURL: 'https://relay.invalid/v1', apiKey: 'relayed' }
const WIRE_EFFORT = {
  off: undefined,
  minimal: 'low',
  low: 'low',
  medium: 'high',
  high: 'high',
  xhigh: 'max',
  max: 'max',
}

interface CallOptions extends TurnOptions {
  fetch: Fetch
  temperature?: number
}

async function lineOf(model: TansyModel, { fetch, thinkingLevel }: CallOptions) {
  const effort = model.reasoning ? WIRE_EFFORT[thinkingLevel] : undefined
  if (model.protocol === 'responses') {
    const { createOpenAI } = await import('@ai-sdk/openai')
    const withEffort = rewritingFetch(fetch, (body) => (effort ? { ...body, reasoning: { effort } } : undefined))
    return createOpenAI({ ...PLACEHOLDERS, name: undefined, fetch: withEffort }).responses(model.id)
  }
  const { createOpenAICompatible } = await import('@ai-sdk/openai-compatible')
  const provider = createOpenAICompatible({
    ...PLACEHOLDERS,
    fetch,
    includeUsage: true,
    transformRequestBody: (body) => ({
      ...body,
      reasoning_effort: effort,
      messages: recordList(body.messages).map((message) => {
        if (message.role === 'system') return { ...message, role: model.systemRole }
        // Such a line refuses an earlier reply without the member, even one that had no thoughts.
        return message.role === 'assistant' && model.isDeepSeekV4 ? { reasoning_content: '', ...message } : message
      }),
    }),
  })
  return provider.chatModel(model.id)
}

function toKitMessages(message: AgentMessage, keepsThoughts: boolean): ModelMessage[] {
  if (message.role === 'user') return [{ role: 'user', content: message.text }]
  if (message.role === 'toolResult') {
    const { toolCallId, toolName, text, isError } = message
    const output = { type: isError ? 'error-text' : 'text', value: text } as const
    return [{ role: 'tool', content: [{ type: 'tool-result', toolCallId, toolName, output }] }]
  }
  const content = message.content.flatMap((part): Exclude<AssistantContent, string> => {
    if (part.type === 'toolCall') {
      return [{ type: 'tool-call', toolCallId: part.id, toolName: part.name, input: part.arguments ?? {} }]
    }
    if (part.type === 'text') return [{ type: 'text', text: part.text }]
    return keepsThoughts ? [{ type: 'reasoning', text: part.text }] : []
  })
  // Lines refuse a reply that says nothing and calls nothing.
  return content.some(({ type }) => type !== 'reasoning') ? [{ role: 'assistant', content }] : []
}

function toReplyUsage(usage?: LanguageModelUsage): ReplyUsage {
  const { cacheReadTokens: cacheRead = 0, cacheWriteTokens: cacheWrite = 0 } = usage?.inputTokenDetails ?? {}
  return {
    input: Math.max(0, (usage?.inputTokens ?? 0) - cacheRead - cacheWrite),
    output: usage?.outputTokens ?? 0,
    cacheRead,
    cacheWrite,
    reasoning: usage?.outputTokenDetails.reasoningTokens || undefined,
  }
}

export async function requestReply(
  model: TansyModel,
  { systemPrompt, messages, tools }: Conversation,
  options: CallOptions,
): Promise<AssistantReply> {
  const declared: ToolSet = {}
  for (const { name, description, parameters } of tools) {
    declared[name] = {
      description,
      inputSchema: jsonSchema(parameters),
      strict: model.protocol === 'responses' ? false : undefined,
    }
  }
  const keepsThoughts = model.isDeepSeekV4 && model.protocol !== 'responses'
  const calls: ToolCall[] = []
  let thoughts = ''
  let usage: LanguageModelUsage | undefined

  const { text, finishReason, streamCompleted } = await streamCall(
    {
      model: await lineOf(model, options),
      system: systemPrompt,
      messages: messages.flatMap((message) => toKitMessages(message, keepsThoughts)),
      tools: declared,
      maxRetries: 0,
      maxOutputTokens: model.maxTokens,
      temperature: options.temperature,
      abortSignal: options.signal,
      // With `store` on, the kit would send references to earlier items, which the line has not kept.
      providerOptions: { openai: { store: false, systemMessageMode: model.systemRole } },
    },
    {
      onPart(part) {
        if (part.type.endsWith('-delta') || part.type === 'tool-call') options.onUpdate()
        if (part.type === 'reasoning-delta') thoughts += part.text
        if (part.type === 'finish') usage = part.totalUsage
        if (part.type !== 'tool-call') return
        const input: unknown = part.input
        calls.push({
          type: 'toolCall',
          id: part.toolCallId,
          name: part.toolName,
          ...(isRecord(input) && { arguments: input }),
        })
      },
    },
  )
  if (!streamCompleted) throw new Error('与模型的连接在回答途中断开，请检查网络后重试。')
  if (finishReason === 'content-filter' && calls.length === 0) throw new FilteredReplyError()

  const said = [{ type: 'thinking', text: thoughts } as const, { type: 'text', text } as const]
  const naturalEnd = calls.length > 0 ? 'toolUse' : 'stop'
  return {
    role: 'assistant',
    content: [...said.filter((part) => part.text), ...calls],
    stopReason: finishReason === 'length' ? 'length' : naturalEnd,
    usage: toReplyUsage(usage),
  }
}
