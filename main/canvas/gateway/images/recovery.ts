import { discardBody, readJson } from '@main/cloud/answers'
import { recoverableDesktopImageOutputs } from '@main/cloud/images/answer'
import { recoverableTaskFailure } from '@main/cloud/images/recoverable/results'
import { CLOUD_IMAGE_SOURCE, RECOVERABLE_DESKTOP_IMAGE_DELIVERY } from '@main/cloud/images/types'
import { isTaskStatus } from '@main/cloud/tasks/status'
import { taskPath } from '@main/cloud/tasks/status-reads'
import { getErrorMessage } from '@shared/logging/error-message'
import { isProjectId } from '@shared/projects/id'
import { asRecord, asText, isRecord, trimmedText, type UnknownRecord } from '@shared/values'
import { answerUnlessBegun, writeJson } from '../answers'
import type { GatewayExchange } from '../exchange'
import { rememberManagedCloudImageDelivery } from './delivery'
import { CLIENT_TASK_ID, IMAGE_TARGET_TYPE, imageTargetId } from './target'

const IMAGE_TASK_TYPE = 'desktop_tansy_image'
const UNAVAILABLE = 'CANVAS_MANAGED_IMAGE_RECOVERY_UNAVAILABLE'
const SCOPE_MISMATCH = 'CANVAS_MANAGED_IMAGE_RECOVERY_SCOPE_MISMATCH'

/** These make four images, of which the cloud sometimes keeps one. */
function lacksImages({ requestFormat, imageModel, model }: UnknownRecord, outputCount: number): boolean {
  const madeBy = trimmedText(imageModel) || trimmedText(model)
  return outputCount === 1 && requestFormat === 'miaowu-async' && madeBy.toLowerCase() === 'midjourney'
}

/** The finished task as the answer that its request would have got. */
async function readResult({ gateway, projectId }: GatewayExchange, taskId: string, result: unknown) {
  if (!isRecord(result)) throw new Error('CANVAS_MANAGED_IMAGE_RECOVERY_RESULT_INVALID')
  const providerTrace = asRecord(result.providerTrace)
  let outputs = recoverableDesktopImageOutputs(Array.isArray(result.outputs) ? result : { outputs: [result] })
  if (lacksImages(providerTrace, outputs.length)) {
    const repaired = await gateway.options.cloudImages.repairRecoverableDesktopImageTask(taskId, projectId)
    outputs = repaired.outputs
  }
  return {
    success: true,
    cloudImageOutputs: outputs,
    mimeType: outputs[0]?.mimeType,
    ...(typeof result.revisedPrompt === 'string' && { revisedPrompt: result.revisedPrompt }),
    providerTrace: { ...providerTrace, cloudTaskId: taskId, deliveryMode: RECOVERABLE_DESKTOP_IMAGE_DELIVERY },
    source: CLOUD_IMAGE_SOURCE,
  }
}

async function recover(exchange: GatewayExchange, clientTaskId: string, libraryProjectId: string): Promise<void> {
  const { gateway, projectId, response, hungUp } = exchange
  const { cloudFetch, cloudImages, getProjectId } = gateway.options
  const refuse = (status: number, error: string, more = {}) =>
    writeJson(response, status, { success: false, error, ...more })
  const targetId = imageTargetId(clientTaskId)
  const isOwn = (task: UnknownRecord) => task.targetType === IMAGE_TARGET_TYPE && task.targetId === targetId
  const isProjectOpen = () => getProjectId().trim() === projectId

  const matches = (await cloudImages.listRecoverableDesktopImageTasks(projectId)).filter(isOwn)
  const [match] = matches
  if (!match) return refuse(404, 'CANVAS_MANAGED_IMAGE_RECOVERY_NOT_FOUND')
  if (matches.length > 1) return refuse(409, 'CANVAS_MANAGED_IMAGE_RECOVERY_AMBIGUOUS')

  const taskId = asText(match.id)
  const answer = await cloudFetch(taskPath({ id: taskId, kind: 'image' }), { signal: hungUp })
  if (!answer.ok) {
    await discardBody(answer)
    return refuse(answer.status, UNAVAILABLE, { retryable: answer.status >= 500 })
  }
  const task = asRecord(asRecord(await readJson(answer)).task)
  const isSameTask = task.id === taskId && task.type === IMAGE_TASK_TYPE && task.projectId === projectId
  if (!isSameTask || !isOwn(task) || !isProjectOpen()) return refuse(403, SCOPE_MISMATCH)
  if (isTaskStatus(task.status, 'failed')) {
    const { message } = recoverableTaskFailure(task, '云端图片任务没有完成。')
    return refuse(409, 'CANVAS_MANAGED_IMAGE_TASK_FAILED', { message, retryable: false })
  }
  if (!isTaskStatus(task.status, 'finished')) {
    return refuse(409, 'CANVAS_MANAGED_IMAGE_RECOVERY_PENDING', { retryable: true })
  }

  const payload = await readResult(exchange, taskId, task.result)
  if (!isProjectOpen()) throw new Error(SCOPE_MISMATCH)
  const identity = { cloudTaskId: taskId, projectId, libraryProjectId, targetId }
  writeJson(response, 200, rememberManagedCloudImageDelivery(gateway, payload, identity))
}

/** Finds images again whose answer never arrived. */
export async function handleManagedImageRecovery(exchange: GatewayExchange): Promise<void> {
  const { gateway, projectId, url, response } = exchange
  const clientTaskId = url.searchParams.get('clientTaskId') ?? ''
  const libraryProjectId = url.searchParams.get('projectId') ?? ''
  if (!projectId || !CLIENT_TASK_ID.test(clientTaskId) || !isProjectId(libraryProjectId)) {
    const error = 'CANVAS_MANAGED_IMAGE_RECOVERY_IDENTITY_INVALID'
    return writeJson(response, 400, { success: false, error })
  }
  try {
    await recover(exchange, clientTaskId, libraryProjectId)
  } catch (error) {
    gateway.options.onDiagnostic(`managed image recovery: ${getErrorMessage(error)}`)
    answerUnlessBegun(response, 503, { success: false, error: UNAVAILABLE, retryable: true })
  }
}
