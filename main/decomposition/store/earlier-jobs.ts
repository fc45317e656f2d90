// Jobs of an earlier version had automatic reviews and repair rounds. Neither is run any more.
import { isActive, isSettled, REPAIR_MARK } from '@shared/decomposition/units'
import { nowIso } from '@shared/values'
import type { DecompositionStore } from './job-store'
import { endAttempt } from './packages'
import { listRecords } from './records'

export function releaseReviewGate(store: DecompositionStore, jobId: string): void {
  const open = store.units(jobId).filter((unit) => unit.kind === 'review' && !isSettled(unit))
  if (open.length === 0) return
  const lastError = '已省略自动审校，不影响候选交付；已有意见保留供人工参考'
  for (const unit of open) {
    store.writeUnit(jobId, unit, { status: 'skipped', attemptId: undefined, finishedAt: nowIso(), lastError })
    endAttempt(store, unit, 'interrupted', '质量审校改为人工参考，已停止调用')
  }
  store.emit(jobId, 'review.advisory', { skipped: open.map(({ id }) => id) })
  if (!store.units(jobId).some(isActive)) store.updateJob(jobId, { activeAttemptId: undefined })
}

/** Cards that were saved before a repair round are not paid for again. */
export function restoreSavedAssets(store: DecompositionStore, jobId: string): void {
  const { repairRound, outputVersion } = store.head(jobId)
  if (!repairRound) return
  const saved = listRecords(store, jobId).filter(
    (record) => record.outputVersion === outputVersion && record.submission.kind === 'assets',
  )
  for (const unit of store.units(jobId)) {
    const isQueuedAgain = ['pending', 'failed'].includes(unit.status) && unit.inputRevision.includes(REPAIR_MARK)
    const record = saved.findLast(({ unitId }) => unitId === unit.id)
    if (!record || !isQueuedAgain) continue
    const { inputRevision, submittedAt: finishedAt } = record
    store.writeUnit(jobId, unit, {
      status: 'done',
      inputRevision,
      finishedAt,
      attemptId: undefined,
      lastError: undefined,
    })
    store.emit(jobId, 'unit.reused', { unitId: unit.id, recordId: record.id })
  }
}
