import { isTaskStatus } from '@main/cloud/tasks/status'
import { LEGACY_WORKFLOW_LINE, WORKFLOW_LINE } from '@shared/canvas/video/lines'
import { asRecord, trimmedList, trimmedText, type UnknownRecord } from '@shared/values'

/** Where the cloud keeps the tasks of a line. */
export const videoTasksPath = (line: string): string =>
  `/api/desktop/${line === WORKFLOW_LINE ? LEGACY_WORKFLOW_LINE : 'seedance'}/tasks`

export const videoTaskPath = (line: string, taskId: string): string =>
  `${videoTasksPath(line)}/${encodeURIComponent(taskId)}`

export const videoTaskStatusOf = ({ status }: UnknownRecord): string => trimmedText(status).toLowerCase()

/** The addresses of a finished task's videos. They are signed and expire, so the canvas never sees them. */
export function finishedVideoUrls(task: UnknownRecord): string[] {
  if (!isTaskStatus(videoTaskStatusOf(task), 'finished')) return []
  const { signedVideoUrls, outputVideoUrls } = task
  const { signedVideoUrl, downloadUrl, outputVideoUrl, video_url, videoUrl, resultUrl } = task
  const single = trimmedList([signedVideoUrl, downloadUrl, outputVideoUrl, video_url, videoUrl, resultUrl])
  return [trimmedList(signedVideoUrls), trimmedList(outputVideoUrls)].find(({ length }) => length) ?? single.slice(0, 1)
}

/** A failed answer of the cloud as an error, with the code and status that it tells. */
export function cloudFailure({ status }: Response, body: UnknownRecord, fallback: string): Error {
  const { message, error, code, errorCode, requestId, retryable, authReason } = body
  const [text = fallback] = trimmedList([message, asRecord(error).message, error])
  const fields = { code, errorCode, requestId, retryable, authReason, ...asRecord(error) }
  return Object.assign(new Error(text), fields, { message: text, status })
}
