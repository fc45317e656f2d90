import { managedSeedanceLineName } from '@shared/canvas/video/lines'
import { isJimengLocalModelId } from '@shared/cloud/supported-lines'
import { asRecord, errorMessage, trimmedText } from '@shared/values'
import { answerFailure, writeJson } from '../answers'
import { type GatewayExchange, PASS } from '../exchange'
import { withDetails } from '../failure-details'
import { findEnabledModel } from '../model-catalog/enabled'
import { managedSeedanceFailureMessage } from './failure-message'
import { parseCloudManagedVideoRequest } from './request'
import { submitManagedSeedance } from './submit'

/** Orders videos. What is no managed model goes on to the local Jimeng service. */
export async function submitVideo(exchange: GatewayExchange): Promise<unknown> {
  const { gateway, url, body, response } = exchange
  const refuse = (error: string, code: string) => writeJson(response, 403, { success: false, error, code })
  let line = 'tarnel'
  let isCloudRequest = false
  try {
    const request = asRecord(await body.json())
    const value = trimmedText(request.model) || trimmedText(request.modelVersion)
    if (isJimengLocalModelId(value)) return PASS
    isCloudRequest = true
    const model = findEnabledModel(await gateway.options.getManagedModelCatalog(), 'video', value)
    if (!model) return refuse('所选视频模型已关闭或不在云端画布目录中。', 'MANAGED_MODEL_UNAVAILABLE')
    line = model.managedVideo.line
    const managed = parseCloudManagedVideoRequest(request, model, url.pathname)
    if (!managed) return refuse('所选视频协议暂不受支持。', 'MANAGED_VIDEO_EXECUTOR_UNAVAILABLE')
    await submitManagedSeedance(exchange, managed)
  } catch (error) {
    const failure = isCloudRequest ? withDetails(error, { submissionState: 'not-submitted' }) : error
    const [inputError] = /^MANAGED_VIDEO_[A-Z_]+$/.exec(errorMessage(error)) ?? []
    answerFailure(exchange, 'managed seedance', failure, {
      fallbackCode: inputError ?? 'CANVAS_MANAGED_SEEDANCE_FAILED',
      fallbackMessage: `${managedSeedanceLineName(line)} Seedance 请求失败。`,
      message: managedSeedanceFailureMessage(error),
      ...(inputError && { status: 400 }),
    })
  }
}
