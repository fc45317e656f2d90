// The loop of agents whose results are what their tools save. It repeats, remembers and continues nothing by itself,
// so every request and every receipt is one that its owner has counted.
import { errorMessage } from '@shared/values'
import type { TansyModel, ThinkingLevel } from './tansy-model'
import type { AgentEvent, AgentMessage, AgentTool, AssistantReply, StreamFunction, ToolCall, ToolResult } from './types'

const UNREADABLE_ARGUMENTS = '工具参数不是完整的 JSON 对象，可能已被截断；本次调用未执行。请精简内容后重新调用。'

interface AgentOptions {
  systemPrompt: string
  model: TansyModel
  thinkingLevel: ThinkingLevel
  tools: readonly AgentTool[]
  stream: StreamFunction
}

export function textResult(value: unknown, terminate = false): ToolResult {
  return { text: JSON.stringify(value), terminate }
}

export const toolCallsOf = (reply: AssistantReply): ToolCall[] =>
  reply.content.filter((part) => part.type === 'toolCall')

export type Agent = ReturnType<typeof createAgent>

export function createAgent({ systemPrompt, model, thinkingLevel, tools, stream }: AgentOptions) {
  const messages: AgentMessage[] = []
  const steering: string[] = []
  const listeners = new Set<(event: AgentEvent) => void>()
  const stop = new AbortController()
  const { signal } = stop

  function emit(event: AgentEvent): void {
    for (const listener of listeners) listener(event)
  }

  function append(message: AgentMessage): void {
    messages.push(message)
    emit({ type: 'message_end', message })
  }

  async function takeTurn(): Promise<AssistantReply> {
    const onUpdate = () => emit({ type: 'message_update' })
    try {
      return await stream(model, { systemPrompt, messages: [...messages], tools }, { thinkingLevel, signal, onUpdate })
    } catch (error) {
      return {
        role: 'assistant',
        content: [],
        stopReason: signal.aborted ? 'aborted' : 'error',
        errorMessage: errorMessage(error, '模型请求失败'),
        usage: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
      }
    }
  }

  /** Answers whether the tool ends the run. */
  async function answer(call: ToolCall): Promise<boolean> {
    const result = { role: 'toolResult', toolCallId: call.id, toolName: call.name } as const
    try {
      const tool = tools.find(({ name }) => name === call.name)
      if (!tool) throw new Error(`没有名为 ${call.name} 的工具；可用：${tools.map(({ name }) => name).join('、')}`)
      if (!call.arguments) throw new Error(UNREADABLE_ARGUMENTS)
      const { text, terminate = false } = await tool.execute(call.arguments)
      append({ ...result, text, isError: false })
      return terminate
    } catch (error) {
      append({ ...result, text: errorMessage(error, '工具调用失败'), isError: true })
      return false
    }
  }

  /** Settles when a reply calls no tool and nothing is queued, a tool or a failed turn ends the run, or on `abort`. */
  async function prompt(text: string): Promise<void> {
    steering.unshift(text)
    while (!signal.aborted) {
      for (const queued of steering.splice(0)) append({ role: 'user', text: queued })
      const reply = await takeTurn()
      append(reply)
      if (reply.stopReason === 'error' || reply.stopReason === 'aborted') return

      const calls = toolCallsOf(reply)
      let isOver = calls.length === 0 && steering.length === 0
      for (const call of calls) {
        if (signal.aborted) return
        if (await answer(call)) isOver = true
      }
      if (isOver) return
    }
  }

  return {
    messages: messages as readonly AgentMessage[],
    prompt,
    /** The message is delivered before the next turn, which then also follows a reply without a tool call. */
    steer: (text: string) => void steering.push(text),
    /** For good: an aborted agent takes no further turn. */
    abort: () => stop.abort(new Error('模型请求已取消')),
    subscribe(listener: (event: AgentEvent) => void): () => void {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    lastReply: () => messages.findLast((message) => message.role === 'assistant'),
  }
}
