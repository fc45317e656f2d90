import type { StreamFunction } from '@main/ai/model/tool-agent/types'
import { scriptedCall } from '@shared/decomposition/scripted-answers'

/** The turns of a test job. No model is called. */
export const fauxStream: StreamFunction = async (_model, { systemPrompt, messages }) => {
  const last = messages.at(-1)
  const call = last?.role === 'user' && scriptedCall(systemPrompt, last.text, '测试')
  const reply = { role: 'assistant', usage: { input: 10, output: 5, cacheRead: 0, cacheWrite: 0 } } as const
  if (call)
    return { ...reply, stopReason: 'toolUse', content: [{ type: 'toolCall', id: `faux-${Date.now()}-0`, ...call }] }
  const text = last?.role === 'toolResult' ? '完成' : '无可执行单元'
  return { ...reply, stopReason: 'stop', content: [{ type: 'text', text }] }
}
