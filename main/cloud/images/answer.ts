// Finds the image in whatever shape a line has answered.
import type { CloudImageOutput } from '@shared/ai/image-generation'
import { getErrorMessage } from '@shared/logging/error-message'
import { asList, asRecord, asText, isRecord, parseJson, trimmedText, type UnknownRecord } from '@shared/values'
import {
  isDataUrl,
  isHttpUrl,
  isLikelyImageBase64,
  mimeTypeOfOutputFormat,
  resolveDrawnImageBase64,
  toDataUrl,
} from './image-data'
import {
  CLOUD_IMAGE_SOURCE,
  CLOUD_OUTPUT_TYPES,
  type CloudImageRequestBody,
  MAX_CLOUD_OUTPUTS,
  type SingleImageResult,
} from './types'

const MAX_SEARCH_DEPTH = 8
const LIKELY_CHILDREN = ['result', 'payload', 'data', 'images', 'results', 'output']

export const NO_IMAGE_IN_WRAPPER = '云端GPT 作图专线 V2 返回了生成结果包装文本，但没有解析到真实图片数据。'

export interface FoundImage {
  imageValue: string
  revisedPrompt?: string
  mimeType?: string
  usage?: unknown
}

/** The first of the values that is a non-blank text, trimmed. */
export function firstText(...values: unknown[]): string {
  return trimmedText(values.find((value) => trimmedText(value)))
}

function asImageValue(value: unknown): string {
  const text = trimmedText(value)
  return isDataUrl(text) || isHttpUrl(text) || isLikelyImageBase64(text) ? text : ''
}

function firstFind<T>(values: Iterable<T>, search: (value: T) => FoundImage | undefined): FoundImage | undefined {
  for (const value of values) {
    const found = search(value)
    if (found) return found
  }
  return undefined
}

function findInRecord(record: UnknownRecord, levelsLeft: number): FoundImage | undefined {
  const { imageBase64, imageB64, b64, b64_json, result, imageUrl, url } = record
  const imageValue = firstText(imageBase64, imageB64, b64, b64_json, asImageValue(result), imageUrl, url)
  const children = new Set([...LIKELY_CHILDREN, ...Object.keys(record)])
  const found: FoundImage | undefined = imageValue
    ? { imageValue }
    : firstFind(children, (name) => findCloudGatewayImagePayload(record[name], levelsLeft - 1))
  if (!found) return undefined
  return {
    imageValue: found.imageValue,
    revisedPrompt: firstText(found.revisedPrompt, record.revisedPrompt, record.revised_prompt) || undefined,
    mimeType: firstText(found.mimeType, record.mimeType) || undefined,
    usage: found.usage ?? record.usage,
  }
}

/** Depth first, also through texts that hold JSON. */
export function findCloudGatewayImagePayload(value: unknown, levelsLeft = MAX_SEARCH_DEPTH): FoundImage | undefined {
  if (levelsLeft < 0) return undefined
  if (isRecord(value)) return findInRecord(value, levelsLeft)
  if (typeof value === 'string') {
    return /^\s*[{[]/.test(value) ? findCloudGatewayImagePayload(parseJson(value), levelsLeft - 1) : undefined
  }
  return firstFind(asList(value), (item) => {
    const imageValue = asImageValue(item)
    return imageValue ? { imageValue } : findCloudGatewayImagePayload(item, levelsLeft - 1)
  })
}

export function assertImageAnswerSucceeded({ success, error, message }: UnknownRecord): void {
  if (success === false) throw new Error(getErrorMessage(error || message, '云端GPT 作图专线 V2 生成失败。'))
}

export function singleImage(imageBase64: string, mimeType: string): SingleImageResult {
  return { success: true, imageBase64, imageUrl: toDataUrl(mimeType, imageBase64), mimeType }
}

/** One image from the gateway's parsed answer, or its list of stored outputs unchanged; nothing when it has neither. */
export async function normalizeCloudGatewayGenerateResponse(
  answer: unknown,
  request: CloudImageRequestBody,
  signal?: AbortSignal,
): Promise<SingleImageResult | UnknownRecord | undefined> {
  const envelope = asRecord(answer)
  assertImageAnswerSucceeded(envelope)
  if (Array.isArray(envelope.cloudImageOutputs)) return envelope
  const found = findCloudGatewayImagePayload(answer)
  if (!found) return undefined
  const base64 = await resolveDrawnImageBase64(found.imageValue, signal)
  if (!isLikelyImageBase64(base64)) throw new Error(NO_IMAGE_IN_WRAPPER)
  return {
    ...singleImage(base64, found.mimeType ?? mimeTypeOfOutputFormat(request.outputFormat)),
    revisedPrompt: found.revisedPrompt,
    usage: found.usage ?? envelope.usage,
    providerTrace: isRecord(envelope.providerTrace) ? envelope.providerTrace : undefined,
    source: CLOUD_IMAGE_SOURCE,
  }
}

export function recoverableDesktopImageOutputs(result: UnknownRecord): CloudImageOutput[] {
  const outputs = asList(result.outputs).map(asRecord)
  if (outputs.length > MAX_CLOUD_OUTPUTS) throw new Error('云端图片任务返回的图片数量超过限制')
  return outputs.map(({ mimeType: declared, sizeBytes }, index) => {
    const mimeType = asText(declared).split(';')[0]!.trim().toLowerCase()
    if (!CLOUD_OUTPUT_TYPES.includes(mimeType)) throw new Error('云端图片任务返回的图片类型无效')
    const hasSize = typeof sizeBytes === 'number' && Number.isSafeInteger(sizeBytes) && sizeBytes > 0
    return { index, mimeType, ...(hasSize && { sizeBytes }) }
  })
}
