import type { AiRunRecord } from '@shared/knowledge/types'
import { buildRunMeta } from './run-meta'

interface JobFacts {
  id: string
  task: string
  projectId: string
  title: string
  model: string
  startedAt: string
  finishedAt: string
  error?: string
  usage: Partial<Record<'inputTokens' | 'outputTokens' | 'reasoningTokens' | 'cachedInputTokens', number>>
}

/** A job as one line of the run log, with all that it has cost so far. A later report takes the place of this one. */
export function describeJobRun({ id, title, model, error, usage, ...facts }: JobFacts): AiRunRecord {
  const { inputTokens = 0, outputTokens = 0, reasoningTokens, cachedInputTokens } = usage
  const meta = buildRunMeta({
    ...facts,
    settings: { provider: 'duskmere-cloud', model },
    status: error ? 'error' : 'success',
    usage: {
      promptTokens: inputTokens,
      completionTokens: outputTokens,
      totalTokens: inputTokens + outputTokens,
      reasoningTokens,
      cachedInputTokens,
    },
    replyText: title,
    error,
  })
  return { id, ...meta }
}
