/*
 * Turns the AI settings a page sends into the complete settings a task runs with, and checks them.
 * Normalizing fills gaps and tidies values without rejecting anything itself; validation is a
 * separate step that throws, and normalizing does not call it.
 */
import { DUSKMERE_FALLBACK_WRITING_MODEL } from '@shared/cloud/model-choice'
import { CLOUD_PROVIDER } from '@shared/settings/cloud-lines'
import { AI_TIMEOUT_SECONDS_RANGE } from '@shared/settings/normalize'
import { isOneOf, numberInRange, trimmedText } from '@shared/values'
import type { AiSettingsInput, AiTaskSettings } from './types'

const ENDPOINT_SUFFIXES = ['/chat/completions', '/embeddings', '/models', '/images/generations']

/** A whole endpoint address may be pasted where a base address is expected. */
export function stripKnownEndpointSuffix(baseUrl: string): string {
  // At most one ending is cut, and case matters: "host/v1/chat/completions" becomes "host/v1".
  const suffix = ENDPOINT_SUFFIXES.find((known) => baseUrl.endsWith(known))
  return suffix ? baseUrl.slice(0, -suffix.length) : baseUrl
}

export function normalizeBaseUrl(baseUrl: string): string {
  // Blanks and trailing slashes go first, because "host/v1/models/" would otherwise not end with a
  // known suffix.
  return stripKnownEndpointSuffix(baseUrl.trim().replace(/\/+$/, ''))
}

/** Tasks always run on the cloud line, so a provider or key that a page sends along is dropped. */
export function normalizeSettings(input: AiSettingsInput, defaultBaseUrl: string): AiTaskSettings {
  const { min, max } = AI_TIMEOUT_SECONDS_RANGE
  // A blank model or base address falls back before use, and the default address is normalized
  // like a typed one. Unknown mode values are not passed on: the selection mode becomes
  // cloud-default, the deadline mode undefined.
  return {
    provider: CLOUD_PROVIDER,
    model: trimmedText(input.model) || DUSKMERE_FALLBACK_WRITING_MODEL,
    modelSelectionMode: input.modelSelectionMode === 'manual' ? 'manual' : 'cloud-default',
    apiKey: '',
    baseUrl: normalizeBaseUrl(trimmedText(input.baseUrl) || defaultBaseUrl),
    temperature: numberInRange(input.temperature, 0, 2),
    topP: numberInRange(input.topP, 0, 1),
    embeddingModel: trimmedText(input.embeddingModel),
    imageProvider: trimmedText(input.imageProvider),
    imageModel: trimmedText(input.imageModel),
    imageApiKey: trimmedText(input.imageApiKey),
    imageBaseUrl: trimmedText(input.imageBaseUrl),
    aiTimeoutSeconds: numberInRange(input.aiTimeoutSeconds, min, max),
    aiDeadlineMode: input.aiDeadlineMode === 'client-controlled' ? input.aiDeadlineMode : undefined,
    writingRuntime: input.writingRuntime,
  }
}

export function validateSettings({ model, writingRuntime }: AiTaskSettings): void {
  if (!model) throw new Error('请先在设置中选择写作模型。')
  // Settings without a writing runtime pass; the protocol is checked only where one is given.
  if (writingRuntime && !isOneOf(writingRuntime.protocol, ['chat-completions', 'responses'])) {
    throw new Error(`这个版本还不能使用写作模型 ${model}，请换一条写作线路。`)
  }
}
