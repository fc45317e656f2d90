import type { AssistantReply } from './types'

export interface RunUsage {
  inputTokens?: number
  cachedInputTokens?: number
  outputTokens?: number
  /** Present only when some reply reported them. */
  reasoningTokens?: number
}

export function addUsage(total: RunUsage, { usage }: AssistantReply): void {
  total.inputTokens = (total.inputTokens ?? 0) + usage.input + usage.cacheRead + usage.cacheWrite
  total.cachedInputTokens = (total.cachedInputTokens ?? 0) + usage.cacheRead
  total.outputTokens = (total.outputTokens ?? 0) + usage.output
  if (usage.reasoning !== undefined) total.reasoningTokens = (total.reasoningTokens ?? 0) + usage.reasoning
}
