// What of a job's results is for the user to review.
import { isAssetAutoReceiptReady } from '@renderer/long-text-decomposition/assets/import-state'
import { selectPendingAssetProjection } from '@renderer/long-text-decomposition/assets/projection'
import { type FinalAssetReview, projectAssetResult } from '@renderer/long-text-decomposition/assets/results'
import { listLongTextResults, readAllPages, readLongTextResult } from '@renderer/long-text-decomposition/client'
import { accessOf, usesAutoImport } from '@renderer/long-text-decomposition/jobs'
import type { AssetAutoReceipt, AssetExtractionType } from '@shared/extraction/types'
import type { LongTextJobSummary } from '@shared/long-text-decomposition/records'
import { isRecord } from '@shared/values'

/** After an automatic import that is what its receipt holds back; otherwise the newest result of the type. */
export async function readJobCandidates(
  job: LongTextJobSummary,
  assetType: AssetExtractionType,
  receipt: AssetAutoReceipt | undefined,
  shown: FinalAssetReview | undefined,
): Promise<FinalAssetReview | undefined> {
  const access = accessOf(job)

  async function read(resultId: string): Promise<FinalAssetReview | undefined> {
    const { data } = await readLongTextResult(access, resultId)
    return isRecord(data) && data.topic === assetType ? projectAssetResult(job, resultId, data) : undefined
  }

  if (usesAutoImport(job)) {
    const isReleased = receipt?.jobId === job.id && isAssetAutoReceiptReady(job.projectId, assetType, receipt)
    if (!isReleased || !receipt.pendingPaths.length) return undefined
    if (shown?.resultId === receipt.resultId) return shown
    const review = await read(receipt.resultId)
    return review && { ...review, projection: selectPendingAssetProjection(review.projection, receipt.pendingPaths) }
  }

  const results = await readAllPages((cursor) => listLongTextResults(access, cursor, 100))
  for (const { id } of results.filter(({ kind }) => kind === assetType || kind === 'integration').reverse()) {
    const review = shown?.resultId === id ? shown : await read(id)
    if (review) return review
  }
  return undefined
}
