import { tansyModel, thinking } from '@main/ai/model/tool-agent/tansy-model'
import type { Conversation } from '@main/ai/model/tool-agent/types'
import { addUsage, type RunUsage } from '@main/ai/model/tool-agent/usage'
import type { ModelPrompt } from '@shared/long-text-decomposition/content-errors'
import { OUTPUT_BUDGET_EXHAUSTED } from '@shared/long-text-decomposition/vocabulary'
import type { z } from 'zod'
import { codedError, type ModelRequest, schemaText } from './request'

export function plainConversation({ system, user }: ModelPrompt, schema: z.ZodType): Conversation {
  return {
    systemPrompt: `${system}\n只返回一个完整的 JSON 对象，须符合以下 JSON Schema：${schemaText(schema)}`,
    messages: [{ role: 'user', text: user }],
    tools: [],
  }
}

/** One turn without tools. Answers the reply's text, which the unit reads and checks by its own rules. */
export async function executePlainModel(request: ModelRequest, schema: z.ZodType): Promise<string> {
  const { model, signal } = request
  let firstToken: Promise<unknown> | undefined
  const reply = await request
    .stream(tansyModel(model), plainConversation(request.prompt, schema), {
      thinkingLevel: thinking(model),
      signal,
      // The mark is only shown. A storage that fails is noticed by the next write.
      onUpdate: () => void (firstToken ??= request.onFirstToken().catch(() => {})),
    })
    .catch((error) => {
      throw signal.aborted ? signal.reason : error
    })
  const usage: RunUsage = {}
  addUsage(usage, reply)
  await request.onUsage(usage)
  if (reply.stopReason === 'length') {
    throw codedError('模型的回答达到单次输出上限，没有写完。请换用单次输出更长的模型。', OUTPUT_BUDGET_EXHAUSTED)
  }
  return reply.content.map((part) => (part.type === 'text' ? part.text : '')).join('')
}
