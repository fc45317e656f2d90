// The last phase: the cards go into the project, unit by unit. Reviews and coverage advise, and never hold it up.
import type { AssetCard, DecompositionJob, DecompositionUnit, DecompositionWarning } from '@shared/decomposition/types'
import { ASSET_TOPICS, byTopic, COVERAGE_UNIT_ID, selectedAssetTopics, unitsOf } from '@shared/decomposition/units'
import { groupBy } from '@shared/values'
import { releaseReviewGate } from '../store/earlier-jobs'
import type { DecompositionStore } from '../store/job-store'
import { finishPackage, openPackage } from '../store/packages'
import { findRecord, saveRecord } from '../store/records'
import { type AssetWriter, namedAsset } from '../writer/asset-writer'
import { withDeliveryNames } from './asset-cards'
import { coverage, registryOf, reviewIssues } from './reports'

function recordedCards(store: DecompositionStore, job: DecompositionJob, unit: DecompositionUnit) {
  const record = findRecord(store, job.id, unit.id, unit.inputRevision)
  const isCurrent = record?.outputVersion === job.outputVersion
  return isCurrent && record.submission.kind === 'assets' ? record.submission.cards : undefined
}

const assetUnits = (job: DecompositionJob) => unitsOf(job).filter(({ kind }) => kind === 'assets')

/** Settles all that comes before the first write. Answers the cards that go into the project, by their ids. */
function prepareDelivery(store: DecompositionStore, writer: AssetWriter, jobId: string): Map<string, AssetCard> {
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
  const found = byTopic((topic) => cards.filter((card) => card.topic === topic).map(namedAsset))
  // What was deleted before, the author has seen in the list of names.
  const registry = registryOf(store, jobId)
  const leftOut = ASSET_TOPICS.flatMap((topic) => registry[topic]).filter((entry) => entry.wasDeleted && entry.ignored)
  if (leftOut.length > 0) {
    warn('registry.deleted', `图鉴里删除过的没有再写入：${leftOut.map(({ name }) => name).join('、')}。`)
  }
  const deleted = new Set(job.dryRun ? [] : writer.findDeleted(job.projectId, found, registry.updatedAt))
  for (const { id, name } of cards) {
    if (deleted.has(id)) warn('asset.deleted', `“${name}”在拆解期间从图鉴里删除了，没有再写入。`)
  }
  store.addWarnings(jobId, warnings)
  store.updateJob(jobId, { target: { ...job.target, state: 'writing' } })
  return new Map(cards.filter(({ id }) => !deleted.has(id)).map((card) => [card.id, card]))
}

/** May be run again after any failure: a unit's writes have the same ids each time, and are applied once. */
export function finalize(store: DecompositionStore, writer: AssetWriter, jobId: string): void {
  const delivered = store.tx(() => prepareDelivery(store, writer, jobId))
  const job = store.get(jobId)
  const targets = job.dryRun ? new Map() : writer.findTargets(job.projectId, [...delivered.values()])
  const processedChapters = store.chapters(jobId).map(({ id, title }) => ({ chapterId: id, chapterTitle: title }))
  for (const unit of assetUnits(job)) {
    if (unit.status === 'skipped') continue
    if (unit.status !== 'done') throw new Error(`资产整合单元尚未完成：${unit.id}`)
    // Written before a later unit broke off. An asset that was renamed or deleted since would come back as a new one.
    if (unit.outputRefs.length > 0) continue
    const cards = recordedCards(store, job, unit)?.flatMap((card) => delivered.get(card.id) ?? [])
    if (!cards) throw new Error(`缺少已保存的资产卡回执：${unit.id}`)
    const found = { cards, processedChapters }
    store.writeUnit(jobId, unit, { outputRefs: job.dryRun ? [] : writer.writeCards(job, found, targets) })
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
