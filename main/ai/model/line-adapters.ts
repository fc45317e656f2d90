// What single model lines need in a request beyond the common protocols.
import type { ReasoningEffort } from '@shared/ai/generation'
import { isDeepSeekV4Model, isGpt56SolModel } from '@shared/ai/model-families'
import { asRecord, asText, type UnknownRecord } from '@shared/values'
import { type Fetch, isChatTarget, isResponsesTarget, rewritingFetch } from './request-rewrite'

export const DEEPSEEK_V4_REASONING_EFFORT = 'max'

const SYSTEM_DROPPING_LINES = /^openai-compatible:tokenshop::gemini-4-(?:neon|carbon)$/i
const HOST_INSTRUCTIONS_CLOSING =
  '以上是宿主提供的完整规则和已加载的资料，后续消息只包含本次任务的输入。请直接交付结果，不要索要本地文件，也不要调用未提供的工具。'

const wireEffort = (effort: ReasoningEffort) => (effort === 'disabled' ? 'none' : effort)
const strictFormat = (schema: UnknownRecord) => ({ name: 'short_drama_review', strict: true, schema })

function withResponsesEffort(body: UnknownRecord, effort: ReasoningEffort, schema?: UnknownRecord): UnknownRecord {
  return {
    ...body,
    reasoning: { ...asRecord(body.reasoning), effort: wireEffort(effort) },
    ...(schema && { text: { ...asRecord(body.text), format: { type: 'json_schema', ...strictFormat(schema) } } }),
  }
}

export function createDeepSeekMaxThinkingFetch(
  inner: Fetch = fetch,
  effort: ReasoningEffort = DEEPSEEK_V4_REASONING_EFFORT,
  schema?: UnknownRecord,
  matches: (model: string) => boolean = isDeepSeekV4Model,
): Fetch {
  return rewritingFetch(inner, (body, url) => {
    if (!matches(asText(body.model))) return undefined
    if (isResponsesTarget(url)) return withResponsesEffort(body, effort, schema)
    const thinks = effort !== 'disabled'
    return {
      ...body,
      reasoning_effort: thinks ? effort : undefined,
      thinking: thinks ? { ...asRecord(body.thinking), type: 'enabled' } : { type: 'disabled' },
      // The chat protocol of these lines knows JSON output, but no schemas.
      ...(schema && { response_format: { type: 'json_object' } }),
    }
  })
}

export function createGpt56ReviewFetch(inner: Fetch, effort: ReasoningEffort = 'high', schema?: UnknownRecord): Fetch {
  return rewritingFetch(inner, (request, url) => {
    if (!isGpt56SolModel(asText(request.model))) return undefined
    // The line refuses sampling options while it reasons.
    const body = effort === 'disabled' ? request : { ...request, temperature: undefined, top_p: undefined }
    if (isResponsesTarget(url)) return withResponsesEffort(body, effort, schema)
    return {
      ...body,
      reasoning_effort: wireEffort(effort),
      ...(schema && { response_format: { type: 'json_schema', json_schema: strictFormat(schema) } }),
    }
  })
}

/** A model that has just used tools keeps calling them unless it is told outright that there are none. */
export function createToolChoiceNoneFetch(inner: Fetch): Fetch {
  return rewritingFetch(inner, (body, url) => {
    const offersNone = body.tools === undefined || (Array.isArray(body.tools) && body.tools.length === 0)
    return isChatTarget(url) && offersNone ? { ...body, tool_choice: 'none' } : undefined
  })
}

/** Repeats the system messages as a user message, for lines that drop them. */
export function createTsGeminiInstructionFetch(inner: Fetch): Fetch {
  return rewritingFetch(inner, (body, url) => {
    if (!isChatTarget(url) || !SYSTEM_DROPPING_LINES.test(asText(body.model)) || !Array.isArray(body.messages)) {
      return undefined
    }
    const messages = body.messages.map(asRecord)
    const isInstruction = ({ role }: UnknownRecord) => role === 'system' || role === 'developer'
    const instructions = messages
      .filter(isInstruction)
      .map(({ content }) => asText(content))
      .filter((text) => text.trim())
    if (instructions.length === 0) return undefined

    const content = [
      '<vq_host_instructions>',
      ...instructions,
      '</vq_host_instructions>',
      HOST_INSTRUCTIONS_CLOSING,
    ].join('\n\n')
    if (messages.some((message) => message.role === 'user' && message.content === content)) return undefined
    const firstInput = messages.findIndex((message) => !isInstruction(message))
    messages.splice(firstInput < 0 ? messages.length : firstInput, 0, { role: 'user', content })
    return { ...body, messages }
  })
}
