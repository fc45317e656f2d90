// One run in several windows: each hands over what it has changed, so that none undoes the work of another.
import { applyChange } from '../changes/apply-change'
import type { Change, LateWriter } from '../changes/types'
import { selectedCardIdsOf } from './card-passes'
import type { AdaptationRun } from './run-types'

/** Every window with the run open takes in what its job has brought, and what was edited since must not suffer. */
const isJobResult = ({ base, own }: Change<AdaptationRun>) =>
  !!own.longTextAppliedResultId && own.longTextAppliedResultId !== base.longTextAppliedResultId

export function withRunChange(
  now: AdaptationRun,
  change: Change<AdaptationRun>,
  late: LateWriter = isJobResult(change) ? 'yields' : 'stands',
): AdaptationRun {
  const { value } = applyChange(now, change, { late })
  return { ...value, selectedCardIds: selectedCardIdsOf(value.plotCards) }
}
