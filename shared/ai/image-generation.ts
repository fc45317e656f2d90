import type { AiRunUsage } from '@shared/knowledge/types'
import type { AiSettingsInput } from './types'

export interface ImageRequestOptions {
  aspectRatio?: string
  quality?: string
  /** Such as "cover" or "palette". */
  requestKind?: string
  renderMode?: string
  qualityIntent?: string
}

export interface GenerateImageRequest extends ImageRequestOptions {
  /** With a project, the run stands in its log. */
  projectId?: string
  settings: AiSettingsInput
  prompt: string
  size?: string
}

/** The cloud's account of how it made an image. Further members pass through. */
export interface ImageProviderTrace {
  mode?: unknown
  referenceCount?: unknown
  model?: unknown
  imageModel?: unknown
  cloudTaskId?: unknown
  deliveryMode?: unknown
}

/** One of several images of a task. Its bytes stay in the cloud until they are fetched by `index`. */
export interface CloudImageOutput {
  index: number
  mimeType: string
  sizeBytes?: number
}

export interface GeneratedImageResult {
  /** Empty when the images are `cloudImageOutputs`. */
  dataUrl: string
  sourceUrl?: string
  revisedPrompt?: string
  usage?: AiRunUsage
  providerTrace?: ImageProviderTrace
  cloudImageOutputs?: CloudImageOutput[]
}
