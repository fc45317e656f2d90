import {
  ADAPTATION_STAGE_IDS,
  type AdaptationRun,
  type AdaptationStageId,
  type AdaptationStageStatus,
} from '@shared/adaptation/run-types'
import { nowIso } from '@shared/values'

export const stageStatusOf = ({ stageStates }: AdaptationRun, id: AdaptationStageId): AdaptationStageStatus =>
  stageStates.find((state) => state.id === id)?.status ?? 'locked'

export function withStageStates(
  run: AdaptationRun,
  statuses: Partial<Record<AdaptationStageId, AdaptationStageStatus>>,
  error = '',
): AdaptationRun {
  const updatedAt = nowIso()
  const stageStates = ADAPTATION_STAGE_IDS.map((id) => {
    const status = statuses[id]
    if (status) return { id, status, error, updatedAt }
    return run.stageStates.find((state) => state.id === id) ?? { id, status: 'locked' as const, error: '', updatedAt }
  })
  return { ...run, stageStates }
}

/** Of a run in which nothing is under way: with confirmed plot cards it stays complete, whatever is done again. */
export const restingStatus = ({ activeStage }: AdaptationRun) =>
  activeStage === 'ready' ? ('completed' as const) : ('waiting-user' as const)

/** Steps that nobody works on any more. */
export function withStoppedSteps(run: AdaptationRun, reason: string, status: AdaptationRun['status'] = 'failed') {
  const stopped = ADAPTATION_STAGE_IDS.filter((id) => stageStatusOf(run, id) === 'running')
  if (stopped.length === 0 && run.status !== 'running') return run
  const states = Object.fromEntries(stopped.map((id) => [id, 'failed' as const]))
  const stoppedRun = withStageStates(run, states, reason)
  return { ...stoppedRun, error: reason, status: run.activeStage === 'ready' ? 'completed' : status }
}
