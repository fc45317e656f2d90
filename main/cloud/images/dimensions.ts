import { withTimeoutSignal } from '@main/support/timeout-signal'
import { hasOneResolution, isMwMidjourneyImageModel } from '@shared/images/models'
import { isResolutionLabel, resolveLandscapeImagePixelSize } from '@shared/images/sizes'
import { isOneOf, trimmedList, trimmedText } from '@shared/values'
import { discardBody, readJson } from '../answers'
import type { CloudFetch } from '../fetch'
import type { CloudImageRequestBody } from './types'

const CATALOG_TIMEOUT_MS = 30_000
const KINDS_WITH_CAPABILITY_CHECK = ['character', 'scene-single', 'prop']

export interface CloudImageDimensions {
  size: string
  aspectRatio: string
  resolution: string
}

interface ImageCapabilities {
  value: string
  resolutions?: string[]
  aspectRatios?: string[]
}

export interface MediaCatalogSource {
  cloudFetch: CloudFetch
  projectMediaCatalogModels(config: unknown): { image: ImageCapabilities[] }
}

export function normalizeCloudImageDimensions(
  request: CloudImageRequestBody,
  defaultSize = '2K',
): CloudImageDimensions {
  const aspectRatio = trimmedText(request.aspectRatio)
  const resolution = trimmedText(request.resolution)
  const requested = trimmedText(request.size) || resolution || (aspectRatio === '16:9' ? '2K' : defaultSize)
  return {
    size: resolveLandscapeImagePixelSize(requested, aspectRatio) || requested,
    resolution: resolution || (isResolutionLabel(requested) ? requested : ''),
    aspectRatio,
  }
}

function fitToCapabilities(dimensions: CloudImageDimensions, model?: ImageCapabilities): CloudImageDimensions {
  const { size, resolution, aspectRatio } = dimensions
  const offered = trimmedList(model?.resolutions)
  const [first] = offered
  if (!first) throw new Error('所选 MW MJ 模型已关闭或缺少公开图片分辨率配置，未提交生图任务')
  if (model?.aspectRatios?.length && !model.aspectRatios.includes(aspectRatio)) {
    throw new Error(`所选 MW MJ 模型不支持画幅 ${aspectRatio}，未提交生图任务`)
  }
  const match = offered.find((label) => label.toLowerCase() === (resolution || size).toLowerCase())
  if (match) return { ...dimensions, resolution: resolution || match }
  if (resolution && resolution.toUpperCase() !== '2K') {
    throw new Error(`所选 MW MJ 模型不支持分辨率 ${resolution}，未提交生图任务`)
  }
  return { aspectRatio, size: first, resolution: first }
}

async function readImageCatalog(source: MediaCatalogSource, signal: AbortSignal): Promise<ImageCapabilities[]> {
  const response = await source.cloudFetch('/api/desktop/canvas-pro/api/config', { signal })
  if (response.ok) return source.projectMediaCatalogModels(await readJson(response)).image
  await discardBody(response)
  throw new Error(`读取 MW MJ 模型图片能力失败：HTTP ${response.status}`)
}

/** The dimensions as the model can make them. Only the MW line's models have demands of their own. */
export async function resolveGraphCloudImageDimensions(
  catalog: MediaCatalogSource,
  request: CloudImageRequestBody,
  { model, defaultSize, signal }: { model: string; defaultSize?: string; signal?: AbortSignal },
): Promise<CloudImageDimensions> {
  const dimensions = normalizeCloudImageDimensions(request, defaultSize)
  if (hasOneResolution(model)) {
    // The canvas and covers say the shape by the size alone.
    const shape = dimensions.aspectRatio || dimensions.size.replace(/x/i, ':')
    return { ...dimensions, resolution: '2K', size: resolveLandscapeImagePixelSize('2K', shape) }
  }
  if (!isMwMidjourneyImageModel(model) || !isOneOf(request.requestKind, KINDS_WITH_CAPABILITY_CHECK)) return dimensions
  const read = (limited: AbortSignal) => readImageCatalog(catalog, limited)
  const models = await withTimeoutSignal(CATALOG_TIMEOUT_MS, '读取 MW MJ 模型图片能力超时', read, signal)
  const capabilities = models.find(({ value }) => value === model)
  return fitToCapabilities(dimensions, capabilities)
}
