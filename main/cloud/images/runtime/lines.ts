// Calls the providers directly, with the cloud's keys, when the cloud's own image edit has failed.

import { withTimeoutSignal } from '@main/support/timeout-signal'
import { secureServiceUrl } from '@shared/cloud/service-url'
import type { PublicSession } from '@shared/cloud/types'
import { getErrorMessage } from '@shared/logging/error-message'
import { REDACTED, sanitizeLog } from '@shared/logging/redact'
import { asList, asRecord, isRecord, parseJson, trimmedList, trimmedText, type UnknownRecord } from '@shared/values'
import type { CloudClient } from '../../client'
import { singleImage } from '../answer'
import { beforeOrdering, TansyImageRequestError } from '../errors'
import {
  imageBlobFromDataUrl,
  imageForm,
  isDataUrl,
  mimeTypeOfOutputFormat,
  resolveModelImageBase64,
} from '../image-data'
import { applyRuntimeImageRequestPolicy } from '../policy'
import {
  type CloudImageRequestBody,
  DEFAULT_IMAGE_FORMAT,
  DEFAULT_IMAGE_QUALITY,
  DEFAULT_IMAGE_SIZE,
  type SingleImageResult,
} from '../types'
import { createRuntimeConfigReader, joinCloudUrl } from './config'
import { buildResponsesGeneratePayload, parseStreamedResponsesPayload, readResponsesImage } from './responses'
import {
  type RuntimeImageTarget,
  resolveRuntimeImageTargets,
  resolveSelectedResponsesImageTarget,
  runtimeTargetDiagnostics,
} from './targets'

const TARGET_TIMEOUT_MS = 300_000
const KEPT_TEXT_LENGTH = 16_384

export interface RuntimeLineSettings {
  /** Without it there is no runtime line. */
  desktopConfigReadToken?: string
  /** The image service of the two fixed fallbacks. Without it they are left out. */
  fallbackBaseUrl?: string
}

export type RuntimeImageLines = ReturnType<typeof createRuntimeImageLines>

export function runtimeLineSettingsFromEnvironment(env: NodeJS.ProcessEnv): RuntimeLineSettings {
  return {
    desktopConfigReadToken: trimmedText(env.PLOTVANE_DESKTOP_CONFIG_TOKEN),
    fallbackBaseUrl: trimmedText(env.PLOTVANE_IMAGE_FALLBACK_URL),
  }
}

interface Attempt {
  target: RuntimeImageTarget
  /** Already adjusted for the target. */
  request: CloudImageRequestBody
  signal?: AbortSignal
}

const labelOf = ({ lineName, modelId }: RuntimeImageTarget) => `${lineName}/${modelId}`

/** Providers echo the key that they were sent, in shapes that no general rule would know for one. */
function withoutKey(text: string, { apiKey }: RuntimeImageTarget): string {
  return sanitizeLog(text.replaceAll(apiKey, REDACTED).slice(0, KEPT_TEXT_LENGTH))
}

/** A copy for diagnostics: without the key, and with long texts, such as the image itself, cut short. */
function redactedCopy(value: unknown, target: RuntimeImageTarget): unknown {
  const redact = (_name: string, member: unknown) => (typeof member === 'string' ? withoutKey(member, target) : member)
  return parseJson(JSON.stringify(value, redact))
}

async function post({ target, signal }: Attempt, body: FormData | object, accept = 'application/json') {
  const url = joinCloudUrl(target.baseUrl, target.editEndpoint)
  secureServiceUrl(url, `图片线路 ${target.lineName} 的`)
  const isForm = body instanceof FormData
  const headers = {
    ...(!isForm && { 'Content-Type': 'application/json' }),
    Accept: accept,
    Authorization: `Bearer ${target.apiKey}`,
  }
  try {
    return await fetch(url, { method: 'POST', headers, body: isForm ? body : JSON.stringify(body), signal })
  } catch (error) {
    signal?.throwIfAborted()
    throw new Error(withoutKey(`图片线路 ${target.lineName} 连接失败：${getErrorMessage(error)}`, target))
  }
}

function lineError(message: string, { status }: Response, text: string, target: RuntimeImageTarget): Error {
  // Inside JSON the key may stand escaped, so it is looked for in the parsed texts.
  const answer = parseJson(text)
  const rawBody = answer === undefined ? withoutKey(text, target) : JSON.stringify(redactedCopy(answer, target))
  return new TansyImageRequestError(message, { status, rawBody })
}

function toResult(
  { target, request }: Attempt,
  image: { base64: string; revisedPrompt: string; requestId?: string },
  answer: UnknownRecord,
): SingleImageResult {
  return {
    ...singleImage(image.base64, mimeTypeOfOutputFormat(request.outputFormat)),
    revisedPrompt: withoutKey(image.revisedPrompt, target) || undefined,
    requestId: withoutKey(image.requestId || `${target.lineId}:${target.modelId}`, target),
    rawResponse: {
      target: redactedCopy(runtimeTargetDiagnostics(target), target),
      response: redactedCopy(answer, target),
    },
  }
}

async function editByResponses(attempt: Attempt): Promise<SingleImageResult> {
  const { target, request } = attempt
  const response = await post(attempt, buildResponsesGeneratePayload(target, request))
  const text = await response.text()
  const answer = parseJson(text)
  const fail = (what: string) =>
    lineError(`Responses 图片编辑线路${what} HTTP ${response.status}`, response, text, target)
  if (answer === undefined) throw fail('返回了无法解析的响应:')
  if (!response.ok) throw fail('返回')
  return toResult(attempt, readResponsesImage(asRecord(answer)), asRecord(answer))
}

function imagesForm({ target, request }: Attempt): FormData {
  const fields = {
    model: target.model,
    prompt: request.prompt,
    response_format: 'b64_json',
    size: request.size || DEFAULT_IMAGE_SIZE,
    quality: request.quality || DEFAULT_IMAGE_QUALITY,
    output_format: request.outputFormat || DEFAULT_IMAGE_FORMAT,
    negative_prompt: trimmedText(request.negativePrompt),
    seed: request.seed,
  }
  return imageForm(fields, trimmedList(request.imageDataUrls).map(imageBlobFromDataUrl))
}

async function normalizeImagesResponse(attempt: Attempt, answer: UnknownRecord): Promise<SingleImageResult> {
  if (answer.error || answer.message) {
    throw new Error(getErrorMessage(redactedCopy(answer, attempt.target), '图片线路生成失败'))
  }
  const [entry] = asList(answer.data)
  if (!isRecord(entry)) throw new Error('图片线路没有返回图片结果')
  const url = trimmedText(entry.url)
  const base64 = trimmedText(entry.b64_json) || (await resolveModelImageBase64(url, attempt.signal))
  if (!base64) throw new Error('图片线路返回了空图片')
  const result = toResult(attempt, { base64, revisedPrompt: trimmedText(entry.revised_prompt) }, answer)
  return isDataUrl(url) ? { ...result, imageUrl: url } : result
}

async function editByImages(attempt: Attempt): Promise<SingleImageResult> {
  const { target } = attempt
  const response = await post(attempt, imagesForm(attempt))
  const text = await response.text()
  const answer = parseJson(text)
  const fail = (message: string) => lineError(message, response, text, target)
  if (answer === undefined) throw fail(`图片编辑线路返回了无法解析的响应: HTTP ${response.status}`)
  if (!response.ok)
    throw fail(getErrorMessage(redactedCopy(answer, target), `图片编辑线路返回 HTTP ${response.status}`))
  return normalizeImagesResponse(attempt, asRecord(answer))
}

function requestRuntimeImageEditTarget(target: RuntimeImageTarget, asked: CloudImageRequestBody, caller?: AbortSignal) {
  const request = applyRuntimeImageRequestPolicy(target, asked)
  const edit = target.requestFormat === 'responses' ? editByResponses : editByImages
  const timeoutMessage = `runtime 图片编辑线路 ${labelOf(target)} 请求超时`
  return withTimeoutSignal(TARGET_TIMEOUT_MS, timeoutMessage, (signal) => edit({ target, request, signal }), caller)
}

export function createRuntimeImageLines(
  { desktopConfigReadToken = '', fallbackBaseUrl }: RuntimeLineSettings,
  { assertCloudPresent }: Pick<CloudClient, 'assertCloudPresent'>,
) {
  const fetchDesktopRuntimeConfig = createRuntimeConfigReader(desktopConfigReadToken, assertCloudPresent)
  type Edit = (
    session: PublicSession,
    request: CloudImageRequestBody,
    signal?: AbortSignal,
  ) => Promise<SingleImageResult>

  const requestEditViaRuntimeImageLines: Edit = async ({ cloudBaseUrl }, request, signal) => {
    const config = await beforeOrdering(() => fetchDesktopRuntimeConfig(cloudBaseUrl, signal), signal)
    let failure: Error = new TansyImageRequestError('runtime-config 没有可用的图片编辑线路', { isUntaken: true })
    for (const target of resolveRuntimeImageTargets(config, fallbackBaseUrl)) {
      try {
        return await requestRuntimeImageEditTarget(target, request, signal)
      } catch (error) {
        signal?.throwIfAborted()
        failure = error instanceof Error ? error : new Error('图片编辑线路全部失败')
        console.warn(`[image-gateway] runtime line ${labelOf(target)} failed:`, getErrorMessage(failure))
      }
    }
    throw failure
  }

  const requestEditViaSelectedResponsesLine: Edit = async ({ cloudBaseUrl }, asked, callerSignal) => {
    const readTarget = async () =>
      resolveSelectedResponsesImageTarget(await fetchDesktopRuntimeConfig(cloudBaseUrl, callerSignal))
    const target = await beforeOrdering(readTarget, callerSignal)
    const request = applyRuntimeImageRequestPolicy(target, asked)
    const body = buildResponsesGeneratePayload(target, request, true)
    const send = (signal: AbortSignal) => post({ target, request, signal }, body, 'text/event-stream')
    const timeoutMessage = `默认 GPT 图片编辑线路 ${labelOf(target)} 请求超时`
    const response = await withTimeoutSignal(TARGET_TIMEOUT_MS, timeoutMessage, send, callerSignal)
    const text = await response.text()
    const payload = response.ok && parseStreamedResponsesPayload(text)
    if (!payload) throw lineError(`默认 GPT 图片编辑线路返回 HTTP ${response.status}`, response, text, target)
    return toResult({ target, request }, readResponsesImage(payload), payload)
  }

  const isConfigured = desktopConfigReadToken !== ''
  return { isConfigured, requestEditViaRuntimeImageLines, requestEditViaSelectedResponsesLine }
}
