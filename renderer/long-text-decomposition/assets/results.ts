// Reads the final result of one asset type from a job. Nothing is written here.
import { abortable, withTimeLimit } from '@shared/async/waits'
import type { AssetExtractionType } from '@shared/extraction/types'
import type { LongTextAccess, LongTextJobSummary, LongTextResultRef } from '@shared/long-text-decomposition/records'
import { asList, isRecord, type UnknownRecord } from '@shared/values'
import { listLongTextResults, readAllPages, readLongTextResult, readLongTextSource } from '../client'
import { accessOf } from '../jobs'
import { type ProjectedResult, readLongTextAssetProjection } from './projection'

const DEFAULT_LIMIT_MS = 60_000

export interface FinalAssetReview extends ProjectedResult {
  resultId: string
  sidecar: unknown
}

export function boundedAssetOperation<T>(request: Promise<T>, signal?: AbortSignal, limitMs = DEFAULT_LIMIT_MS) {
  return withTimeLimit(abortable(request, signal), limitMs, () => new Error('读取资产成果超时，请重试'))
}

function isFinalResult({ jobId, kind, unitId }: LongTextResultRef, ofJob: string, assetType: AssetExtractionType) {
  return jobId === ofJob && kind === assetType && unitId.replace(/(:bounded)*$/, '') === `integration:${assetType}`
}

async function findFinalAssetReviewResult(
  access: LongTextAccess,
  assetType: AssetExtractionType,
  signal?: AbortSignal,
): Promise<LongTextResultRef> {
  const readPage = (cursor: number) => boundedAssetOperation(listLongTextResults(access, cursor, 100), signal)
  const results = await readAllPages(readPage, undefined, '整合成果分页游标无效')
  const final = results.findLast((result) => isFinalResult(result, access.jobId, assetType))
  if (!final) throw new Error('任务缺少最终资产整合成果')
  return final
}

export async function readWritableAssetResult(
  access: LongTextAccess,
  assetType: AssetExtractionType,
  resultId: string,
  signal?: AbortSignal,
): Promise<UnknownRecord> {
  const result = await boundedAssetOperation(readLongTextResult(access, resultId), signal)
  const { id, data } = result
  if (id !== resultId || !isFinalResult(result, access.jobId, assetType) || !isRecord(data) || data.topic !== assetType)
    throw new Error('资产整合成果与任务或类型不匹配')
  if (data.assetReviewWriteEligible !== true) throw new Error('后台尚未允许写入该资产成果，请刷新任务后重试')
  return data
}

/** Nothing when the data hold no assets. */
export async function projectAssetResult(
  job: LongTextJobSummary,
  resultId: string,
  data: UnknownRecord,
  signal?: AbortSignal,
): Promise<FinalAssetReview | undefined> {
  const projection = readLongTextAssetProjection(data)
  if (!projection) return undefined
  const source = await boundedAssetOperation(readLongTextSource(accessOf(job)), signal)
  const records = source.assetExtractionRecords
  if (!records) throw new Error('后台缺少正文检查记录，候选已保存在任务详情中，尚未送入审核。')
  return {
    projection,
    resultId,
    sidecar: data.assetReviewSidecar,
    // A gap fill looks for one thing only, so its chapters do not count as extracted.
    processedChapters: job.configuration.assetExtractionMode === 'gap-fill' ? [] : records,
    readCount: Math.max(asList(data.chunkIds).length, records.length, source.chapters.length),
  }
}

export async function readFinalAssetReview(
  job: LongTextJobSummary,
  assetType: AssetExtractionType,
  signal?: AbortSignal,
): Promise<FinalAssetReview> {
  const access = accessOf(job)
  const { id } = await findFinalAssetReviewResult(access, assetType, signal)
  const review = await projectAssetResult(job, id, await readWritableAssetResult(access, assetType, id, signal), signal)
  if (!review) throw new Error('任务缺少可审核的资产成果')
  return review
}
