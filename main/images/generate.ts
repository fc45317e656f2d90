import type { ImageGateway } from '@main/cloud/images/gateway'
import { applyGptImage2RequestPolicy } from '@main/cloud/images/policy'
import { validateReferenceOnlySceneRequest } from '@main/cloud/images/reference-checks'
import {
  type CloudImageRequestBody,
  DEFAULT_IMAGE_FORMAT,
  DEFAULT_IMAGE_QUALITY,
  DEFAULT_IMAGE_SIZE,
  type ImageRecoveryContext,
} from '@main/cloud/images/types'
import type { GeneratedImageResult, ImageRequestOptions } from '@shared/ai/image-generation'
import type { AiSettingsInput } from '@shared/ai/types'
import { DUSKMERE_FALLBACK_IMAGE_MODEL } from '@shared/cloud/model-choice'
import { CHARACTER_IMAGE_ASPECT_RATIO_LABEL, isResolutionLabel } from '@shared/images/sizes'
import { CLOUD_IMAGE_PROVIDER } from '@shared/settings/cloud-lines'
import { isOneOf, trimmedList, trimmedText } from '@shared/values'
import { parseTansyImageResponse } from './cloud-answer'
import { generateCompatibleImage } from './compatible-line'
import { generateGrsaiImage, isGrsaiImageModel } from './grsai-line'
import { normalizeImageSettings } from './outside-line'

/** The pictures of characters, scenes and props, which are wide and fine unless asked otherwise. */
const GRAPH_KINDS = ['character', 'scene-single', 'scene-nine-grid', 'prop']

export interface ImageGenerationOptions extends ImageRequestOptions {
  /** The prompt goes out without a negative prompt. */
  purePrompt?: boolean
  imageDataUrls?: string[]
  negativePrompt?: string
  /** The references give only the style. */
  referenceOnlyStyle?: boolean
  recoveryContext?: ImageRecoveryContext
  onAccepted?(cloudTaskId: string): void
  signal?: AbortSignal
}

export type GenerateImage = (
  settings: AiSettingsInput,
  prompt: string,
  size?: string,
  options?: ImageGenerationOptions,
) => Promise<GeneratedImageResult>

function withGraphDefaults(options: ImageGenerationOptions): ImageGenerationOptions {
  if (!isOneOf(options.requestKind, GRAPH_KINDS)) return options
  const aspectRatio = trimmedText(options.aspectRatio) || CHARACTER_IMAGE_ASPECT_RATIO_LABEL
  return { ...options, aspectRatio, quality: trimmedText(options.quality) || DEFAULT_IMAGE_QUALITY }
}

function buildCloudRequest(
  model: string,
  prompt: string,
  size: string,
  options: ImageGenerationOptions,
): CloudImageRequestBody {
  const { purePrompt, negativePrompt, qualityIntent, requestKind } = options
  const assumeGptImage2 = model === DUSKMERE_FALLBACK_IMAGE_MODEL
  const policyInput = { model, assumeGptImage2, prompt, purePrompt, size, negativePrompt, qualityIntent }
  const policy = applyGptImage2RequestPolicy(policyInput)
  return {
    prompt: policy.prompt,
    purePrompt,
    size,
    resolution: isResolutionLabel(size) ? size : undefined,
    aspectRatio: trimmedText(options.aspectRatio) || undefined,
    quality: trimmedText(options.quality) || policy.quality || DEFAULT_IMAGE_QUALITY,
    outputFormat: policy.outputFormat ?? DEFAULT_IMAGE_FORMAT,
    qualityIntent: policy.explicitHighQuality ? 'high' : qualityIntent,
    negativePrompt: trimmedText(policy.negativePrompt) || undefined,
    imageDataUrls: trimmedList(options.imageDataUrls),
    ...(options.referenceOnlyStyle && { inputFidelity: 'high', referenceStyleMode: 'reference-only' }),
    requestKind: requestKind === 'scene-nine-grid' ? 'scene_nine_grid' : requestKind,
    recoveryContext: options.recoveryContext,
    cloudTaskId: options.cloudTaskId,
    onAccepted: options.onAccepted,
  }
}

/** The host's one way from a prompt to an image. Stored settings name the cloud's line or none. */
export function createImageGenerator(
  gateway: Pick<ImageGateway, 'duskmereImageGatewayFetch' | 'duskmereImageEditGatewayFetch'>,
): GenerateImage {
  return async (settings, prompt, size = DEFAULT_IMAGE_SIZE, given = {}) => {
    const { signal } = given
    signal?.throwIfAborted()
    const options = withGraphDefaults(given)
    if (settings.imageProvider !== CLOUD_IMAGE_PROVIDER) {
      const line = normalizeImageSettings(settings)
      const generate = isGrsaiImageModel(line, settings.imageProvider) ? generateGrsaiImage : generateCompatibleImage
      return generate(line, { ...options, prompt, size })
    }
    const imageModel = trimmedText(settings.imageModel)
    const request = buildCloudRequest(imageModel || DUSKMERE_FALLBACK_IMAGE_MODEL, prompt, size, options)
    const referenceCount = request.imageDataUrls?.length ?? 0
    if (options.referenceOnlyStyle) validateReferenceOnlySceneRequest({ ...request, referenceCount })
    const send = referenceCount ? gateway.duskmereImageEditGatewayFetch : gateway.duskmereImageGatewayFetch
    return parseTansyImageResponse(await send({ imageModel }, request, signal), signal)
  }
}
