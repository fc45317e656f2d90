// From a submission that the cloud has accepted to its image.
import { contentTypeOf, readLimitedBody } from '@main/support/download'
import { delay } from '@shared/async/waits'
import { sanitizeLog } from '@shared/logging/redact'
import { asList, asRecord, errorCode, finiteNumber, isOneOf, isRecord, type UnknownRecord } from '@shared/values'
import { discardBody, readJson } from '../../answers'
import type { CloudFetch } from '../../fetch'
import type { CloudTasks } from '../../tasks/service'
import { backOffMs, type DesktopTaskSnapshot, isTaskStatus } from '../../tasks/status'
import { taskPath } from '../../tasks/status-reads'
import { firstText, recoverableDesktopImageOutputs, singleImage } from '../answer'
import { type ImageFailureFields, refusedImageRequest, TansyImageRequestError } from '../errors'
import {
  CLOUD_IMAGE_SOURCE,
  type CloudImageRequestBody,
  type CloudImageResult,
  IMAGE_GATEWAY_PATH,
  RECOVERABLE_DESKTOP_IMAGE_DELIVERY,
} from '../types'

const RECOVERABLE_IMAGE_TASK_POLL_INTERVAL_MS = 5000
const FINAL_DOWNLOAD_STATUSES = [400, 401, 403, 404]
const MAX_RESULT_BYTES = 200 * 1024 * 1024

/** Requests whose callers fetch several outputs one by one. */
const METADATA_DELIVERY_KINDS = ['canvas_image', 'character', 'scene-single', 'scene_nine_grid', 'prop']

interface Dependencies {
  cloudFetch: CloudFetch
  tasks: Pick<CloudTasks, 'desktopTaskObserver'>
}

export type ImageTaskResults = ReturnType<typeof createImageTaskResults>

/** The id of the task that an answer says is under way; else the empty text. */
function acceptedTaskId(answer: unknown): string {
  const root = asRecord(answer)
  const task = asRecord(root.task)
  const isAsync = root.async === true || task.async === true
  const isUnderWay = isAsync || isTaskStatus(firstText(root.status, task.status), 'running')
  return isUnderWay ? firstText(root.taskId, root.id, task.taskId, task.id) : ''
}

export function isRecoverableDesktopImageSubmission(status: number, answer: unknown): boolean {
  return status === 202 || (status >= 200 && status < 300 && acceptedTaskId(answer) !== '')
}

export function recoverableTaskFailure(
  task: UnknownRecord,
  fallback: string,
): ImageFailureFields & { message: string } {
  const error = asRecord(task.error)
  const status = finiteNumber(error.httpStatus ?? error.status ?? task.httpStatus ?? task.statusCode) ?? 0
  return {
    message: sanitizeLog(firstText(error.message, task.errorMessage, fallback)),
    code: firstText(error.code, task.errorCode, task.code) || undefined,
    status: Number.isInteger(status) && status >= 400 && status <= 599 ? status : undefined,
    retryable: [error.retryable, task.retryable].find((flag) => typeof flag === 'boolean'),
    isUntaken: error.isUntaken === true,
  }
}

function failedTaskError(task: DesktopTaskSnapshot): TansyImageRequestError {
  const ending = firstText(task.status).toLowerCase() === 'failed' ? '失败' : '已取消'
  const { message, ...fields } = recoverableTaskFailure(task, `云端图片任务${ending}`)
  return new TansyImageRequestError(message, fields)
}

export function createImageTaskResults({ cloudFetch, tasks }: Dependencies) {
  /** The task as it stands, once it has ended. Nothing while it runs, after a wait for news of it. */
  async function lookAtTask(id: string, signal: AbortSignal, requireFullResult: boolean) {
    const key = { id, kind: 'image' } as const
    const observer = await tasks.desktopTaskObserver()
    const snapshot = await observer.read(key, signal)
    if (isTaskStatus(snapshot.status, 'failed')) return snapshot
    if (!isTaskStatus(snapshot.status, 'finished')) return observer.wait(key, snapshot, signal)
    if (!requireFullResult && isRecord(snapshot.result)) return snapshot
    const response = await cloudFetch(taskPath(key), { signal })
    if (!response.ok) {
      await discardBody(response)
      throw new Error(`Task unavailable: ${response.status}`)
    }
    const { task } = asRecord(await readJson(response))
    return isRecord(task) ? task : snapshot
  }

  /** A task has been paid for, so no failed read gives it up: only its own failure, the login's or the signal. */
  async function waitForRecoverableDesktopImageTask(taskId: string, signal: AbortSignal, requireFullResult = false) {
    while (true) {
      signal.throwIfAborted()
      const task = await lookAtTask(taskId, signal, requireFullResult).catch((error: unknown) => {
        if (errorCode(error) === 'AUTH_SESSION_EXPIRED') throw error
        return delay(RECOVERABLE_IMAGE_TASK_POLL_INTERVAL_MS, signal)
      })
      if (!task) continue
      if (isTaskStatus(task.status, 'failed')) throw failedTaskError(task)
      return task
    }
  }

  async function downloadRecoverableDesktopImageTaskBytes(taskId: string, signal?: AbortSignal) {
    const path = `${IMAGE_GATEWAY_PATH}/tasks/${encodeURIComponent(taskId)}/result`
    const response = await cloudFetch(path, { headers: { Accept: 'image/*' }, signal })
    if (!response.ok) throw await refusedImageRequest('领取云端成功图片失败', response)
    const mimeType = contentTypeOf(response) || 'image/png'
    if (!mimeType.startsWith('image/')) {
      await discardBody(response)
      throw new Error(`领取云端成功图片返回了非图片内容：${mimeType}`)
    }
    const bytes = await readLimitedBody(response, { maxBytes: MAX_RESULT_BYTES })
    if (!bytes.length) throw new Error('领取云端成功图片时收到空文件')
    return { bytes, mimeType }
  }

  async function downloadPersistently(taskId: string, signal: AbortSignal) {
    for (let failures = 1; ; failures++) {
      try {
        return await downloadRecoverableDesktopImageTaskBytes(taskId, signal)
      } catch (error) {
        const isFinal = isOneOf(asRecord(error).status, FINAL_DOWNLOAD_STATUSES)
        if (isFinal || errorCode(error) === 'AUTH_SESSION_EXPIRED') throw error
        await delay(backOffMs(failures), signal)
      }
    }
  }

  async function collect(taskId: string, requestKind: unknown, signal: AbortSignal): Promise<CloudImageResult> {
    const deliversMetadata = isOneOf(requestKind, METADATA_DELIVERY_KINDS)
    const result = asRecord((await waitForRecoverableDesktopImageTask(taskId, signal, deliversMetadata)).result)
    const delivery = { cloudTaskId: taskId, deliveryMode: RECOVERABLE_DESKTOP_IMAGE_DELIVERY }
    const facts = {
      revisedPrompt: firstText(result.revisedPrompt) || undefined,
      providerTrace: { ...asRecord(result.providerTrace), ...delivery },
      source: CLOUD_IMAGE_SOURCE,
    } as const
    if (deliversMetadata && asList(result.outputs).length > 1) {
      const cloudImageOutputs = recoverableDesktopImageOutputs(result)
      return { success: true, cloudImageOutputs, mimeType: cloudImageOutputs[0]!.mimeType, ...facts }
    }
    const { bytes, mimeType } = await downloadPersistently(taskId, signal)
    return { ...singleImage(bytes.toString('base64'), mimeType), ...facts }
  }

  /** `signal` bounds the whole wait. */
  async function resolveRecoverableDesktopImageResponse(
    answer: unknown,
    { requestKind, onAccepted }: CloudImageRequestBody,
    signal: AbortSignal,
  ): Promise<CloudImageResult> {
    const taskId = acceptedTaskId(answer)
    if (!taskId) throw new Error('云端已接受图片任务，但没有返回可恢复的任务 ID')
    onAccepted?.(taskId)
    return collect(taskId, requestKind, signal)
  }

  return {
    waitForRecoverableDesktopImageTask,
    downloadRecoverableDesktopImageTaskBytes,
    resolveRecoverableDesktopImageResponse,
  }
}
