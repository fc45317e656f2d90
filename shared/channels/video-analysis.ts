import type {
  PickedVideoFile,
  VideoAnalysisArchive,
  VideoAnalysisJob,
  VideoAnalysisJobFilter,
  VideoAnalysisSubmission,
  VideoUploadReceipt,
} from '../video-analysis/types'
import { request } from './define'

/** What these channels carry in place of the value itself. */
export type JsonText<Value> = string & { readonly value?: Value }

export const toJsonText = <Value>(value: Value): JsonText<Value> => JSON.stringify(value)

/** The cloud's service that watches the videos of episodes, and keeps its jobs in archives. */
export const videoAnalysisRequests = {
  pickVideoFiles: request<void, { files: PickedVideoFile[] }, { files: PickedVideoFile[] }>(
    'plotvane:pick-video-files',
    '读取视频文件失败',
  ),
  /** One receipt per file, in their order. The first video that fails ends the request. */
  createVideoAnalysisUploads: request<
    JsonText<{ archiveId?: string; projectId?: string; files: PickedVideoFile[] }>,
    { result: VideoUploadReceipt[] }
  >('plotvane:video-analysis-create-uploads', '上传视频失败'),
  listVideoAnalysisArchives: request<void, { result: { archives: VideoAnalysisArchive[] } }>(
    'plotvane:video-analysis-list-archives',
    '读取视频分析档案失败',
  ),
  createVideoAnalysisArchive: request<JsonText<{ name: string }>, { result: { archive?: VideoAnalysisArchive } }>(
    'plotvane:video-analysis-create-archive',
    '创建视频分析档案失败',
  ),
  renameVideoAnalysisArchive: request<JsonText<{ archiveId: string; name: string }>, { result: object }>(
    'plotvane:video-analysis-rename-archive',
    '重命名视频分析档案失败',
  ),
  /** The count is of the cloud's batches whose stop it could not confirm. */
  deleteVideoAnalysisArchive: request<JsonText<{ archiveId: string }>, { result: { failedBatchCancelCount: number } }>(
    'plotvane:video-analysis-delete-archive',
    '删除视频分析档案失败',
  ),
  submitVideoAnalysisJobs: request<JsonText<VideoAnalysisSubmission>, { result: { jobs: VideoAnalysisJob[] } }>(
    'plotvane:video-analysis-submit-jobs',
    '提交视频分析任务失败',
  ),
  listVideoAnalysisJobs: request<JsonText<VideoAnalysisJobFilter>, { result: { jobs: VideoAnalysisJob[] } }>(
    'plotvane:video-analysis-list-jobs',
    '读取视频分析任务失败',
  ),
  /** The bare id of a job. */
  cancelVideoAnalysisJob: request<string>('plotvane:video-analysis-cancel-job', '取消视频分析任务失败'),
}
