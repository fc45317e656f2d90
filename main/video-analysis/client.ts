import { stat } from 'node:fs/promises'
import { readErrorText } from '@main/cloud/answers'
import type { CloudClient } from '@main/cloud/client'
import {
  asRecord,
  asText,
  clamp,
  errorMessage,
  finiteNumber,
  isRecord,
  recordList,
  scalarText,
  trimmedText,
  type UnknownRecord,
} from '@shared/values'
import type { VideoAnalysisArchive, VideoAnalysisJob, VideoUploadReceipt } from '@shared/video-analysis/types'
import { statPickedVideoFile } from './picked-file'
import { type UploadCloud, type UploadLimits, uploadFileToCloudDirect } from './upload'

const JOBS_PATH = '/api/desktop/video-analysis/jobs'
const MAX_LISTED_JOBS = 500

export type VideoAnalysisCloud = UploadCloud & Pick<CloudClient, 'duskmereCloudFetch'>

/** What the cloud says beyond the known fields goes along. */
function readArchive(archive: UnknownRecord): VideoAnalysisArchive {
  return {
    ...archive,
    archiveId: scalarText(archive.archiveId),
    name: asText(archive.name),
    taskCount: finiteNumber(archive.taskCount) ?? 0,
    completedCount: finiteNumber(archive.completedCount) ?? 0,
    runningCount: finiteNumber(archive.runningCount) ?? 0,
    createdAt: asText(archive.createdAt),
    updatedAt: asText(archive.updatedAt),
    isSystem: archive.isSystem === true,
  }
}

function readJob(job: UnknownRecord): VideoAnalysisJob {
  return {
    ...job,
    jobId: scalarText(job.jobId),
    originalName: asText(job.originalName),
    status: asText(job.status),
    error: asText(job.error) || undefined,
    resultText: asText(job.resultText) || undefined,
    createdAt: asText(job.createdAt),
    updatedAt: asText(job.updatedAt),
  }
}

const withJobs = (answer: UnknownRecord) => ({ ...answer, jobs: recordList(answer.jobs).map(readJob) })

async function readCloudJson(response: Response, errorHead: string): Promise<UnknownRecord> {
  if (!response.ok) throw new Error(`${errorHead}：${await readErrorText(response)}`)
  try {
    const text = await response.text()
    return asRecord(text ? JSON.parse(text) : {})
  } catch (error) {
    throw new Error(`${errorHead}：${errorMessage(error)}`)
  }
}

function jobPath(jobId: unknown): string {
  const id = trimmedText(jobId)
  if (!id) throw new Error('缺少视频分析任务 ID。')
  return `${JOBS_PATH}/${encodeURIComponent(id)}`
}

function jobsQuery(filter: UnknownRecord): string {
  const query = new URLSearchParams()
  for (const name of ['archiveId', 'projectId', 'status', 'cursor']) {
    const value = trimmedText(filter[name])
    if (value) query.set(name, value)
  }
  const { limit } = filter
  if (typeof limit === 'number' && Number.isFinite(limit)) query.set('limit', String(clamp(limit, 1, MAX_LISTED_JOBS)))
  return query.size > 0 ? `?${query}` : ''
}

/** The cloud's service for the videos of episodes. It keeps the archives and jobs; this only carries them. */
export function createVideoAnalysisClient(cloud: VideoAnalysisCloud, limits?: UploadLimits) {
  /** What has arrived and was not submitted yet. A season is not sent again because one of its videos got stuck. */
  const arrived = new Map<string, VideoUploadReceipt>()

  async function get(path: string, errorHead: string) {
    return readCloudJson(await cloud.duskmereCloudFetch(path), errorHead)
  }
  async function post(path: string, body: object, errorHead: string) {
    const headers = { 'Content-Type': 'application/json' }
    const init = { method: 'POST', headers, body: JSON.stringify(body) }
    return readCloudJson(await cloud.duskmereCloudFetch(path, init), errorHead)
  }

  async function createAndUploadVideoAnalysisFiles(request: UnknownRecord): Promise<VideoUploadReceipt[]> {
    const files = recordList(request.files)
    if (files.length === 0) throw new Error('请先选择要上传的视频文件。')
    const place = { archiveId: trimmedText(request.archiveId), projectId: trimmedText(request.projectId) }
    const { user } = await cloud.ensureDuskmereSession()
    const receipts: VideoUploadReceipt[] = []
    for (const { filePath, size } of files) {
      // The author may have exported the video anew since it was picked.
      const file = await statPickedVideoFile(asText(filePath))
      if (file.size !== size) throw new Error(`${file.fileName} 在选择后有改动，请移除后重新选择。`)
      const { mtimeMs } = await stat(file.filePath)
      const key = JSON.stringify([user.id, place, file, mtimeMs])
      const receipt = arrived.get(key) ?? (await uploadFileToCloudDirect(cloud, file, place, limits))
      arrived.set(key, receipt)
      receipts.push(receipt)
    }
    return receipts
  }

  return {
    createAndUploadVideoAnalysisFiles,
    async listVideoAnalysisArchives() {
      const answer = await post(JOBS_PATH, { action: 'list-archives' }, '读取视频分析档案失败')
      return { ...answer, archives: recordList(answer.archives).map(readArchive) }
    },
    async createVideoAnalysisArchive({ name }: UnknownRecord) {
      const body = { action: 'create-archive', name: trimmedText(name) }
      const { archive, ...answer } = await post(JOBS_PATH, body, '创建视频分析档案失败')
      return { ...answer, archive: isRecord(archive) ? readArchive(archive) : undefined }
    },
    renameVideoAnalysisArchive({ archiveId, name }: UnknownRecord) {
      const body = { action: 'rename-archive', archiveId: trimmedText(archiveId), name: trimmedText(name) }
      return post(JOBS_PATH, body, '重命名视频分析档案失败')
    },
    async deleteVideoAnalysisArchive({ archiveId }: UnknownRecord) {
      const body = { action: 'delete-archive', archiveId: trimmedText(archiveId) }
      const answer = await post(JOBS_PATH, body, '删除视频分析档案失败')
      return { ...answer, failedBatchCancelCount: finiteNumber(answer.failedBatchCancelCount) ?? 0 }
    },
    async submitVideoAnalysisJobs(submission: object) {
      // Also when it fails: the cloud may know the videos no more.
      arrived.clear()
      return withJobs(await post(JOBS_PATH, submission, '提交视频分析任务失败'))
    },
    listVideoAnalysisJobs: async (filter: UnknownRecord) =>
      withJobs(await get(JOBS_PATH + jobsQuery(filter), '读取视频分析任务失败')),
    getVideoAnalysisJob: async (jobId: unknown) => readJob(await get(jobPath(jobId), '读取视频分析详情失败')),
    cancelVideoAnalysisJob: async (jobId: unknown) => post(`${jobPath(jobId)}/cancel`, {}, '取消视频分析任务失败'),
  }
}
