import type { AdaptationRun } from '@shared/adaptation/run-types'

/** Every change of a run makes its last upload out of date. */
export function cloudFieldsRemoved(run: AdaptationRun): AdaptationRun {
  if (!run.cloudBookId) return run
  const { cloudBookId, cloudContentHash, cloudUpdatedAt, ...kept } = run
  return kept
}
