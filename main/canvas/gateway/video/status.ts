import { readJson } from '@main/cloud/answers'
import { isTaskStatus } from '@main/cloud/tasks/status'
import { canvasAuthErrorFields } from '@shared/canvas/errors/connection'
import { CLOUD_IDENTIFIER, normalizeCanvasNodeError } from '@shared/canvas/errors/node-error'
import { managedSeedanceLineName, WORKFLOW_LINE } from '@shared/canvas/video/lines'
import { getErrorMessage } from '@shared/logging/error-message'
import { asList, asRecord, isRecord, trimmedList, trimmedText, type UnknownRecord } from '@shared/values'
import { answerFailure, writeJson } from '../answers'
import { type GatewayContext, type GatewayExchange, PASS } from '../exchange'
import { cloudFailure, finishedVideoUrls, videoTaskPath, videoTaskStatusOf } from './cloud-task'
import { failureReasons } from './failure-reasons'
import { managedSeedancePlaybackPath } from './output-paths'
import { persistManagedSeedanceOutputInBackground } from './outputs'
import {
  managedSeedanceCloudMetadata,
  managedSeedanceTaskIdentity,
  prefixedManagedSeedanceTaskId,
  type VideoTaskIdentity,
} from './task-identity'
import type { VideoOutputPlace } from './types'

const MAX_WARMED_TASKS = 64
const WARM_TIMEOUT_MS = 20_000
const MAX_WARM_REQUEST_BYTES = 32 * 1024

/** Says nothing that the author does not see anyway. */
const GENERIC_FAILURE = /^(?:任务失败|生成失败|task failed|generation failed)[。.!]?$/i

function describeOutput(
  gateway: GatewayContext,
  { line, taskId }: VideoTaskIdentity,
  place: VideoOutputPlace,
  outputIndex: number,
  sourceUrl: string,
) {
  const output = { line, taskId, outputIndex }
  const { status, result, localPath } = persistManagedSeedanceOutputInBackground(gateway, output, sourceUrl, { place })
  const url = managedSeedancePlaybackPath(output)
  return {
    ...{ url, videoUrl: url, sourceUrl: url, localPath },
    ...(result && { byteLength: result.byteLength }),
    mimeType: 'video/mp4',
    localPersistenceStatus: status,
  }
}

/** Of a workflow the cloud tells no more than a sentence. */
function describeWorkflowFailure({ errorMessage }: UnknownRecord) {
  const text = trimmedText(errorMessage) || 'AutoDL ComfyUI 任务失败'
  return { ...failureReasons(text), code: 'CANVAS_AUTODL_COMFYUI_FAILED', retryable: false }
}

function describeFailure(task: UnknownRecord) {
  const error = asRecord(task.error)
  const { errorMessage, fail_reason, failReason, failureReason, message, errorCode, errorDetail } = task
  const told = [error.message, errorMessage, fail_reason, failReason, failureReason, message, task.error]
  const reasons = trimmedList(told)
  const unexplained = /^cancell?ed$/.test(videoTaskStatusOf(task)) ? '任务已取消' : '任务失败'
  const reason = reasons.find((text) => !GENERIC_FAILURE.test(text)) ?? reasons[0] ?? unexplained
  const failure = normalizeCanvasNodeError(
    {
      ...error,
      code: error.code ?? errorCode,
      message: reason,
      httpStatus: error.httpStatus ?? task.httpStatus,
      cause: errorDetail,
    },
    { fallbackCode: 'CANVAS_MANAGED_SEEDANCE_FAILED', fallbackMessage: '任务失败。' },
  )
  return {
    ...failureReasons(failure.message),
    code: failure.code,
    errorCode: failure.code,
    httpStatus: failure.status,
    retryable: failure.retryable,
    errorDetail: failure.errorDetail,
  }
}

function describeTask(
  gateway: GatewayContext,
  asked: VideoTaskIdentity,
  task: UnknownRecord,
  folder: VideoOutputPlace,
) {
  const cloudStatus = videoTaskStatusOf(task)
  const urls = finishedVideoUrls(task)
  const answer = (state: 'success' | 'failed' | 'pending', fields: object) => ({
    success: true,
    submitId: prefixedManagedSeedanceTaskId(asked.taskId, asked.line),
    ...managedSeedanceCloudMetadata(task, asked.taskId),
    ...{ status: state, gen_status: state, genStatus: state, outputs: [] },
    ...fields,
  })
  if (urls.length) {
    const outputs = urls.map((url, index) => describeOutput(gateway, asked, folder, index, url))
    return answer('success', { outputs })
  }
  if (isTaskStatus(cloudStatus, 'failed')) {
    return answer('failed', asked.line === WORKFLOW_LINE ? describeWorkflowFailure(task) : describeFailure(task))
  }
  const queueStatus = cloudStatus || 'processing'
  const place = { queue_idx: 0, queueIndex: 0, queue_length: 1, queueLength: 1 }
  // Why it takes longer.
  const message = trimmedText(task.errorMessage) || undefined
  return answer('pending', { queue_status: queueStatus, queueStatus, ...place, message })
}

async function queryVideo({ gateway, response }: GatewayExchange, asked: VideoTaskIdentity): Promise<void> {
  const { cloudFetch, cloudTasks, getGenerationTaskContext } = gateway.options
  const place = getGenerationTaskContext()
  // The task events do not tell of workflows.
  const read = asked.line === WORKFLOW_LINE ? cloudFetch : cloudTasks.duskmereTaskStatusFetch
  const answer = await read(videoTaskPath(asked.line, asked.taskId))
  const body = asRecord(await readJson(answer))
  if (answer.status === 401) {
    const code = 'CANVAS_LOGIN_REQUIRED'
    return writeJson(response, 401, { success: false, error: code, code, ...canvasAuthErrorFields(body) })
  }
  if (!answer.ok || body.success === false || !isRecord(body.task)) {
    if (asked.line === WORKFLOW_LINE) {
      const [message = 'AutoDL ComfyUI 任务查询失败'] = trimmedList([body.message, body.error])
      const status = answer.ok ? 502 : answer.status
      return writeJson(response, status, { success: false, error: 'CANVAS_AUTODL_COMFYUI_QUERY_FAILED', message })
    }
    throw cloudFailure(answer, body, `${managedSeedanceLineName(asked.line)} Seedance 任务查询失败`)
  }
  writeJson(response, 200, describeTask(gateway, asked, body.task, place))
}

/** The state of a submitted task. */
export async function answerVideoStatus(exchange: GatewayExchange): Promise<unknown> {
  const asked = managedSeedanceTaskIdentity(exchange.url.searchParams.get('submitId'))
  if (!asked) return PASS
  try {
    await queryVideo(exchange, asked)
  } catch (error) {
    answerFailure(exchange, 'managed seedance query', error, {
      fallbackCode: 'CANVAS_MANAGED_SEEDANCE_QUERY_FAILED',
      fallbackMessage: `${managedSeedanceLineName(asked.line)} Seedance 任务查询失败。`,
    })
  }
}

function readWarmedTasks(submitIds: unknown): string[] {
  const identities = asList(submitIds).map(managedSeedanceTaskIdentity)
  const isValid = identities.every((identity) => identity && CLOUD_IDENTIFIER.test(identity.taskId))
  if (!identities.length || identities.length > MAX_WARMED_TASKS || !isValid) throw new Error('submitIds')
  return [
    ...new Set(identities.flatMap((identity) => (identity && identity.line !== WORKFLOW_LINE ? identity.taskId : []))),
  ]
}

/** Reads the state of many tasks at once, so that asking for each costs no request of its own. */
export async function warmStatus({ gateway, body, response }: GatewayExchange): Promise<void> {
  try {
    const { submitIds } = asRecord(await body.json(MAX_WARM_REQUEST_BYTES))
    const taskIds = readWarmedTasks(submitIds)
    const signal = AbortSignal.timeout(WARM_TIMEOUT_MS)
    if (taskIds.length) await gateway.options.cloudTasks.warmDesktopVideoTaskSnapshots(taskIds, signal)
    writeJson(response, 200, { ok: true })
  } catch (error) {
    gateway.options.onDiagnostic(`video status warm: ${getErrorMessage(error)}`)
    writeJson(response, 503, { error: '任务批量核对暂不可用，原任务仍保留' })
  }
}
