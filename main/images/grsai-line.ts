// The GRSAI service: one request submits an order, and its result is then asked for until it is there.
import { inferMimeType, isDataUrl, isHttpUrl, isLikelyImageBase64, toDataUrl } from '@main/cloud/images/image-data'
import { applyGptImage2RequestPolicy } from '@main/cloud/images/policy'
import type { GeneratedImageResult } from '@shared/ai/image-generation'
import { delay, startAwakeClock } from '@shared/async/waits'
import { GPT_PIXEL_SIZE_MODELS, upstreamBaseModel } from '@shared/images/models'
import { parsePixelSize } from '@shared/images/sizes'
import { getErrorMessage } from '@shared/logging/error-message'
import {
  asList,
  asRecord,
  isOneOf,
  isRecord,
  parseJson,
  trimmedList,
  trimmedText,
  type UnknownRecord,
} from '@shared/values'
import { remoteImageToDataUrl } from './cloud-answer'
import { jsonHeaders, type OutsideLine, type OutsideOrder } from './outside-line'

const GRSAI_IMAGE_API_POLL_INTERVAL_MS = 5000
const GRSAI_IMAGE_API_STALE_TIMEOUT_MS = 600_000

const ENDPOINT = '/v1/api/generate'
const RESULT_ENDPOINT = '/v1/api/result'
const IMAGE_KEYS = ['url', 'imageUrl', 'imageBase64', 'imageB64', 'b64', 'b64_json']
const NESTING_KEYS = ['result', 'results', 'images', 'output', 'data']

export function isGrsaiImageModel({ model, baseUrl }: OutsideLine, provider = ''): boolean {
  return [model, provider, new URL(baseUrl).hostname].some((name) => /grsai/i.test(name))
}

const grsaiImageApiUrl = (baseUrl: string, path: string) => baseUrl.replace(/\/v1(?:\/api(?:\/generate)?)?$/, '') + path

function readGrsaiImageValue(value: unknown): string {
  const text = trimmedText(value)
  if (text) return isDataUrl(text) || isHttpUrl(text) || isLikelyImageBase64(text) ? text : ''
  const children = isRecord(value) ? [...IMAGE_KEYS, ...NESTING_KEYS].map((key) => value[key]) : asList(value)
  return children.map(readGrsaiImageValue).find(Boolean) ?? ''
}

function readGrsaiTaskId(answer: UnknownRecord): string {
  const ids = [answer, asRecord(answer.data)].flatMap(({ id, taskId, task_id }) => [id, taskId, task_id])
  return trimmedList(ids)[0] ?? ''
}

const failureOf = ({ error, message }: UnknownRecord, fallback: string) =>
  new Error(getErrorMessage(error || message, fallback))

const statusOf = (answer: UnknownRecord) => trimmedText(answer.status).toLowerCase()

async function readGrsaiJson(response: Response): Promise<UnknownRecord> {
  const value = parseJson(await response.text())
  if (value === undefined) throw new Error(`GRSAI 图片线路返回了无法解析的响应：HTTP ${response.status}`)
  const answer = isRecord(value) ? value : { data: value }
  if (!response.ok) throw failureOf(answer, `GRSAI 图片线路请求失败：HTTP ${response.status}`)
  if (isOneOf(statusOf(answer), ['failed', 'violation'])) throw failureOf(answer, 'GRSAI 图片生成任务失败')
  return answer
}

/** Some models take the pixels in the place of the ratio. */
function aspectRatioField(model: string, { size, aspectRatio }: OutsideOrder): string {
  if (!GPT_PIXEL_SIZE_MODELS.includes(model) || aspectRatio !== '16:9') return aspectRatio || size
  const width = parsePixelSize(size)?.width
  if (size.toUpperCase() === '4K' || (width && width >= 3840)) return '3840x2160'
  return size.toUpperCase() === '1K' || (width && width <= 1280) ? '1280x720' : '2048x1152'
}

function submitBody(model: string, order: OutsideOrder): string {
  const negative = order.purePrompt ? '' : trimmedText(order.negativePrompt)
  const prompt = negative ? `${order.prompt}\n\nNegative prompt: ${negative}` : order.prompt
  const policy = applyGptImage2RequestPolicy({ ...order, model, prompt })
  return JSON.stringify({
    model,
    prompt: policy.prompt,
    images: trimmedList(order.imageDataUrls),
    aspectRatio: aspectRatioField(model, order),
    quality: model.startsWith('gpt-image-2.5') ? policy.quality : undefined,
    replyType: 'json',
  })
}

export async function generateGrsaiImage(
  line: OutsideLine,
  order: OutsideOrder,
  { pollMs = GRSAI_IMAGE_API_POLL_INTERVAL_MS, staleMs = GRSAI_IMAGE_API_STALE_TIMEOUT_MS } = {},
): Promise<GeneratedImageResult> {
  const { signal } = order
  const model = upstreamBaseModel(line.model)
  const ask = async (path: string, init?: RequestInit) =>
    readGrsaiJson(await fetch(grsaiImageApiUrl(line.baseUrl, path), { ...init, headers: jsonHeaders(line), signal }))

  const submitted = await ask(ENDPOINT, { method: 'POST', body: submitBody(model, order) })
  const taskId = readGrsaiTaskId(submitted)
  let image = readGrsaiImageValue(submitted)
  if (!image && !taskId) throw failureOf(submitted, 'GRSAI 图片线路没有返回任务 ID 或图片链接')
  for (const awakeMs = startAwakeClock(); !image; ) {
    await delay(pollMs, signal)
    const isLast = awakeMs() >= staleMs
    // It is paid for, so a broken connection ends one question and not the order.
    const answer = await ask(`${RESULT_ENDPOINT}?id=${encodeURIComponent(taskId)}`).catch((error) => {
      if (isLast || !(error instanceof TypeError)) throw error
      return {}
    })
    image = readGrsaiImageValue(answer)
    const isDone = isOneOf(statusOf(answer), ['succeeded', 'success', 'completed', 'complete'])
    if (isDone && !image) throw new Error('GRSAI 图片任务成功，但没有返回图片链接')
    if (isLast && !image) throw new Error(`GRSAI 图片任务长时间没有返回图片：${taskId}`)
  }

  const providerTrace = { model, endpoint: ENDPOINT, resultEndpoint: RESULT_ENDPOINT }
  if (isHttpUrl(image)) return { dataUrl: await remoteImageToDataUrl(image, signal), sourceUrl: image, providerTrace }
  return { dataUrl: isDataUrl(image) ? image : toDataUrl(inferMimeType(image), image), providerTrace }
}
