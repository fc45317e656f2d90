export interface PickedVideoFile {
  filePath: string
  fileName: string
  /** In bytes. */
  size: number
  mimeType: string
}

/** A video as it was sent, and where the cloud keeps it. */
export interface VideoUploadReceipt extends PickedVideoFile {
  uploadId: string
  objectKey: string
  /** Of path and size, not of the content. */
  fileHash: string
}

export interface VideoAnalysisArchive {
  archiveId: string
  name: string
  taskCount: number
  completedCount: number
  runningCount: number
  createdAt: string
  updatedAt: string
  /** Belongs to the cloud: nothing is submitted into it, organised from it or deleted. */
  isSystem: boolean
}

export type VideoAnalysisStatus =
  'uploading' | 'queued' | 'submitting' | 'running' | 'succeeded' | 'failed' | 'canceled'

export interface VideoAnalysisJob {
  jobId: string
  originalName: string
  /** A later cloud may know more states. */
  status: VideoAnalysisStatus | (string & {})
  error?: string
  resultText?: string
  createdAt: string
  updatedAt: string
}

export interface VideoAnalysisSubmission {
  archiveId: string
  prompt: string
  videoModelId: string
  generateOptions: string[]
  files: VideoUploadReceipt[]
}

export interface VideoAnalysisJobFilter {
  archiveId?: string
  projectId?: string
  status?: string
  cursor?: string
  /** 1 to 500. */
  limit?: number
}
