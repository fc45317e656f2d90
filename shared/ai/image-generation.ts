import type { AiRunUsage } from '@shared/knowledge/types'
import type { AiSettingsInput } from './types'

export interface ImageRequestOptions {
  aspectRatio?: string
  quality?: string
  /** Such as "cover" or "palette". */
  requestKind?: string
  renderMode?: string
  qualityIntent?: string
  /** Collects the image of a task that the cloud accepted earlier, instead of ordering one. */
  cloudTaskId?: string
}

/** Whose palette a picture becomes. A project has one visual style, so that needs no id. */
export interface PaletteOwner {
  entityType: 'scene_location' | 'scene_family' | 'visual_style_profile'
  entityId: string
}

export interface GenerateImageRequest extends ImageRequestOptions {
  /** With a project, the run stands in its log. */
  projectId?: string
  settings: AiSettingsInput
  prompt: string
  size?: string
  /** The host keeps the picture there at once, and answers `savedPath`. */
  paletteOf?: PaletteOwner
  /** `cancelAiTask` stops the request by it, and `onImageTaskAccepted` names it. */
  clientTaskId?: string
}

/** From now on the image is paid for, and can be collected by `cloudTaskId` should the request not see its end. */
export interface AcceptedImageTask {
  clientTaskId: string
  cloudTaskId: string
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
  savedPath?: string
}
