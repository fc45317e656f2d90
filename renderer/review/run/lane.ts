import type { FrozenEpisode } from '@shared/review/resume'
import type { ChapterReviewSession } from '@shared/review/types'
import type { CheckJob, Run } from './run'

/** One episode on its way through a run. */
export interface Lane {
  episode: FrozenEpisode
  /** From now on a failure is this check's. */
  begin(checkId: string, channel: CheckJob['channel'], phase: string): CheckJob
}

/** What an episode's review keeps of the run that wrote it. */
export function originOf({ live, configuration, basis }: Run) {
  const { userFocus, protectedCreativeDecisions } = basis
  return {
    reviewBatchId: live.key.batchId,
    reviewScope: configuration.scope,
    reviewMode: configuration.mode,
    reviewContextSnapshot: basis,
    reviewContextSummary: { userFocus, protectedCreativeDecisions },
  } satisfies Partial<ChapterReviewSession>
}
