import type { CanvasMediaTools, CanvasOption, CanvasPricing } from './types'

// The catalog as the canvas sees it. Every other field of the cloud's records stays in the host.

export type SafeScalar = string | number | boolean

/** A mode, or a parameter that the author can set. */
export interface ProjectedMode {
  key?: SafeScalar
  label?: SafeScalar
  value?: SafeScalar
  type?: SafeScalar
  default?: SafeScalar
  min?: SafeScalar
  max?: SafeScalar
  step?: SafeScalar
  allowedInputs?: Record<string, number>
  options?: Partial<CanvasOption>[]
}

interface ProjectedCapabilities {
  isDefault?: boolean
  tags?: string[]
  contextWindow?: number
  maxTokens?: number
  supportsStreaming?: boolean
  supportsTools?: boolean
  supportsImageInput?: boolean
  supportsVision?: boolean
  supportedReferenceTypes?: string[]
  protocol?: string
  systemRole?: string
  formats?: string[]
  sampleRates?: number[]
  supportsSpeaker?: boolean
  supportsReferenceAudio?: boolean
  supportsReferenceImage?: boolean
  maxPromptChars?: number
  maxDurationSeconds?: number
}

export interface ProjectedModel {
  value: string
  label: string
  provider?: string
  providerName?: string
  writing?: ProjectedCapabilities
  image?: ProjectedCapabilities
  video?: ProjectedCapabilities
  audio?: ProjectedCapabilities
  pricing?: CanvasPricing | null
  defaultResolution?: string
  timeEstimate?: string
  maxInputs?: number
  fixedDuration?: number
  aspectRatios?: string[]
  resolutions?: string[]
  supportedReferenceTypes?: string[]
  supportedAudioFormats?: string[]
  imageModes?: ProjectedMode[]
  videoModes?: ProjectedMode[]
  audioModes?: ProjectedMode[]
  advancedParams?: ProjectedMode[]
  costByMode?: number | Record<string, string | number>
  durationRange?: { default?: number; min?: number; max?: number }
  /** In seconds; absent where every length of the range is made. */
  allowedDurations?: number[]
  /** False where one request takes videos or sounds, but not both. */
  audioVisual?: boolean
}

export interface ProjectedCatalog {
  success: true
  revision?: number
  updatedAt: string | number | null
  mediaTools: CanvasMediaTools
  modelsByType: {
    /** The writing models. Text cards are offered none, so `text` is always empty. */
    agent: ProjectedModel[]
    text: ProjectedModel[]
    image: ProjectedModel[]
    video: ProjectedModel[]
    audio: ProjectedModel[]
    lipsync: ProjectedModel[]
  }
}
