import { readJson } from '@main/cloud/answers'
import {
  assertImageAnswerSucceeded,
  type FoundImage,
  findCloudGatewayImagePayload,
  NO_IMAGE_IN_WRAPPER,
  recoverableDesktopImageOutputs,
} from '@main/cloud/images/answer'
import {
  IMAGE_DOWNLOAD_TIMEOUT_MS,
  imageBase64FromDataUrl,
  inferMimeType,
  isDataUrl,
  isHttpUrl,
  isLikelyImageBase64,
  toDataUrl,
} from '@main/cloud/images/image-data'
import { contentTypeOf, download } from '@main/support/download'
import { readErrorMessage } from '@main/support/plain-request'
import type { GeneratedImageResult } from '@shared/ai/image-generation'
import type { AiRunUsage } from '@shared/knowledge/types'
import { asRecord, isRecord, trimmedText } from '@shared/values'

const SEARCH_DEPTH = 6

export function normalizeImageUsage(usage: unknown): AiRunUsage | undefined {
  if (!isRecord(usage)) return undefined
  const count = (...values: unknown[]) => values.find((value): value is number => Number.isFinite(value))
  return {
    promptTokens: count(usage.input_tokens, usage.prompt_tokens),
    completionTokens: count(usage.output_tokens, usage.completion_tokens),
    totalTokens: count(usage.total_tokens),
  }
}

export async function remoteImageToDataUrl(url: string, signal?: AbortSignal): Promise<string> {
  const host = URL.canParse(url) ? `（${new URL(url).host}）` : ''
  const { bytes, contentType } = await download(url, {
    timeoutMs: IMAGE_DOWNLOAD_TIMEOUT_MS,
    timeoutMessage: '图片下载 请求超时，请检查网络、代理或模型服务状态。',
    signal,
    async check(response) {
      if (!response.ok) throw new Error(await readErrorMessage(response, '图片下载'))
      const type = contentTypeOf(response)
      if (type && !type.startsWith('image/'))
        throw new Error(`云端图片返回了远程链接，但下载结果不是图片：${type}${host}`)
    },
  })
  const base64 = bytes.toString('base64')
  if (!isLikelyImageBase64(base64)) throw new Error(`云端图片返回了远程链接，但下载内容不是有效图片${host}`)
  return toDataUrl(contentType || inferMimeType(base64), base64)
}

async function dataUrlOf({ imageValue, mimeType }: FoundImage, signal?: AbortSignal): Promise<string> {
  if (isHttpUrl(imageValue)) return remoteImageToDataUrl(imageValue, signal)
  const base64 = isDataUrl(imageValue) ? imageBase64FromDataUrl(imageValue) : imageValue
  if (!isLikelyImageBase64(base64)) throw new Error(NO_IMAGE_IN_WRAPPER)
  return toDataUrl(mimeType ?? inferMimeType(base64), base64)
}

export async function parseTansyImageResponse(response: Response, signal?: AbortSignal): Promise<GeneratedImageResult> {
  const answer = await readJson(response)
  const envelope = asRecord(answer)
  assertImageAnswerSucceeded(envelope)
  const providerTrace = isRecord(envelope.providerTrace) ? envelope.providerTrace : undefined

  const cloudImageOutputs = recoverableDesktopImageOutputs({ outputs: envelope.cloudImageOutputs })
  if (cloudImageOutputs.length) {
    const revisedPrompt = trimmedText(envelope.revisedPrompt) || undefined
    return { dataUrl: '', cloudImageOutputs, revisedPrompt, usage: normalizeImageUsage(envelope.usage), providerTrace }
  }

  const found = findCloudGatewayImagePayload(answer, SEARCH_DEPTH)
  if (!found) throw new Error('图片生成成功，但没有返回图片数据。')
  const dataUrl = await dataUrlOf(found, signal)
  return { dataUrl, revisedPrompt: found.revisedPrompt, usage: normalizeImageUsage(found.usage), providerTrace }
}
