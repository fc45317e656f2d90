// Has the cloud speak one line.
import type { CloudClient } from '@main/cloud/client'
import { download, readLimitedBody } from '@main/support/download'
import { withTimeoutSignal } from '@main/support/timeout-signal'
import { selectPreferredDuskmereVolcengineAudioModel, VOLCENGINE_DEFAULT_MODEL_KEY } from '@shared/cloud/model-choice'
import { sanitizeLog } from '@shared/logging/redact'
import { asRecord, finiteNumber, isRecord, parseJson, trimmedText, type UnknownRecord } from '@shared/values'
import { AUDIO_TOO_LARGE, assertAudioBytes, MAX_AUDIO_BYTES, wavDurationSeconds } from './audio'

const TANSY_DEFAULT_MODEL_ID = 'seed-audio-1.0'
const SAMPLE_RATE = 24_000
export const AUDIO_GENERATION_PATH = '/api/desktop/audio/generate'
/** One of the gateway's own voices; other services don't know it. */
export const GATEWAY_SPEAKER = 'zh_female_vv_uranus_bigtts'
export const AUDIO_GENERATION_TIMEOUT_MS = 300_000
/** So that the cloud's own account of a time-out arrives first. */
export const AUDIO_ANSWER_TIMEOUT_MS = AUDIO_GENERATION_TIMEOUT_MS + 30_000
const DOWNLOAD_TIMEOUT_MS = 60_000
const TOO_LARGE = `火山${AUDIO_TOO_LARGE}`

export type VoiceCloud = Pick<CloudClient, 'duskmereCloudFetch' | 'fetchDuskmereAudioModels'>

export function parseAudioGatewayPayload(text: string): UnknownRecord {
  const payload = parseJson(text)
  if (payload === undefined) throw new Error('火山角色声音服务返回了无法解析的响应')
  if (!isRecord(payload)) throw new Error('火山角色声音服务返回格式无效')
  return payload
}

async function downloadAudio(url: string, signal?: AbortSignal): Promise<Buffer> {
  if (!url) throw new Error('火山角色声音模型没有返回音频数据')
  if (new URL(url).protocol !== 'https:') throw new Error('火山角色声音返回了不安全的音频地址')
  const { bytes } = await download(url, {
    signal,
    timeoutMs: DOWNLOAD_TIMEOUT_MS,
    timeoutMessage: '声音已经生成，但下载超时，没有存到本机',
    maxBytes: MAX_AUDIO_BYTES,
    tooLargeMessage: TOO_LARGE,
    check({ ok, status, headers }) {
      if (!ok) throw new Error(`下载火山角色声音失败：HTTP ${status}`)
      if (Number(headers.get('content-length')) > MAX_AUDIO_BYTES) throw new Error(TOO_LARGE)
    },
  })
  return bytes
}

export async function audioBytesFromGatewayPayload(payload: UnknownRecord, signal?: AbortSignal) {
  const base64 = trimmedText(payload.audio) || trimmedText(payload.data)
  const bytes = base64
    ? Buffer.from(base64.replace(/^data:audio\/[^;]+;base64,/i, ''), 'base64')
    : await downloadAudio(trimmedText(payload.url, 2000), signal)
  // Not every model speaks in the format that it was asked for.
  const ext = assertAudioBytes(bytes)
  const stated = finiteNumber(payload.duration ?? payload.original_duration) ?? 0
  return { bytes, ext, durationSec: stated > 0 ? stated : wavDurationSeconds(bytes) }
}

async function requestSpeech(cloud: VoiceCloud, projectId: string, model: string, prompt: string, signal: AbortSignal) {
  const requestBody = { model, text_prompt: prompt, audio_config: { format: 'wav', sample_rate: SAMPLE_RATE } }
  const response = await cloud.duskmereCloudFetch(
    AUDIO_GENERATION_PATH,
    {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Accept: 'application/json' },
      body: JSON.stringify({ projectId, model, timeoutMs: AUDIO_GENERATION_TIMEOUT_MS, requestBody }),
      signal,
    },
    { billingProjectId: projectId, longImageTransport: true },
  )
  const body = await readLimitedBody(response, { maxBytes: 2 * MAX_AUDIO_BYTES, tooLargeMessage: AUDIO_TOO_LARGE })
  const payload = parseAudioGatewayPayload(body.toString())
  const isRefused = Boolean(finiteNumber(payload.code)) && !(payload.audio || payload.data || payload.url)
  if (response.ok && !isRefused) return payload
  const message = trimmedText(payload.message ?? asRecord(payload.error).message, 500)
  throw new Error(sanitizeLog(message) || `火山角色声音生成失败：HTTP ${response.status}`)
}

/** The audio, and what a stored voice records of its making. */
export async function speak(cloud: VoiceCloud, projectId: string, prompt: string, signal?: AbortSignal) {
  const model = selectPreferredDuskmereVolcengineAudioModel(await cloud.fetchDuskmereAudioModels())
  if (model && !/volcengine|doubao/i.test(model.value)) throw new Error('当前云端账号没有可用的火山角色声音模型')
  const ask = (limited: AbortSignal) => requestSpeech(cloud, projectId, model?.value ?? '', prompt, limited)
  const payload = await withTimeoutSignal(AUDIO_ANSWER_TIMEOUT_MS, '角色声音生成超时，请稍后重试', ask, signal)
  return {
    ...(await audioBytesFromGatewayPayload(payload, signal)),
    modelId: model?.value || VOLCENGINE_DEFAULT_MODEL_KEY,
    modelLabel: model?.label || 'Doubao Seed Audio 1.0',
    provider: 'volcengine-speech',
    generationParams: { format: 'wav', sampleRate: SAMPLE_RATE, tansyModelId: TANSY_DEFAULT_MODEL_ID },
  }
}
