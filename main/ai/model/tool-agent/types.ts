import type { UnknownRecord } from '@shared/values'
import type { TansyModel, ThinkingLevel } from './tansy-model'

export interface ToolCall {
  type: 'toolCall'
  id: string
  name: string
  /** Absent when they were no JSON object, as in a reply that was cut off. */
  arguments?: UnknownRecord
}

export interface ReplyUsage {
  /** Without the tokens that were read from or written to the line's cache. */
  input: number
  output: number
  cacheRead: number
  cacheWrite: number
  reasoning?: number
}

export interface AssistantReply {
  role: 'assistant'
  content: ({ type: 'text' | 'thinking'; text: string } | ToolCall)[]
  stopReason: 'stop' | 'toolUse' | 'length' | 'error' | 'aborted'
  errorMessage?: string
  usage: ReplyUsage
}

export type AgentMessage =
  | { role: 'user'; text: string }
  | AssistantReply
  | { role: 'toolResult'; toolCallId: string; toolName: string; text: string; isError: boolean }

export interface ToolDeclaration {
  name: string
  description: string
  /** The JSON Schema that the model is shown. Nothing is tested against it. */
  parameters: UnknownRecord
}

export interface ToolResult {
  text: string
  /** The run ends once the calls of this reply are answered. */
  terminate?: boolean
}

export interface AgentTool extends ToolDeclaration {
  label: string
  /** What it throws, a refusal of its arguments included, goes to the model as a failed call, and the run goes on. */
  execute(args: UnknownRecord): ToolResult | Promise<ToolResult>
}

export interface Conversation {
  systemPrompt: string
  messages: readonly AgentMessage[]
  tools: readonly ToolDeclaration[]
}

export interface TurnOptions {
  thinkingLevel: ThinkingLevel
  signal: AbortSignal
  /** A piece of the reply has arrived. */
  onUpdate(): void
}

/** One model turn. */
export type StreamFunction = (
  model: TansyModel,
  conversation: Conversation,
  options: TurnOptions,
) => Promise<AssistantReply>

export type AgentEvent = { type: 'message_update' } | { type: 'message_end'; message: AgentMessage }
