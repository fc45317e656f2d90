import { readJson } from '@main/cloud/answers'
import { withTimeoutSignal } from '@main/support/timeout-signal'
import {
  AUDIO_ANSWER_TIMEOUT_MS,
  AUDIO_GENERATION_PATH,
  AUDIO_GENERATION_TIMEOUT_MS,
  GATEWAY_SPEAKER,
} from '@main/voices/gateway'
import type { CanvasAudioModel, CanvasModelCatalog, ManagedAudioExecution } from '@shared/canvas/catalog/types'
import { asRecord, finiteNumber, type UnknownRecord } from '@shared/values'
import { answerFailure, writeJson } from '../answers'
import { type GatewayExchange, PASS } from '../exchange'
import { findEnabledModel, isCloudModelEnabled } from '../model-catalog/enabled'
import { cloudFailure } from '../video/cloud-task'
import { normalizeManagedCanvasAudioSuccessPayload } from './answer'
import { type ManagedAudioMode, type ManagedCanvasAudioRequest, parseManagedCanvasAudioRequest } from './request'

/** Nothing stands in for a model that was asked for by name. */
function resolveManagedAudioModel(
  catalog: CanvasModelCatalog,
  mode: ManagedAudioMode,
  requested?: string,
): CanvasAudioModel | undefined {
  if (requested) return findEnabledModel(catalog, 'audio', requested)
  const able = catalog.audio.filter(
    (entry) => isCloudModelEnabled(entry, 'audio') && entry.audioModes.some(({ value }) => value === mode),
  )
  return able.find(({ audio }) => audio.isDefault) ?? able[0]
}

const AUDIO_PROXY_PATH = '/api/desktop/canvas-pro/api/v2/proxy/audio'

/** The request in the form of the line that serves the model. */
function cloudRequest(execution: ManagedAudioExecution, request: ManagedCanvasAudioRequest, projectId: string) {
  const { mode, textPrompt, speaker, references, audioConfig } = request
  const speech = {
    text_prompt: textPrompt,
    ...(speaker && { speaker }),
    ...(references.length && { references }),
    audio_config: audioConfig,
  }
  if (execution.protocol === 'canvas-audio-proxy') {
    return { path: AUDIO_PROXY_PATH, body: { projectId, model: execution.modelId, mode, ...speech } }
  }
  const model = execution.gatewayModel
  const requestBody = { model, ...(mode === 'tts' && { speaker: GATEWAY_SPEAKER }), ...speech }
  return {
    path: AUDIO_GENERATION_PATH,
    body: { projectId, model, timeoutMs: AUDIO_GENERATION_TIMEOUT_MS, requestBody },
  }
}

async function requestAudio(
  { gateway, projectId, hungUp }: GatewayExchange,
  execution: ManagedAudioExecution,
  request: ManagedCanvasAudioRequest,
): Promise<UnknownRecord> {
  const { path, body } = cloudRequest(execution, request, projectId)
  async function ask(signal: AbortSignal): Promise<UnknownRecord> {
    const headers = { 'content-type': 'application/json', accept: 'application/json' }
    const init = { method: 'POST', headers, body: JSON.stringify(body), signal }
    const answer = await gateway.options.cloudFetch(path, init, { longImageTransport: true })
    const payload = asRecord(await readJson(answer))
    const hasCode = Boolean(finiteNumber(payload.code)) && !(payload.audio || payload.data || payload.url)
    if (!answer.ok || payload.success === false || hasCode)
      throw cloudFailure(answer, payload, '云端没有返回音频，请重试。')
    return payload
  }
  return withTimeoutSignal(AUDIO_ANSWER_TIMEOUT_MS, '音频生成超时，请稍后重试。', ask, hungUp)
}

/** Speech and sound with the managed models. */
export async function submitAudio(exchange: GatewayExchange): Promise<unknown> {
  const { gateway, response } = exchange
  const request = parseManagedCanvasAudioRequest(await exchange.body.json().catch(() => undefined))
  if (!request) return PASS
  try {
    const { getManagedModelCatalog, managedReferenceDownload } = gateway.options
    const model = resolveManagedAudioModel(await getManagedModelCatalog(), request.mode, request.model)
    if (!model) {
      const error = '所选音频模型已关闭或不在云端画布目录中。'
      return writeJson(response, 403, { success: false, error, code: 'MANAGED_MODEL_UNAVAILABLE' })
    }
    const payload = await requestAudio(exchange, model.managedAudio, request)
    const { format } = request.audioConfig
    writeJson(response, 200, await normalizeManagedCanvasAudioSuccessPayload(payload, managedReferenceDownload, format))
  } catch (error) {
    answerFailure(exchange, 'managed audio', error, {
      fallbackCode: 'CANVAS_MANAGED_AUDIO_FAILED',
      fallbackMessage: '音频生成没有完成。',
    })
  }
}
