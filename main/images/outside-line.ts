// What the image lines outside the cloud share.
import type { ImageRequestOptions } from '@shared/ai/image-generation'
import { normalizeBaseUrl } from '@shared/ai/settings'
import type { AiSettingsInput } from '@shared/ai/types'
import { secureServiceUrl } from '@shared/cloud/service-url'
import { trimmedText } from '@shared/values'

export interface OutsideLine {
  model: string
  baseUrl: string
  apiKey: string
}

export interface OutsideOrder extends ImageRequestOptions {
  prompt: string
  size: string
  purePrompt?: boolean
  negativePrompt?: string
  imageDataUrls?: string[]
  signal?: AbortSignal
}

/** Nothing of the writing line stands in for what is missing. */
export function normalizeImageSettings(settings: AiSettingsInput): OutsideLine {
  const model = trimmedText(settings.imageModel)
  const baseUrl = normalizeBaseUrl(trimmedText(settings.imageBaseUrl))
  const apiKey = trimmedText(settings.imageApiKey)
  if (!model) throw new Error('请先在设置中填写专用的图片生成模型（不会自动回退到文本模型）。')
  if (!baseUrl || !apiKey) throw new Error('图片生成暂未接入当前云端线路。')
  return { model, apiKey, baseUrl: secureServiceUrl(baseUrl, '图片生成服务') }
}

export const jsonHeaders = ({ apiKey }: OutsideLine) => ({
  'Content-Type': 'application/json',
  Accept: 'application/json',
  Authorization: `Bearer ${apiKey}`,
})
