import type { VideoAnalysisStatus } from '@shared/video-analysis/types'

export interface VideoArchive {
  archiveId: string
  accountId: string
  name: string
  createdAt: string
  updatedAt: string
}

export interface VideoJob {
  jobId: string
  accountId: string
  archiveId: string
  projectId: string
  originalName: string
  prompt: string
  /** The name of its file, which goes when the job ends. */
  uploadId: string
  status: VideoAnalysisStatus
  error?: string
  resultText?: string
  createdAt: string
  updatedAt: string
}

/** Both newest first. */
export interface VideoRecords {
  archives: VideoArchive[]
  jobs: VideoJob[]
}

export const isUnfinished = ({ status }: VideoJob) => !['succeeded', 'failed', 'canceled'].includes(status)
