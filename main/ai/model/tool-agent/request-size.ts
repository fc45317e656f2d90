import { estimateTokens } from '@shared/ai/token-estimate'
import { PROTOCOL_RESERVE } from '@shared/long-text-decomposition/output-budget'
import type { TansyModel } from './tansy-model'
import type { AgentMessage, Conversation } from './types'

export const CONTEXT_BUDGET_EXCEEDED = '多轮资料包超过模型上下文预算；已保存成果保留，请细分未保存范围'

/** No less than either protocol puts around a request, and around each message, call and tool. */
const REQUEST_FRAME = ' '.repeat(512)
const ITEM_FRAME = ' '.repeat(128)

/** The largest body, in tokens, that leaves room for the reply. */
export function requestTokenLimit({ contextWindow, maxTokens }: TansyModel): number {
  return contextWindow ? contextWindow - maxTokens - PROTOCOL_RESERVE : Number.POSITIVE_INFINITY
}

function itemsOf(message: AgentMessage): unknown[] {
  if (message.role === 'user') return [message.text]
  if (message.role === 'toolResult') return [[message.toolCallId, message.text]]
  return message.content.map((part) =>
    part.type === 'toolCall' ? [part.id, part.name, JSON.stringify(part.arguments ?? {})] : part.text,
  )
}

/** For planning: never less than the body that is sent for this conversation, and only a little more. */
export function requestSize({ systemPrompt, messages, tools }: Conversation): { tokens: number; bytes: number } {
  const declared = tools.map(({ name, description, parameters }) => [name, description, parameters])
  const items = [systemPrompt, ...declared, ...messages.flatMap(itemsOf)]
  const body = REQUEST_FRAME + ITEM_FRAME.repeat(items.length) + JSON.stringify(items)
  return { tokens: estimateTokens(body), bytes: Buffer.byteLength(body) }
}
