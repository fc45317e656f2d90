import type { AdaptationCheckpoint, AdaptationRun, AdaptationRunSummary } from '../adaptation/run-types'
import type { AdaptedWork, DeconstructionUploadResult } from '../reference-library/cloud-types'
import { hostEvent, request } from './define'

interface AdaptationCheckpointRequest {
  runId: string
  /** "index" when it is not named. */
  stage?: string
  chunkIndex?: number
  sourceContentHash?: string
  checkpointPayload: unknown
}

const READ_FAILED = '读取改编拆书记录失败'

export const adaptationRequests = {
  /** Newest first; without a work those of all works. */
  listAdaptationRuns: request<{ referenceWorkId?: string }, { result: AdaptationRun[] }>(
    'plotvane:adaptation-run-list',
    READ_FAILED,
  ),
  /** One for each work that has runs. The runs themselves can be megabytes. */
  listAdaptationRunSummaries: request<void, { result: AdaptationRunSummary[] }>(
    'plotvane:adaptation-run-summaries',
    READ_FAILED,
  ),
  getAdaptationRun: request<{ runId: string }, { result: AdaptationRun | null }>(
    'plotvane:adaptation-run-get',
    READ_FAILED,
  ),
  /**
   * Answers the run as stored. `base` is the run as the page had it from the store: only what has changed since is
   * written. Without one the run is stored as it is.
   */
  saveAdaptationRun: request<{ run: AdaptationRun; base?: AdaptationRun }, { result: AdaptationRun }>(
    'plotvane:adaptation-run-save',
    '保存改编拆书记录失败',
  ),
  deleteAdaptationRun: request<{ runId: string }, { deleted: boolean; deletedCheckpoints: number }>(
    'plotvane:adaptation-run-delete',
    '删除改编拆书记录失败',
  ),
  listAdaptationCheckpoints: request<{ runId: string }, { result: AdaptationCheckpoint[] }>(
    'plotvane:adaptation-checkpoint-list',
    '读取改编拆书检查点失败',
  ),
  saveAdaptationCheckpoint: request<AdaptationCheckpointRequest, { result: AdaptationCheckpoint }>(
    'plotvane:adaptation-checkpoint-save',
    '保存改编拆书检查点失败',
  ),
  deleteAdaptationCheckpoints: request<{ runId: string }, { deletedCount: number }>(
    'plotvane:adaptation-checkpoint-delete',
    '删除改编拆书检查点失败',
  ),
  submitAdaptationDeconstructionCloudPackage: request<AdaptedWork, { result: DeconstructionUploadResult }>(
    'plotvane:adaptation-cloud-submit',
    '上传云端改编资产包失败',
  ),
  /** The request is a cloud book id. */
  downloadAdaptationDeconstructionCloudPackage: request<string, { result: Required<AdaptedWork> }>(
    'plotvane:adaptation-cloud-download',
    '下载云端改编资产包失败',
  ),
}

export const adaptationEvents = {
  /** It comes to every page, also to the one that has saved the run. */
  onAdaptationRunSaved: hostEvent<Pick<AdaptationRun, 'id' | 'updatedAt'>>('plotvane:adaptation-run-saved'),
}
