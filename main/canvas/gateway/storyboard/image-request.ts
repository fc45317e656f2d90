import { trimmedText } from '@shared/values'
import type { GatewayContext } from '../exchange'

interface StoryboardImageRequest {
  /** The catalog's value. */
  model: string
  prompt: string
  imageDataUrls: string[]
  size?: unknown
  quality?: unknown
  outputFormat?: unknown
}

/** It goes on when the canvas hangs up: the cloud bills a picture from its start. */
export function requestStoryboardImage(
  { options }: GatewayContext,
  { model, prompt, imageDataUrls, size, quality, outputFormat }: StoryboardImageRequest,
): Promise<Response> {
  return options.cloudImages.duskmereImageGatewayFetch(
    { imageModel: model },
    {
      prompt,
      size: trimmedText(size) || '2048x1152',
      quality: trimmedText(quality) || 'high',
      outputFormat: trimmedText(outputFormat) || 'png',
      imageDataUrls,
      requestKind: 'tidewren-storyboard',
    },
  )
}
