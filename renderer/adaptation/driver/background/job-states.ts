// What a run says of the step that a background job does for it.
import type { AdaptationRun } from '@shared/adaptation/run-types'
import type { LongTextJobSummary } from '@shared/long-text-decomposition/records'
import { withFailedCharacters } from '../../steps/characters'
import { stageStatusOf, withStageStates, withStoppedSteps } from '../../steps/stage-states'

/** A tone changes nothing about how far the run is. */
const STAGES = { stages: 'stages', cards: 'plot-cards', characters: 'characters', tone: undefined } as const

export function withRunningJob(run: AdaptationRun): AdaptationRun {
  const stage = STAGES[run.longTextTask ?? 'tone']
  if (!stage) return run
  const status = stage === 'characters' && run.activeStage === 'ready' ? 'completed' : 'running'
  if (stageStatusOf(run, stage) === 'running' && run.status === status) return run
  return withStageStates({ ...run, status, error: '' }, { [stage]: 'running' })
}

function stopReason({ status, error }: LongTextJobSummary): string {
  if (status === 'paused') return '后台任务已暂停，可在任务详情中继续。'
  if (status === 'cancelled') return '后台任务已取消，可重新运行这一步。'
  return error || '后台任务没有完成，可在任务详情中重试。'
}

/** The job has come to rest without a result. It may be continued from its panel. */
export function withStoppedJob(run: AdaptationRun, job: LongTextJobSummary): AdaptationRun {
  const reason = stopReason(job)
  if (run.longTextTask === 'tone') return run.error === reason ? run : { ...run, error: reason }
  return withStoppedSteps(run, reason, ['paused', 'cancelled'].includes(job.status) ? 'canceled' : 'failed')
}

/** The result held nothing of use. */
export function withFailedTake(run: AdaptationRun, reason: string): AdaptationRun {
  return run.longTextTask === 'characters'
    ? withFailedCharacters(run, reason)
    : { ...withStoppedSteps(run, reason), error: reason }
}
