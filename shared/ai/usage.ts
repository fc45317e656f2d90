import type { AiRunUsage } from '@shared/knowledge/types'

const COUNTS = ['promptTokens', 'completionTokens', 'totalTokens', 'reasoningTokens', 'cachedInputTokens'] as const

/** The sum, count by count. A count that neither side knows stays absent. */
export function addAiRunUsage(first?: AiRunUsage, second?: AiRunUsage): AiRunUsage | undefined {
  if (!first || !second) return first ?? second
  const sum: AiRunUsage = {}
  for (const name of COUNTS) {
    const known = [first[name], second[name]].filter((count): count is number => Number.isFinite(count))
    if (known.length > 0) sum[name] = known.reduce((total, count) => total + count)
  }
  return Object.keys(sum).length > 0 ? sum : undefined
}
