// What the host and the sidecar say to each other.
import type { JimengLocalModel } from '@shared/jimeng/models'
import type { JimengImageRequest, JimengTaskOutput, JimengTaskStatus, JimengVideoRequest } from '@shared/jimeng/tasks'

interface VideoDeadline {
  /** ISO 8601. Past it the sidecar stops waiting for the video. */
  deadlineAt: string
}

interface TaskIds {
  submitId: string
  sessionId: string
}

export type SubmitImageRequest = { type: 'submit-image' } & TaskIds & JimengImageRequest
export type SubmitVideoRequest = { type: 'submit-video' } & TaskIds & JimengVideoRequest & VideoDeadline
export type ResumeVideoRequest = { type: 'resume-video'; upstreamHistoryId: string; outputDir: string } & TaskIds &
  VideoDeadline

export type TaskRequest = SubmitImageRequest | SubmitVideoRequest | ResumeVideoRequest

/** These are answered. */
export type SidecarRequest =
  { type: 'validate-session'; sessionId: string } | { type: 'list-models'; sessionId: string } | TaskRequest

export type SidecarOrder = { type: 'cancel-task'; submitId: string } | { type: 'shutdown' }

export type ToSidecar = (SidecarRequest | SidecarOrder) & { requestId: string }

export interface SessionCheck {
  valid: boolean
  credits?: number
  retryable?: boolean
  errorCode?: string
  error?: string
}

/** The sidecar has taken the task. The work goes on, and events tell of it. */
export interface TaskTaken {
  status?: JimengTaskStatus
  upstreamHistoryId?: string
}

export type AnswerOf<Request extends SidecarRequest> = Request extends { type: 'validate-session' }
  ? SessionCheck
  : Request extends { type: 'list-models' }
    ? { models?: JimengLocalModel[] }
    : TaskTaken

export interface JimengTaskEvent {
  type: 'task-event'
  submitId: string
  status: JimengTaskStatus
  upstreamHistoryId?: string
  outputs?: JimengTaskOutput[]
  error?: string
  /** The video is not made: the service has confirmed that, or was never asked for it. */
  isRecalled?: boolean
  /** The paid video cannot be had now. The sidecar has let go of it, and it can be asked for again. */
  isOutOfReach?: boolean
}

export type SidecarReply = { type?: undefined; requestId: string } & (
  | ({ success: true } & (SessionCheck | { models?: JimengLocalModel[] } | TaskTaken))
  | { success: false; error?: string }
)

export type FromSidecar = JimengTaskEvent | SidecarReply
