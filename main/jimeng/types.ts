import type { JimengLocalModel } from '@shared/jimeng/models'
import type { JimengCredentialStatus, JimengLocalStatus } from '@shared/jimeng/status'
import type { JimengLocalTask, JimengLocalTaskParams } from '@shared/jimeng/tasks'
import type { JimengTaskEvent } from './protocol'

interface TaskQuery {
  /** 100 when missing, 500 at most. */
  limit?: unknown
  activeOnly?: boolean
  projectId?: string
  chapterId?: string
  targetClipId?: string
}

export type TaskEventHandler = (event: Omit<JimengTaskEvent, 'type' | 'upstreamHistoryId'>) => void

/** Everything that runs on the author's own Jimeng account. The host has one. */
export interface JimengLocalSidecarManager {
  getStatus(): Promise<JimengLocalStatus>
  isRunning(): boolean
  start(): Promise<void>
  stop(): Promise<void>
  /** Ends the sidecar at once and leaves the tasks to the next start. */
  stopSync(): void
  /** Fails, with the reason for the author, while something is under way that no later start could fetch. */
  refuseClosing(): Promise<void>
  /** One handler; it replaces the earlier one. */
  setTaskEventHandler(handler: TaskEventHandler | undefined): void
  /** Rejects when the session is not valid. */
  validateSession(sessionId: string): Promise<void>
  /** Takes a trimmed SessionID. A failed check does not reject. */
  saveAndValidate(sessionId: string): Promise<JimengCredentialStatus>
  validate(): Promise<JimengCredentialStatus>
  clear(): Promise<JimengCredentialStatus>
  listModels(): Promise<JimengLocalModel[]>
  submitImage(params: JimengLocalTaskParams): JimengLocalTask
  submitVideo(params: JimengLocalTaskParams): JimengLocalTask
  queryTask(submitId: string): JimengLocalTask | null
  /** By the idempotency key. */
  queryTaskByRequestId(requestId: string): JimengLocalTask | null
  listTasks(query?: TaskQuery): JimengLocalTask[]
  /** False for an unknown or finished task. */
  cancelTask(submitId: string): boolean
  /** Fails while one of the project's tasks runs. */
  forgetProjectTasks(projectId: string): void
  resumePersistedTasks(): Promise<void>
}
