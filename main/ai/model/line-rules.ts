// What a line can do, and what every call to it carries.
import type { AiGenerationOptions } from '@shared/ai/generation'
import { isGptSolModel } from '@shared/ai/model-families'
import type { AiTaskSettings } from '@shared/ai/types'
import { CLOUD_PROVIDER } from '@shared/settings/cloud-lines'
import type { SystemModelMessage } from 'ai'

const TOOL_REFUSALS = [
  /tools are not supported/i,
  /tool[ _]?use is not supported/i,
  /does not support (?:tools|function)/i,
  /function calling is not supported/i,
  /(?:unrecognized request argument|invalid parameter).*tools/i,
  /不支持.*(?:工具|tool)/i,
]

export function isToolUseNotSupportedError(error: unknown): boolean {
  return error instanceof Error && TOOL_REFUSALS.some((pattern) => pattern.test(error.message))
}

export function isOfficialOpenAIProvider({ provider, baseUrl }: AiTaskSettings): boolean {
  return provider === 'openai' && (!baseUrl.trim() || /^https:\/\/api\.openai\.com(?:\/|$)/i.test(baseUrl.trim()))
}

/** Only where a schema is known to be enforced. Elsewhere the tolerant reader and the repair pass do better. */
export function providerSupportsNativeStructuredOutput(settings: AiTaskSettings): boolean {
  return settings.provider === CLOUD_PROVIDER ? isGptSolModel(settings.model) : isOfficialOpenAIProvider(settings)
}

/** A stream keeps a long answer from running into the time limits of proxies. */
export function shouldStreamGeneration(settings: AiTaskSettings, { preferStreaming }: AiGenerationOptions): boolean {
  if (!settings.writingRuntime) return preferStreaming === true
  return settings.writingRuntime.supportsStreaming && preferStreaming !== false
}

export function buildSystemPrompt({ provider }: AiTaskSettings, text: string): string | SystemModelMessage {
  if (provider !== 'anthropic') return text
  return { role: 'system', content: text, providerOptions: { anthropic: { cacheControl: { type: 'ephemeral' } } } }
}

function resolveProviderOptions(settings: AiTaskSettings) {
  const runtime = settings.writingRuntime
  if (!runtime && (settings.provider === 'anthropic' || isOfficialOpenAIProvider(settings))) return undefined
  return {
    openai: {
      forceReasoning: false,
      systemMessageMode: runtime?.systemRole ?? 'system',
      ...(runtime?.protocol === 'responses' && { store: false }),
    },
  }
}

export function resolveCallSettings(settings: AiTaskSettings, maxOutputTokens?: number, maxRetries?: number) {
  return {
    maxOutputTokens,
    temperature: settings.temperature,
    topP: settings.topP,
    providerOptions: resolveProviderOptions(settings),
    // The cloud transport repeats what is safe to repeat; a repeat by the kit could be billed twice.
    maxRetries: maxRetries ?? (settings.provider === CLOUD_PROVIDER ? 0 : undefined),
  }
}
