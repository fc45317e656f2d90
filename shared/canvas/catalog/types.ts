import type { CloudModelEntry, ModelRouting } from '../../cloud/types'

// The catalog as the host works it out of the cloud's lists. Of it, the canvas gets only what `projected.ts` names.

export type ReferenceKind = 'text' | 'image' | 'video' | 'audio'
export type ModelKind = 'llm' | 'image' | 'video' | 'audio'

export interface CanvasOption {
  label: string
  value: string
}

export interface CanvasModelMode {
  label: string
  value: string
  /** How many inputs of each kind the mode takes. */
  allowedInputs: Partial<Record<ReferenceKind, number>>
  options?: CanvasOption[]
  constraints?: { requiresMask?: boolean; unsupportedSubjects?: string[] }
}

export interface CanvasAdvancedParam {
  key: string
  label: string
  type: 'select' | 'slider' | 'text'
  default?: string | number
  min?: number
  max?: number
  step?: number
  options?: CanvasOption[]
}

/** Amounts are decimal texts, in yuan. */
export type CanvasPricing =
  | { unit: 'call'; amount: string; currency: 'CNY' }
  | { unit: 'second'; byResolution: Record<string, string>; currency: 'CNY' }

interface SwitchedRouting extends ModelRouting {
  enabled?: boolean
  disabled?: boolean
}

interface CanvasMediaModel {
  /** The key by which requests name the model. */
  value: string
  label: string
  provider: string
  providerName: string
  enabled?: boolean
  disabled?: boolean
  pricing: CanvasPricing | null
  aspectRatios: string[]
  resolutions: string[]
  supportedReferenceTypes: ReferenceKind[]
}

export interface CanvasImageModel extends CanvasMediaModel {
  image: SwitchedRouting & { topImage?: boolean }
  imageModes: CanvasModelMode[]
  defaultResolution?: string
  advancedParams?: CanvasAdvancedParam[]
}

export type CanvasVideoProtocol =
  'seedance-proxy' | 'autodl-comfyui' | 'globalai-super-resolution' | 'volcengine-mediakit'

/** Which line of the cloud runs a video model, and what that line can do with it. */
export interface ManagedVideoExecution {
  protocol: CanvasVideoProtocol
  line: string
  modelId: string
  capabilities: Record<string, unknown>
}

export interface CanvasVideoModel extends CanvasMediaModel {
  video: SwitchedRouting
  managedVideo: ManagedVideoExecution
  defaultResolution?: string
  supportsGenerateAudio: boolean
  /** False where one request takes videos or sounds, but not both. */
  audioVisual?: boolean
  /** In seconds. */
  durationRange?: { min: number; max: number; default: number }
  /** Where the model makes no length between them. */
  allowedDurations?: readonly number[]
  fixedDuration?: number
  advancedParams: CanvasAdvancedParam[]
  videoModes: CanvasModelMode[]
}

export type ManagedAudioExecution =
  | { protocol: 'canvas-audio-proxy'; modelId: string }
  | { protocol: 'audio-gateway'; modelId: string; gatewayModel: string }

export interface CanvasAudioModel extends CanvasMediaModel {
  managedAudio: ManagedAudioExecution
  timeEstimate: string
  maxInputs: number
  supportedAudioFormats: string[]
  audio: SwitchedRouting & {
    formats: string[]
    sampleRates: number[]
    supportsSpeaker: boolean
    supportsReferenceAudio: boolean
    supportsReferenceImage: boolean
    maxPromptChars: number
    maxDurationSeconds: number
  }
  audioModes: CanvasModelMode[]
  advancedParams: CanvasAdvancedParam[]
}

export interface CanvasMediaTools {
  audioSeparation?: { workflowId: string; label: string; upstreamOrigin: string }
}

export interface CanvasModelCatalog {
  llm: CloudModelEntry[]
  lipsync: CloudModelEntry[]
  image: CanvasImageModel[]
  video: CanvasVideoModel[]
  audio: CanvasAudioModel[]
  revision?: number
  updatedAt?: string | number | null
  mediaTools: CanvasMediaTools
}
