// No tokenizer of the line is at hand, so a byte counts as a token. That errs on the safe side for every language.
import { PROTOCOL_RESERVE } from '@shared/long-text-decomposition/output-budget'
import type { TansyModel } from './tansy-model'
import type { AgentMessage, Conversation } from './types'

export const CONTEXT_BUDGET_EXCEEDED = '多轮资料包超过模型上下文预算；已保存成果保留，请细分未保存范围'

/** No less than either protocol puts around a request, and around each message, call and tool. */
const REQUEST_FRAME_BYTES = 512
const ITEM_FRAME_BYTES = 128

/** The largest body that leaves room for the reply. */
export function requestByteLimit({ contextWindow, maxTokens }: TansyModel): number {
  return contextWindow ? contextWindow - maxTokens - PROTOCOL_RESERVE : Number.POSITIVE_INFINITY
}

/** The bytes of a value inside a request. A text that holds JSON pays for every quotation mark twice. */
export const jsonBytes = (value: unknown): number => Buffer.byteLength(JSON.stringify(value))

function itemsOf(message: AgentMessage): unknown[] {
  if (message.role === 'user') return [message.text]
  if (message.role === 'toolResult') return [[message.toolCallId, message.text]]
  return message.content.map((part) =>
    part.type === 'toolCall' ? [part.id, part.name, JSON.stringify(part.arguments ?? {})] : part.text,
  )
}

/** For planning: never less than the body that is sent for this conversation, and only a little more. */
export function requestBytes({ systemPrompt, messages, tools }: Conversation): number {
  const declared = tools.map(({ name, description, parameters }) => [name, description, parameters])
  const items = [systemPrompt, ...declared, ...messages.flatMap(itemsOf)]
  return REQUEST_FRAME_BYTES + items.length * ITEM_FRAME_BYTES + jsonBytes(items)
}
