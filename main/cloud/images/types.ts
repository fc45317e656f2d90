import type { CloudImageOutput, ImageProviderTrace } from '@shared/ai/image-generation'

export const IMAGE_GATEWAY_PATH = '/api/desktop/tansy-image'
export const CLOUD_IMAGE_SOURCE = 'duskmere-cloud-image'
export const RECOVERABLE_DESKTOP_IMAGE_DELIVERY = 'recoverable-task-v1'
export const IMAGE_TARGET_TYPES = ['character', 'scene_location', 'prop_item'] as const
export const MAX_CLOUD_OUTPUTS = 16
export const CLOUD_OUTPUT_TYPES = ['image/png', 'image/jpeg', 'image/jpg', 'image/webp', 'image/gif']

export const DEFAULT_IMAGE_SIZE = '1024x1536'
export const DEFAULT_IMAGE_QUALITY = 'HIGH'
export const DEFAULT_IMAGE_FORMAT = 'png'

/** Asks the cloud to keep the task for its target, so that the image can be collected later. */
export interface ImageRecoveryContext {
  /** Also the idempotency key: the cloud answers a repetition with the first task. */
  clientTaskId: string
  projectId: string
  targetType: (typeof IMAGE_TARGET_TYPES)[number]
  targetId: string
}

export interface CloudImageRequestBody {
  prompt?: string
  /** The prompt goes out without a negative prompt. */
  purePrompt?: boolean
  /** A label ("1K", "2K", "4K") or pixels ("2048x1152"). */
  size?: string
  resolution?: string
  aspectRatio?: string
  quality?: string
  outputFormat?: string
  qualityIntent?: string
  negativePrompt?: string
  seed?: number
  imageDataUrls?: string[]
  /** The one source of an upscale that has no list. */
  imageDataUrl?: string
  /** What the model may change of the first reference. */
  maskImageDataUrl?: string
  inputFidelity?: string
  referenceStyleMode?: string
  requestKind?: string
  recoveryContext?: ImageRecoveryContext
  /** A task that the cloud accepted earlier: nothing is ordered, and its image is collected. */
  cloudTaskId?: string
  /** Told when the cloud has made a task of the request. */
  onAccepted?(cloudTaskId: string): void
}

interface ResultFacts {
  success: true
  mimeType: string
  revisedPrompt?: string
  usage?: unknown
  providerTrace?: ImageProviderTrace
  source?: typeof CLOUD_IMAGE_SOURCE
}

export interface SingleImageResult extends ResultFacts {
  imageBase64: string
  /** Always a data URL. */
  imageUrl: string
  /** Of a runtime line only. */
  requestId?: string
  rawResponse?: { target: unknown; response: unknown }
}

interface StoredImagesResult extends ResultFacts {
  cloudImageOutputs: CloudImageOutput[]
}

export type CloudImageResult = SingleImageResult | StoredImagesResult
