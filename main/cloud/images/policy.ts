// What the GPT Image 2 family needs of a request.
import { upstreamBaseModel } from '@shared/images/models'
import { parsePixelSize, resolveLandscapeImagePixelSize } from '@shared/images/sizes'
import type { CloudImageRequestBody } from './types'

const FAMILY = /^gpt-image-2(?:$|[-_.])/
const HIGH_QUALITY_MODEL = /(?:^|[-_.])(?:vip|hd)(?:$|[-_.])/
const FOUR_K_ONLY_MODEL = /(?:^|[-_.])4k-alt(?:$|[-_.])|(?<!(?:^|[-_.])2k)-4k$|(?:^|[_.])4k$/
const FOUR_K_MIN_PIXELS = 8_000_000

const QUALITY_TABLES = new Map([
  ['gpt-image-2.5-flare', { accepted: ['low', 'medium', 'high'], fallback: 'medium' }],
  ['gpt-image-2.5-sunburst', { accepted: ['low', 'medium', 'high'], fallback: 'high' }],
])

interface ImagePolicyInput extends CloudImageRequestBody {
  model?: string
  /** Applies the policy whatever the model. */
  assumeGptImage2?: boolean
}

export interface GptImage2RequestPolicy {
  applied: boolean
  prompt: string
  size?: string
  negativePrompt?: string
  quality?: string
  outputFormat?: 'png'
  explicitHighQuality: boolean
}

export function resolveGptImage2Quality(model: string | undefined, quality = ''): string | undefined {
  const table = QUALITY_TABLES.get(upstreamBaseModel(model))
  const requested = quality.trim().toLowerCase()
  return table?.accepted.includes(requested) ? requested : table?.fallback
}

export function isExplicitFourKSize(size = ''): boolean {
  const pixels = parsePixelSize(size)
  return pixels ? pixels.width * pixels.height >= FOUR_K_MIN_PIXELS : size.trim().toLowerCase() === '4k'
}

export function isExplicitHighQualityRequest({ model, qualityIntent, size }: ImagePolicyInput): boolean {
  const base = upstreamBaseModel(model)
  return (
    qualityIntent === 'high' ||
    qualityIntent === '4k' ||
    HIGH_QUALITY_MODEL.test(base) ||
    FOUR_K_ONLY_MODEL.test(base) ||
    isExplicitFourKSize(size)
  )
}

export function applyGptImage2RequestPolicy(input: ImagePolicyInput): GptImage2RequestPolicy {
  const { model, prompt = '', size } = input
  const common = { prompt: prompt.trim(), size, negativePrompt: input.purePrompt ? undefined : input.negativePrompt }
  if (!input.assumeGptImage2 && !FAMILY.test(upstreamBaseModel(model))) {
    return { ...common, applied: false, explicitHighQuality: false }
  }
  const explicitHighQuality = isExplicitHighQualityRequest(input)
  const quality = resolveGptImage2Quality(model, input.quality) ?? (explicitHighQuality ? 'high' : 'medium')
  return { ...common, applied: true, explicitHighQuality, quality, outputFormat: 'png' }
}

/** The request as one runtime line's model takes it. */
export function applyRuntimeImageRequestPolicy(
  { model }: { model: string },
  request: CloudImageRequestBody,
): CloudImageRequestBody {
  const { applied, prompt, outputFormat, negativePrompt, quality } = applyGptImage2RequestPolicy({ ...request, model })
  return {
    ...request,
    ...(applied && { prompt, outputFormat, negativePrompt }),
    size: resolveLandscapeImagePixelSize(request.size, request.aspectRatio),
    quality: resolveGptImage2Quality(model, request.quality) || request.quality?.trim().toLowerCase() || quality,
  }
}
