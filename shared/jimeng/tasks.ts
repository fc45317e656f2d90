import type { CanvasCharacterVoiceBinding } from '@shared/canvas/media-references'

export const ACTIVE_TASK_STATUSES = ['queued', 'submitting', 'generating', 'downloading'] as const
const FINISHED_TASK_STATUSES = ['succeeded', 'failed', 'cancelled'] as const
const TASK_STATUSES = [...ACTIVE_TASK_STATUSES, ...FINISHED_TASK_STATUSES] as const

export type JimengTaskStatus = (typeof TASK_STATUSES)[number]

export const isFinishedStatus = (status: JimengTaskStatus) => FINISHED_TASK_STATUSES.some((entry) => entry === status)

/** From a video's submission until its file is stored. */
export const JIMENG_VIDEO_MAX_WAIT_MS = 12 * 60 * 60 * 1000

export type JimengTaskType = 'image' | 'video'

export interface JimengTaskOutput {
  url?: string
  /** Missing when the file could not be fetched. */
  localPath?: string
  mimeType?: string
}

/** What both kinds of task ask of the service. Media are absolute paths, https addresses or http ones on loopback. */
interface CommonRequest {
  /** Such as "jimeng-local/image-4.7". */
  model: string
  prompt: string
  ratio?: string
  resolution?: string
  /** With it the canvas backend serves its media. */
  localMediaAccessToken?: string
  /** Submissions with the same key are one task. */
  idempotencyKey?: string
  outputDir: string
}

export interface JimengImageRequest extends CommonRequest {
  negativePrompt?: string
  referenceImagePath?: string
  /** Wins over the single one. */
  referenceImagePaths?: string[]
}

export interface JimengVideoRequest extends CommonRequest {
  /** In seconds. */
  duration?: number
  firstFramePath?: string
  lastFramePath?: string
  images?: string[]
  videos?: string[]
  audios?: string[]
  characterVoiceBindings?: CanvasCharacterVoiceBinding[]
}

/** Whom a task belongs to, for lists and for the addresses of its results. */
export interface JimengTaskOwner {
  canvasOutputRoot?: string
  projectId?: string
  chapterId?: string
  nodeId?: string
  targetClipId?: string
}

export interface JimengLocalTaskParams extends JimengImageRequest, JimengVideoRequest, JimengTaskOwner {
  /** Holds files for this task alone, and goes with its end. */
  materialsDir?: string
}

/** The host's own object: whoever holds it sees the task go on. */
export interface JimengLocalTask {
  readonly submitId: string
  readonly type: JimengTaskType
  readonly params: JimengLocalTaskParams
  /** The service's record of the generation. With it a video can be fetched after any interruption. */
  upstreamHistoryId?: string
  status: JimengTaskStatus
  outputs?: JimengTaskOutput[]
  error?: string
  /** The author has called it back after it had left, and whether the service has confirmed that. Of this run only. */
  recall?: { at: number; isConfirmed: boolean }
  readonly createdAt: string
}
