/*
 * Builds the lists of models that the studio can choose from and serves them. `lineLimits` settles
 * the token limits, `defaultModelLists` merges them into each writing line and labels the entries
 * with who answers, and `modelRoutes` sends the result, passing the writing lines through
 * `asKnown` on each request.
 */
import { VOLCENGINE_DEFAULT_MODEL_KEY } from '@shared/cloud/model-choice'
import type { CloudModelEntry, CloudModelLists, WritingMetadata } from '@shared/cloud/types'
import { CLOUD_IMAGE_MODEL } from '@shared/settings/cloud-lines'
import { SPEECH_MODEL_KEY } from '../canvas/catalog'
import { type Route, route } from '../route'
import { DEFAULT_MAX_TOKENS } from '../writing/upstream-options'

/**
 * In each value the provider stands before `::` and the model after it. `line` below cuts there,
 * so `openai-compatible:cloud-default::gpt-5.4` gives the provider
 * `openai-compatible:cloud-default`.
 */
export const WRITING_LINES = {
  chat: 'openai-compatible:cloud-default::gpt-5.4',
  responses: 'openai-compatible:cloud-responses::gpt-5.4',
  deepSeek: 'openai-compatible:cloud-default::deepseek-v4-pro',
  solResponses: 'openai-compatible:cloud-responses::gpt-5.6-sol',
  solChat: 'openai-compatible:cloud-default::gpt-5.6-sol',
} as const

type LineLimits = Pick<WritingMetadata, 'contextWindow' | 'maxTokens'>

/** In tokens. The samples can take anything; of a real model only its owner knows the limits. */
export function lineLimits(model?: LineLimits): LineLimits {
  if (!model) return { contextWindow: 1_048_576, maxTokens: 48_000 }
  // Each limit falls back on its own: a model that states only `maxTokens: 8000` keeps it and gets
  // a context window of 128,000.
  return { contextWindow: model.contextWindow ?? 128_000, maxTokens: model.maxTokens ?? DEFAULT_MAX_TOKENS }
}

/** The lines differ in how the studio speaks to them. Their labels say who really answers. */
export function defaultModelLists(
  answeredBy: string,
  paintedBy: string,
  spokenBy: string,
  limits = lineLimits(),
): CloudModelLists {
  // The line's own `writing` is spread last, so what it sets would win over the common limits and
  // the fixed defaults.
  const line = (value: string, name: string, writing: WritingMetadata): CloudModelEntry => ({
    value,
    label: `${name}（${answeredBy}）`,
    provider: value.split('::')[0],
    providerName: '本地云',
    writing: { supportsStreaming: true, supportsTools: true, systemRole: 'system', ...limits, ...writing },
  })
  return {
    llm: [
      line(WRITING_LINES.chat, '默认线路', { protocol: 'chat-completions', isDefault: true, tags: ['recommended'] }),
      line(WRITING_LINES.responses, 'Responses 线路', { protocol: 'responses' }),
      line(WRITING_LINES.deepSeek, 'DeepSeek V4 Pro 线路', { protocol: 'chat-completions' }),
      line(WRITING_LINES.solResponses, 'GPT-5.6 sol Responses 线路', { protocol: 'responses' }),
      line(WRITING_LINES.solChat, 'GPT-5.6 sol 线路', { protocol: 'chat-completions' }),
    ],
    image: [
      {
        value: CLOUD_IMAGE_MODEL,
        label: `GPT 作图专线 V2（${paintedBy}）`,
        providerName: '本地云',
        image: { isDefault: true },
      },
    ],
    video: [],
    audio: [
      {
        value: VOLCENGINE_DEFAULT_MODEL_KEY,
        label: `角色声音（${spokenBy}）`,
        providerName: '本地云',
        audio: { isDefault: true },
      },
      { value: SPEECH_MODEL_KEY, label: `朗读（${spokenBy}）`, providerName: '本地云', audio: {} },
    ],
    lipsync: [],
  }
}

/** `asKnown` tells a line as it has shown itself by now. */
export function modelRoutes(models: CloudModelLists, asKnown = (line: CloudModelEntry) => line): Route[] {
  // Worked out for each request, so a change in what `asKnown` tells appears in the next answer.
  // It builds a new object and leaves `models.llm` itself in place; image and audio entries go out
  // as given.
  const current = () => ({ ...models, llm: models.llm.map(asKnown) })
  return [route('GET', '/api/user/models', ({ answer }) => answer.json(current()))]
}
