import { buildRunMeta } from '@main/ai/runner/run-meta'
import type { AiRunRecord } from '@shared/knowledge/types'
import type { LongTextJobSummary } from '@shared/long-text-decomposition/records'

/** The job as one line of the run log, with all that it has cost so far. A later report takes the place of this one. */
export function describeJobRun(job: LongTextJobSummary): AiRunRecord {
  const { inputTokens = 0, outputTokens = 0, reasoningTokens, cachedInputTokens } = job.usage
  const meta = buildRunMeta({
    task: 'long-text-decomposition',
    projectId: job.projectId,
    settings: { provider: 'duskmere-cloud', model: job.models.reading.model },
    status: job.error ? 'error' : 'success',
    startedAt: job.createdAt,
    finishedAt: job.updatedAt,
    usage: {
      promptTokens: inputTokens,
      completionTokens: outputTokens,
      totalTokens: inputTokens + outputTokens,
      reasoningTokens,
      cachedInputTokens,
    },
    replyText: job.title,
    error: job.error,
  })
  return { id: `long-text:${job.id}`, ...meta }
}
