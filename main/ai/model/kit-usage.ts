import { addAiRunUsage } from '@shared/ai/usage'
import type { AiRunUsage } from '@shared/knowledge/types'
import type { LanguageModelUsage } from 'ai'

/** Holds only the counts that the line reported, and is absent when it reported none. */
export function toAiRunUsage(usage?: LanguageModelUsage): AiRunUsage | undefined {
  const counts = {
    promptTokens: usage?.inputTokens,
    completionTokens: usage?.outputTokens,
    totalTokens: usage?.totalTokens,
    reasoningTokens: usage?.outputTokenDetails.reasoningTokens,
    cachedInputTokens: usage?.inputTokenDetails.cacheReadTokens,
  }
  return addAiRunUsage({}, counts)
}
