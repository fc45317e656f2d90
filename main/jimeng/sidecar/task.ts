import type { JimengImageRequest, JimengTaskType, JimengVideoRequest } from '@shared/jimeng/tasks'

/** A task as the sidecar has it. Its runner and the requests of the host share it. */
export interface JimengSidecarTask {
  readonly submitId: string
  readonly type: JimengTaskType
  readonly model: string
  readonly prompt: string
  readonly sessionId: string
  readonly outputDir: string
  /** In epoch milliseconds. */
  readonly deadlineAtMs?: number
  cancelRequested: boolean
  /** Its runner is done. The task is remembered for a while. */
  hasEnded: boolean
  upstreamHistoryId?: string
  /** Set once: a record is cancelled at the service at most once. */
  upstreamCancelPromise?: Promise<void>
  /** Aborting it ends the reception of a video. */
  downloadController?: AbortController
}

type OptionsOf<Request> = Omit<Request, 'model' | 'prompt' | 'idempotencyKey' | 'outputDir'>
export type ImageOptions = OptionsOf<JimengImageRequest>
export type VideoOptions = OptionsOf<JimengVideoRequest>

/** What a generation tells and asks while it runs. */
export interface GenerationCallbacks {
  deadlineAtMs?: number
  shouldCancel?(): boolean
  onHistoryId?(historyId: string): void
  onStatus?(status: number, count: number): void
}
