// The last phase: the cards go into the project, unit by unit. Reviews and coverage advise, and never hold it up.
import type {
  AssetCard,
  ConflictChoice,
  DecompositionJob,
  DecompositionUnit,
  DecompositionWarning,
  OutputRef,
} from '@shared/decomposition/types'
import { COVERAGE_UNIT_ID, selectedAssetTopics, unitsOf } from '@shared/decomposition/units'
import { groupBy } from '@shared/values'
import { releaseReviewGate } from '../store/earlier-jobs'
import type { DecompositionStore } from '../store/job-store'
import { finishPackage, openPackage, requeueUnits } from '../store/packages'
import { findRecord, saveRecord } from '../store/records'
import { type AssetWriter, refTo, TargetConflictError } from '../writer/asset-writer'
import { withDeliveryNames } from './asset-cards'
import { coverage, reviewIssues } from './reports'

function recordedCards(store: DecompositionStore, job: DecompositionJob, unit: DecompositionUnit) {
  const record = findRecord(store, job.id, unit.id, unit.inputRevision)
  const isCurrent = record?.outputVersion === job.outputVersion
  return isCurrent && record.submission.kind === 'assets' ? record.submission.cards : undefined
}

const assetUnits = (job: DecompositionJob) => unitsOf(job).filter(({ kind }) => kind === 'assets')

/** Settles all that comes before the first write. Answers the cards as they are delivered, by their ids. */
function prepareDelivery(store: DecompositionStore, jobId: string): Map<string, AssetCard> {
  releaseReviewGate(store, jobId)
  const job = store.get(jobId)
  const warnings: DecompositionWarning[] = []
  const warn = (code: string, message: string) => void warnings.push({ code, message })
  for (const { code, message } of reviewIssues(store, jobId)) warn(`review.${code}`, message)
  const { missing, counts } = coverage(store, jobId)
  for (const item of missing) warn('coverage.incomplete', `“${item}”的资料覆盖待人工完善，已有成果正常交付。`)

  const check = job.units[COVERAGE_UNIT_ID]
  if (check && check.status !== 'done') {
    const attemptId = openPackage(store, jobId, [check.id])
    const fence = {
      jobId,
      attemptId,
      unitId: check.id,
      outputVersion: job.outputVersion,
      inputRevision: check.inputRevision,
    }
    saveRecord(store, {
      ...fence,
      submission: { kind: 'coverage', expected: counts.expectedReading, saved: counts.reading },
    })
    finishPackage(store, jobId, attemptId)
  }

  const recorded = assetUnits(job).flatMap((unit) => recordedCards(store, job, unit) ?? [])
  const cards = withDeliveryNames(recorded, warn)
  for (const [topic, ofTopic] of groupBy(cards, (card) => card.topic)) {
    if (selectedAssetTopics(job).includes(topic)) store.replaceCards(jobId, topic, ofTopic)
  }
  store.addWarnings(jobId, warnings)
  store.updateJob(jobId, { target: { ...job.target, state: 'writing' } })
  return new Map(cards.map((card) => [card.id, card]))
}

function deliverUnit(
  writer: AssetWriter,
  job: DecompositionJob,
  unit: DecompositionUnit,
  cards: AssetCard[],
  ofJob: AssetCard[],
) {
  if (job.dryRun) return []
  const keptAs = (card: AssetCard) => unit.keptCards?.find(({ cardId }) => cardId === card.id)
  const preserved = cards.flatMap((card): OutputRef[] => {
    const entityId = keptAs(card)?.entityId
    return entityId ? [refTo(card.topic, entityId, `preserved:${entityId}`)] : []
  })
  const written = cards.filter((card) => !keptAs(card))
  return [...writer.writeCards(job, written, ofJob), ...preserved]
}

/** May be run again after any failure: a unit's writes have the same ids each time, and are applied once. */
export function finalize(store: DecompositionStore, writer: AssetWriter, jobId: string): void {
  const delivered = store.tx(() => prepareDelivery(store, jobId))
  const job = store.get(jobId)
  for (const unit of assetUnits(job)) {
    if (unit.status === 'skipped' || (unit.conflictResolution === 'keep-user' && !unit.conflictCardId)) continue
    if (unit.status !== 'done') throw new Error(`资产整合单元尚未完成：${unit.id}`)
    // Written before a later unit broke off. An asset that was renamed or deleted since would come back as a new one.
    if (unit.outputRefs.length > 0) continue
    const cards = recordedCards(store, job, unit)?.map((card) => delivered.get(card.id) ?? card)
    if (!cards) throw new Error(`缺少已保存的资产卡回执：${unit.id}`)
    try {
      store.writeUnit(jobId, unit, { outputRefs: deliverUnit(writer, job, unit, cards, [...delivered.values()]) })
    } catch (error) {
      if (error instanceof TargetConflictError) store.tx(() => markConflict(store, job, unit, error))
      throw error
    }
  }
  const target = { ...job.target, state: 'completed' } as const
  store.updateJob(jobId, {
    target,
    status: 'completed',
    phase: 'done',
    activeAttemptId: undefined,
    lastError: undefined,
  })
}

function markConflict(
  store: DecompositionStore,
  job: DecompositionJob,
  unit: DecompositionUnit,
  error: TargetConflictError,
) {
  const { message, cardId, entityId } = error
  store.writeUnit(job.id, unit, {
    status: 'conflict',
    lastError: message,
    conflictCardId: cardId,
    conflictEntityId: entityId,
  })
  store.updateJob(job.id, { target: { ...job.target, state: 'conflict' } })
  store.emit(job.id, 'unit.conflict', { unitId: unit.id, error: message })
}

function regenerate(store: DecompositionStore, writer: AssetWriter, job: DecompositionJob, unit: DecompositionUnit) {
  if (unit.status !== 'conflict' || unit.kind !== 'assets') throw new Error('只有资产写入冲突可以重新生成')
  const recorded = recordedCards(store, job, unit)
  if (!recorded) throw new Error('找不到冲突卡片记录，无法刷新写入基线')
  // As recorded and as delivered: a card may have been renamed for its delivery.
  const delivered = store.cards(job.id, unit.topic)
  const renamed = delivered.filter(({ id }) => recorded.some((card) => card.id === id))
  const refreshed = writer.baselineOfCards(job.projectId, [...recorded, ...renamed], delivered)
  const baseline = { ...job.baseline, ...refreshed }
  const reviews = unitsOf(job).filter(({ kind, dependencies }) => kind === 'review' && dependencies.includes(unit.id))
  requeueUnits(store, job.id, [{ ...unit, conflictResolution: 'regenerate' }, ...reviews], 'integrate')
  store.updateJob(job.id, { baseline, repairRound: 0, target: { ...job.target, state: 'ready' } })
}

/** The caller holds the transaction. */
export function resolveConflict(
  store: DecompositionStore,
  writer: AssetWriter,
  jobId: string,
  { unitId, choice }: { unitId: string; choice: ConflictChoice },
): void {
  const unit = store.unit(jobId, unitId)
  if (choice === 'regenerate') regenerate(store, writer, store.get(jobId), unit)
  else if (unit.status === 'conflict') {
    // The next card of the unit may conflict too, and must not bring this one back.
    const kept = unit.conflictCardId ? [{ cardId: unit.conflictCardId, entityId: unit.conflictEntityId }] : []
    const keptCards = [...(unit.keptCards ?? []), ...kept]
    store.writeUnit(jobId, unit, { status: 'done', conflictResolution: choice, lastError: undefined, keptCards })
  }
  store.emit(jobId, 'unit.conflict_resolved', { unitId, choice })
}
