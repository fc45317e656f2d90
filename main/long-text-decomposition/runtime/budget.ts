// Every request is measured before it is sent, so that no paid call fails on its size.
import { MAX_REQUEST_BYTES } from '@main/ai/model/relay/messages'
import { requestSize, requestTokenLimit } from '@main/ai/model/tool-agent/request-size'
import { tansyModel } from '@main/ai/model/tool-agent/tansy-model'
import type { Conversation } from '@main/ai/model/tool-agent/types'
import { estimateTokens } from '@shared/ai/token-estimate'
import { simpleAssetIntegrationSchema } from '@shared/long-text-decomposition/assets/answer'
import type { ModelPrompt } from '@shared/long-text-decomposition/content-errors'
import type { LongTextModelSnapshot } from '@shared/long-text-decomposition/model-snapshot'
import { PROTOCOL_RESERVE, requestOutputLimit } from '@shared/long-text-decomposition/output-budget'
import { tansyRegistrySchema } from '@shared/long-text-decomposition/registry/registrar'
import type { z } from 'zod'
import { plainConversation } from '../agent/plain-run'
import { submissionPrompt } from '../agent/prompts'
import { schemaText } from '../agent/request'
import { EVIDENCE_DECLARATION, submitDeclaration } from '../agent/tools'

/** In tokens, for an agent's later turns: its lookups, its receipts and a corrected submission. */
const AGENT_ROOM = 8192

/** Repeating the unit unchanged cannot help. */
export class ModelBudgetError extends Error {}

function windowOf({ contextWindow }: LongTextModelSnapshot): number {
  if (contextWindow !== undefined && Number.isSafeInteger(contextWindow)) return contextWindow
  throw new ModelBudgetError('模型目录缺少上下文容量，不能安全规划长文请求')
}

export function assertLongTextModelBudget(model: LongTextModelSnapshot, prompt: ModelPrompt, schema: z.ZodType): void {
  const window = windowOf(model)
  const input = estimateTokens(prompt.system + prompt.user + schemaText(schema)) + PROTOCOL_RESERVE
  const output = requestOutputLimit(model.maxOutputTokens)
  if (input + output <= window) return
  throw new ModelBudgetError(
    `资料包超过模型上下文预算：输入保守上界 ${input} token，输出／思考预留 ${output}，上下文 ${window}；必须拆批或修改配置，未发送请求`,
  )
}

/** Measures the request as it will be sent, which is never less than the test above. */
function fits(model: LongTextModelSnapshot, conversation: Conversation, room = 0): boolean {
  windowOf(model)
  const { tokens, bytes } = requestSize(conversation)
  return tokens + room <= requestTokenLimit(tansyModel(model)) && bytes <= MAX_REQUEST_BYTES
}

export function plainPromptFits(model: LongTextModelSnapshot, prompt: ModelPrompt, schema: z.ZodType): boolean {
  return fits(model, plainConversation(prompt, schema))
}

function agentPromptFits(model: LongTextModelSnapshot, prompt: ModelPrompt, schema: z.ZodType): boolean {
  const { system, user } = submissionPrompt(prompt, model, [])
  const tools = [submitDeclaration(schema), EVIDENCE_DECLARATION]
  return fits(model, { systemPrompt: system, messages: [{ role: 'user', text: user }], tools }, AGENT_ROOM)
}

export const assetPromptFits = (model: LongTextModelSnapshot, prompt: ModelPrompt): boolean =>
  agentPromptFits(model, prompt, simpleAssetIntegrationSchema)

export const registrarPromptFits = (model: LongTextModelSnapshot, prompt: ModelPrompt): boolean =>
  agentPromptFits(model, prompt, tansyRegistrySchema)
