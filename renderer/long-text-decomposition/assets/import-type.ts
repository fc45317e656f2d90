// The import of one asset type of one job: plan, write, save, and only then tell the host.
import { platformApi } from '@renderer/platform/api'
import type { AppStore } from '@renderer/store'
import { withQuotedTexts } from '@renderer/store/quoted-chapters'
import { knownAmong } from '@shared/extraction/review/known-cards'
import type { AssetAutoReceipt, AssetExtractionType } from '@shared/extraction/types'
import type { LongTextJobSummary } from '@shared/long-text-decomposition/records'
import { underPresentTitles } from '@shared/workspace/titled-chapters'
import { acceptLongTextJob, longTextCommand, longTextJobs, refreshLongTextJob } from '../client'
import { accessOf, acknowledgedResultId } from '../jobs'
import { assetAutoImportRevision, readyReceipts, receiptKey } from './import-state'
import { requestAssetAutoPlan, snapshotAssets } from './plan-request'
import { createLongTextExtractionView, selectPendingAssetProjection } from './projection'
import { boundedAssetOperation, readFinalAssetReview, readWritableAssetResult } from './results'

interface TypeImport {
  store: AppStore
  job: LongTextJobSummary
  assetType: AssetExtractionType
  /** Aborts as soon as the type may no longer be imported. */
  signal: AbortSignal
  /** Rises with every change that could make a plan wrong. */
  assetVersion(): number
}

const currentKey = ({ store, job, assetType }: TypeImport) =>
  receiptKey(job.projectId, assetType, store.assetAutoReceipt(assetType))

const cachedRevision = ({ job }: TypeImport) => longTextJobs.value.get(job.id)?.revision

/** Nothing when the project or the job has changed meanwhile: a later round plans anew. */
async function applyResult(work: TypeImport): Promise<AssetAutoReceipt | undefined> {
  const { store, job, assetType, signal } = work
  const { id: jobId, projectId, revision } = job
  const key = currentKey(work)
  const read = await readFinalAssetReview(job, assetType, signal)
  const book = store.getProjectWorkspace(projectId).chapters
  const final = underPresentTitles(read, book)
  const { projection, resultId, sidecar, processedChapters } = final
  const quotes = projection.appearances.flatMap(({ evidence }) => evidence)
  const chapters = await withQuotedTexts(store, projectId, book, quotes)
  const version = work.assetVersion()
  const { deletions, ...assets } = snapshotAssets(store.getProjectWorkspace(projectId))
  // Whoever looks for one asset wants it, deleted or not.
  const isSought = job.configuration.assetExtractionMode === 'gap-fill'
  const request = { projectId, jobId, assetType, projection, resultId, sidecar, chapters, ...assets }
  const plan = await requestAssetAutoPlan({ ...request, deletions: isSought ? undefined : deletions }, signal)
  const taken = await platformApi.listAssetIds()
  if (!taken.success) throw new Error(taken.error)
  const fresh = await boundedAssetOperation(refreshLongTextJob(accessOf(job)), signal)
  const isSameJob = fresh.revision === revision && cachedRevision(work) === revision
  if (signal.aborted || !isSameJob || work.assetVersion() !== version || currentKey(work) !== key) return undefined

  const isOwn = (receipt?: AssetAutoReceipt) => receipt?.jobId === jobId && receipt.resultId === resultId
  if (!isOwn(plan.receipt)) throw new Error('自动入库计划与任务或成果不匹配')
  const pending = selectPendingAssetProjection(projection, plan.receipt.pendingPaths)
  const view = createLongTextExtractionView(job, assetType, { ...final, projection: pending })
  const known =
    plan.receipt.pendingPaths.length > 0 ? knownAmong(view, store.getProjectWorkspace(projectId)) : undefined
  const knownReceipt = known && { ...plan.receipt, pendingPaths: [], reasons: [], knownIds: known.ids }
  // A chapter that was deleted while the job ran must not keep the assets out for good.
  const chapterIds = new Set(store.chapters.map(({ id }) => id))
  const records = processedChapters.filter(({ chapterId }) => chapterIds.has(chapterId))
  const applied = knownReceipt ? { ...plan, receipt: knownReceipt } : plan
  if (known) store.updateProjectWorkspace(projectId, (held) => ({ ...held, ...known.library }))
  store.applyAssetAutoPlan(projectId, assetType, applied, records, taken.ids)
  const receipt = store.assetAutoReceipt(assetType)
  if (!isOwn(receipt)) throw new Error('自动入库回执未写入项目')
  return receipt
}

async function confirm({ job, assetType, signal }: TypeImport, { resultId, targets }: AssetAutoReceipt) {
  const answer = await boundedAssetOperation(
    longTextCommand({ operation: 'acknowledge-assets', ...accessOf(job), assetType, resultId, assetTargets: targets }),
    signal,
  )
  const isSameJob = answer.id === job.id && answer.projectId === job.projectId
  if (!isSameJob || acknowledgedResultId(answer, assetType) !== resultId) throw new Error('后台未确认自动入库回执')
  acceptLongTextJob(answer)
}

/** An import that stopped after its receipt was written goes on with the save. */
export async function processType(work: TypeImport): Promise<void> {
  const { store, job, assetType, signal } = work
  const stored = store.assetAutoReceipt(assetType)
  const receipt = stored?.jobId === job.id ? stored : await applyResult(work)
  const key = receiptKey(job.projectId, assetType, receipt)
  if (!receipt || readyReceipts.has(key)) return
  const isOutdated = () => signal.aborted || currentKey(work) !== key

  const saved = await boundedAssetOperation(store.persistWorkspace(), signal)
  if (isOutdated()) return
  if (!saved.success || saved.skipped) throw new Error(saved.error || '自动入库结果保存失败')

  const access = accessOf(job)
  const isComplete = receipt.pendingPaths.length === 0
  const fresh = isComplete ? await boundedAssetOperation(refreshLongTextJob(access), signal) : undefined
  await readWritableAssetResult(access, assetType, receipt.resultId, signal)
  if (isOutdated() || (fresh && fresh.revision !== cachedRevision(work))) return
  // What is held back is confirmed by its review.
  if (isComplete) await confirm(work, receipt)
  readyReceipts.add(key)
  assetAutoImportRevision.value++
}
