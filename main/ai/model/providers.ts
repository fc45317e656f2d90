import { createAnthropic } from '@ai-sdk/anthropic'
import { createOpenAI } from '@ai-sdk/openai'
import type { WritingGatewayFetch } from '@main/cloud/writing/gateway'
import type { ReasoningEffort } from '@shared/ai/generation'
import { isDeepSeekV4Model, isGpt56SolModel } from '@shared/ai/model-families'
import type { AiTaskSettings } from '@shared/ai/types'
import { secureServiceUrl } from '@shared/cloud/service-url'
import { CLOUD_PROVIDER } from '@shared/settings/cloud-lines'
import type { UnknownRecord } from '@shared/values'
import { simulateStreamingMiddleware, wrapLanguageModel } from 'ai'
import {
  createDeepSeekMaxThinkingFetch,
  createGpt56ReviewFetch,
  createToolChoiceNoneFetch,
  createTsGeminiInstructionFetch,
} from './line-adapters'
import { isOfficialOpenAIProvider } from './line-rules'
import { createReasoningInterceptedFetch } from './reasoning-fetch'
import type { Fetch } from './request-rewrite'

/** The kit insists on a key. The gateway signs requests with the account's own tokens. */
const CLOUD_KEY_PLACEHOLDER = 'duskmere-cloud-session'

export type Model = ReturnType<typeof wrapLanguageModel>

export interface ModelOptions {
  onReasoning?: (delta: string) => void
  effort?: ReasoningEffort
  /** For the lines that have an adapter. */
  strictSchema?: UnknownRecord
  forceToolChoiceNone?: boolean
}

export type CreateModel = (settings: AiTaskSettings, options?: ModelOptions) => Model

/** A handle holds the callbacks of one call, so each call gets its own. */
export function createModelFactory(gatewayFetch: WritingGatewayFetch): CreateModel {
  return (settings, options = {}) => {
    if (settings.provider === CLOUD_PROVIDER) return cloudModel(gatewayFetch, settings, options)
    const baseURL = settings.baseUrl.trim() ? secureServiceUrl(settings.baseUrl.trim(), '模型服务') : undefined
    if (settings.provider === 'anthropic') return createAnthropic({ apiKey: settings.apiKey, baseURL })(settings.model)
    return directModel(settings, baseURL, options)
  }
}

function cloudModel(gatewayFetch: WritingGatewayFetch, settings: AiTaskSettings, options: ModelOptions): Model {
  const { model, baseUrl, writingRuntime } = settings
  const adapted = withLineAdapter((target, init) => gatewayFetch(settings, target, init), model, options)
  const provider = createOpenAI({
    apiKey: CLOUD_KEY_PLACEHOLDER,
    // Never contacted: the adapters read the protocol from the path, and the gateway knows its own address.
    baseURL: `${baseUrl}/v1`,
    fetch: withCallOptions(createTsGeminiInstructionFetch(adapted), options),
  })
  const handle = writingRuntime?.protocol === 'responses' ? provider.responses(model) : provider.chat(model)
  if (writingRuntime?.supportsStreaming !== false) return handle
  return wrapLanguageModel({ model: handle, middleware: simulateStreamingMiddleware() })
}

function directModel(settings: AiTaskSettings, baseURL: string | undefined, options: ModelOptions): Model {
  const { model } = settings
  const strictSchema = isDeepSeekV4Model(model) ? undefined : options.strictSchema
  const provider = createOpenAI({
    // Blank rather than absent, or the kit would send a key from the environment to this address.
    apiKey: settings.apiKey.trim(),
    baseURL,
    name: settings.provider === 'ollama' ? 'ollama' : undefined,
    fetch: withCallOptions(withLineAdapter(fetch, model, { ...options, strictSchema }), options),
  })
  return isOfficialOpenAIProvider(settings) ? provider(model) : provider.chat(model)
}

function withLineAdapter(inner: Fetch, model: string, { effort, strictSchema }: ModelOptions): Fetch {
  if (isDeepSeekV4Model(model)) return createDeepSeekMaxThinkingFetch(inner, effort, strictSchema)
  return effort && isGpt56SolModel(model) ? createGpt56ReviewFetch(inner, effort, strictSchema) : inner
}

function withCallOptions(inner: Fetch, { onReasoning, forceToolChoiceNone }: ModelOptions): Fetch {
  return createReasoningInterceptedFetch(onReasoning, forceToolChoiceNone ? createToolChoiceNoneFetch(inner) : inner)
}
