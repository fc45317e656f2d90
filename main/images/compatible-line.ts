// Any endpoint that speaks the OpenAI form of `/images/generations`.
import { readJson } from '@main/cloud/answers'
import { inferMimeType, isLikelyImageBase64, toDataUrl } from '@main/cloud/images/image-data'
import { applyGptImage2RequestPolicy, resolveGptImage2Quality } from '@main/cloud/images/policy'
import { performAiRequest } from '@main/support/plain-request'
import type { GeneratedImageResult } from '@shared/ai/image-generation'
import { resolveLandscapeImagePixelSize } from '@shared/images/sizes'
import { asList, asRecord, errorMessage, trimmedText } from '@shared/values'
import { normalizeImageUsage, remoteImageToDataUrl } from './cloud-answer'
import { jsonHeaders, type OutsideLine, type OutsideOrder } from './outside-line'

const IMAGE_GENERATION_TIMEOUT_MS = 300_000
const OPTIONAL_FIELDS = ['response_format', 'output_format', 'quality'] as const
const REFUSAL = /not supported|unsupported|drop_params|unknown parameter|unrecognized|unexpected/

function unsupportedOptionalImageRequestField(error: unknown) {
  const text = errorMessage(error, String(error)).toLowerCase()
  return REFUSAL.test(text) ? OPTIONAL_FIELDS.find((field) => text.includes(field)) : undefined
}

async function parseGeneratedImageResponse(response: Response, signal?: AbortSignal): Promise<GeneratedImageResult> {
  const body = asRecord(await readJson(response))
  const { data, usage } = asRecord(body.result ?? body.payload ?? body)
  const [first] = asList(data)
  if (!first) throw new Error('图片生成成功，但没有返回图片数据。')
  const item = asRecord(first)
  const facts = { revisedPrompt: trimmedText(item.revised_prompt) || undefined, usage: normalizeImageUsage(usage) }
  const [base64, url] = [trimmedText(item.b64_json), trimmedText(item.url)]
  if (base64) {
    if (!isLikelyImageBase64(base64)) throw new Error('图片生成成功，但返回结果中没有解析到真实图片数据。')
    return { dataUrl: toDataUrl(inferMimeType(base64), base64), ...facts }
  }
  if (!url) throw new Error('图片生成成功，但返回结果中没有可用图片。')
  return { dataUrl: await remoteImageToDataUrl(url, signal), ...facts }
}

/** An optional field that the provider refuses is left out, and the request is sent again. */
export async function generateCompatibleImage(line: OutsideLine, order: OutsideOrder): Promise<GeneratedImageResult> {
  const { model } = line
  const policy = applyGptImage2RequestPolicy({ ...order, model })
  const size = resolveLandscapeImagePixelSize(order.size, order.aspectRatio) || order.size
  const optional: Partial<Record<(typeof OPTIONAL_FIELDS)[number], string>> = {
    response_format: 'b64_json',
    output_format: policy.outputFormat,
    quality: resolveGptImage2Quality(model, order.quality) || order.quality?.trim().toLowerCase() || policy.quality,
  }

  async function send(): Promise<Response> {
    const body = JSON.stringify({ model, prompt: policy.prompt, size, ...optional })
    try {
      return await performAiRequest({
        url: `${line.baseUrl}/images/generations`,
        init: { method: 'POST', headers: jsonHeaders(line), body },
        providerLabel: '图片生成接口',
        timeoutMs: IMAGE_GENERATION_TIMEOUT_MS,
        externalSignal: order.signal,
      })
    } catch (error) {
      const field = unsupportedOptionalImageRequestField(error)
      if (!field || !optional[field]) throw error
      console.warn('[image-generate] provider rejected optional image field; retrying without it:', field)
      optional[field] = undefined
      return send()
    }
  }
  return parseGeneratedImageResponse(await send(), order.signal)
}
