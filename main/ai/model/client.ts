import type { CloudClient } from '@main/cloud/client'
import { createWritingGateway } from '@main/cloud/writing/gateway'
import type { AiLog, ModelPort } from '@main/ports/model'
import { resolveAssetExtractionPolicy, resolveShortDramaReviewReasoningEffort } from '@shared/ai/call-policy'
import { resolveMaxTokens } from '@shared/ai/output-caps'
import { normalizeSettings, validateSettings } from '@shared/ai/settings'
import type { AiSettingsInput } from '@shared/ai/types'
import type { ReplacedWritingLine } from '@shared/cloud/types'
import type { ModelCalls } from './kit'
import { type CloudModelListing, createModelLists } from './model-lists'
import { createRuntimePreparation, type WritingModels } from './runtime'
import { createVisualLines } from './visual-lines'

const CONNECTION_PROBE = {
  system: 'You are a connectivity probe. Answer with the single word CONNECTED.',
  user: 'Reply with the word CONNECTED.',
}

interface Dependencies {
  cloud: WritingModels & CloudModelListing & Pick<CloudClient, 'duskmereCloudFetch'>
  log: AiLog
  defaultBaseUrl: string
  tellReplacedLine(line: ReplacedWritingLine): void
}

export type ModelClient = ReturnType<typeof createModelClient>

/** The host's one way to a language model. */
export function createModelClient({ cloud, log, defaultBaseUrl, tellReplacedLine }: Dependencies) {
  const { moveToCloudLine, ...preparation } = createRuntimePreparation(cloud, tellReplacedLine)
  const calls = loadOnFirstCall(async () => {
    const { createModelCalls } = await import('./kit')
    return createModelCalls(createWritingGateway(cloud.duskmereCloudFetch, log.logAiStreamLifecycle))
  })

  async function testAiConnection(input: AiSettingsInput): Promise<{ provider: string; model: string }> {
    await moveToCloudLine(input)
    const settings = normalizeSettings(input, defaultBaseUrl)
    validateSettings(settings)
    log.logPrompt('TEST', settings, CONNECTION_PROBE, 'test-connection')
    const reply = await calls.aiGenerateText(settings, CONNECTION_PROBE)
    if (!reply.trim()) throw new Error('模型连接成功，但没有返回可读内容。')
    return { provider: settings.provider, model: settings.model }
  }

  const client = {
    log,
    ...preparation,
    ...calls,
    ...createVisualLines(cloud),
    ...createModelLists(cloud),
    normalizeSettings: (input: AiSettingsInput) => normalizeSettings(input, defaultBaseUrl),
    validateSettings,
    testAiConnection,
    resolveMaxTokens,
    resolveAssetExtractionPolicy,
    resolveShortDramaReviewReasoningEffort,
  }
  return client satisfies ModelPort
}

/** Loading the kit takes a good part of a second, for which the studio's start need not wait. */
function loadOnFirstCall(load: () => Promise<ModelCalls>): ModelCalls {
  let loading: Promise<ModelCalls> | undefined
  const loaded = () => {
    loading ??= load()
    return loading
  }
  return {
    aiGenerateText: async (...args) => (await loaded()).aiGenerateText(...args),
    aiGenerateTextWithUsage: async (...args) => (await loaded()).aiGenerateTextWithUsage(...args),
    aiGenerateTextFromImages: async (...args) => (await loaded()).aiGenerateTextFromImages(...args),
    aiStreamTextWithUsage: async (...args) => (await loaded()).aiStreamTextWithUsage(...args),
    aiStreamObjectWithUsage: async (...args) => (await loaded()).aiStreamObjectWithUsage(...args),
    runAgent: async (params) => (await loaded()).runAgent(params),
  }
}
