import { sha256Of } from '@main/support/file-digests'
import { isVideoLineId, WORKFLOW_LINE } from '@shared/canvas/video/lines'
import { asText, trimmedText, type UnknownRecord } from '@shared/values'

const SUBMIT_ID = /^vq-([a-z][a-z\d-]{0,63})-seedance:(.+)$/s
const MANAGED_AUTODL_COMFYUI_TASK_PREFIX = 'vq-autodl-comfyui:'
const MANAGED_SEEDANCE_LEGACY_TASK_PREFIX = 'vq-seedance:'
/** The forms that older canvases have stored. */
const OLDER_PREFIXES = [
  { prefix: MANAGED_AUTODL_COMFYUI_TASK_PREFIX, line: WORKFLOW_LINE },
  { prefix: MANAGED_SEEDANCE_LEGACY_TASK_PREFIX, line: 'tarnel' },
]

export interface VideoTaskIdentity {
  line: string
  taskId: string
}

/** The task behind the canvas's name for it; nothing when the name stands for no managed video. */
export function managedSeedanceTaskIdentity(value: unknown): VideoTaskIdentity | undefined {
  const submitId = trimmedText(value)
  const [, line = '', taskId = ''] = SUBMIT_ID.exec(submitId) ?? []
  if (isVideoLineId(line)) return { line, taskId }
  const older = OLDER_PREFIXES.find(({ prefix }) => submitId.startsWith(prefix) && submitId.length > prefix.length)
  return older && { line: older.line, taskId: submitId.slice(older.prefix.length) }
}

export const prefixedManagedSeedanceTaskId = (taskId: string, line: string): string => `vq-${line}-seedance:${taskId}`

/** By which the canvas and the cloud's support speak of the same task. */
export function managedSeedanceCloudMetadata({ id, createdAt, completedAt }: UnknownRecord, recordTaskId: string) {
  return {
    cloudTaskId: trimmedText(id) || recordTaskId,
    cloudCreatedAt: asText(createdAt).slice(0, 40),
    cloudCompletedAt: asText(completedAt).slice(0, 40),
  }
}

export const CLIENT_REQUEST_PREFIXES = ['canvas-seedance', 'canvas-doubao-pool', 'canvas-autodl'] as const
type ClientRequestPrefix = (typeof CLIENT_REQUEST_PREFIXES)[number]

export function clientRequestPrefixOf(line: string): ClientRequestPrefix {
  if (line === WORKFLOW_LINE) return 'canvas-autodl'
  return line === 'doubao-pool' ? 'canvas-doubao-pool' : 'canvas-seedance'
}

/** The name under which the cloud records the task of a canvas request, so that it can be found by the request. */
export function videoClientRequestId(prefix: ClientRequestPrefix, projectId: string, requestId: string): string {
  return `${prefix}-${sha256Of(`${projectId}\0${requestId}`)}`
}

/** For maps. */
export const videoTaskKey = ({ line, taskId }: VideoTaskIdentity): string => `${line}\0${taskId}`
